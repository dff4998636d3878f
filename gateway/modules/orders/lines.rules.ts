/** Adding, changing and removing single lines. Each line has an id from its page, so that a retry adds nothing twice. */
import { ApprovalSchema } from "#schema/approval/approval_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { formataDinheiro, quantityText, unitPriceText } from "../../../src/core/format/numbers.ts";
import { round } from "../../../src/core/money/money.ts";
import { settleProduct } from "../../../src/modules/orders/shared/totals.ts";
import {
  COMMISSION_RIGHT,
  desvioDePreco,
  DISCOUNT_RIGHT,
  limitsOfOrder,
} from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { isExpired } from "../approvals/shared/approvals.ts";
import { asTyped, withoutShare } from "./shared/discounts.ts";
import {
  demandPriceRight,
  listPrice,
  numbered,
  productLine,
  serviceLine,
  withTypedCommission,
  withTablesPrices,
} from "./shared/lines.ts";
import {
  CHANGED,
  changeOrder,
  ENTERED,
  findLine,
  earnerOf,
  hasEntered,
  orderedNow,
  orders,
  readOrder,
  settled,
  withAlteration,
  withCommissions,
} from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { stepsOf } from "./shared/joining.ts";
import { changeSale } from "./shared/sale.ts";

const isByWeight = (un = "") => /^kg$/i.test(un);

/** Whether two lines can be joined into one. Weighed packs and goods cut to size stay separate. */
const sameItem = (a: PedidoProdutoJson, b: PedidoProdutoJson) =>
  a.produtoId === b.produtoId &&
  !isByWeight(a.un) &&
  (a.variationProductId ?? "") === (b.variationProductId ?? "") &&
  a.valorUnitario === b.valorUnitario &&
  ![a, b].some(
    (line) =>
      line.descontoValor ||
      line.acrescimoValor ||
      line.composto ||
      line.comodato ||
      line.locacao ||
      line.comprimento ||
      line.largura ||
      line.obs ||
      line.batch?.id ||
      line.serial?.ids?.length ||
      line.postoNumBico,
  );

/** For a retry after a lost answer, when the line is stored already: the line with an amount and price changed meanwhile, or nothing. */
function mended<L extends { id?: string; quantidade?: unknown; valorUnitario?: number }>(
  { alteracoes }: PedidoJson,
  line: L,
  sent: L,
): L | undefined {
  const entered = alteracoes?.find(({ id, tipo }) => id === line.id && tipo === ENTERED);
  const [amount, price] = [Number(sent.quantidade), Number(sent.valorUnitario)];
  const changes = {
    ...(amount > 0 && amount !== entered?.quantidade && { quantidade: amount }),
    ...(price > 0 && price !== line.valorUnitario && { valorUnitario: price }),
  };
  return entered && Object.keys(changes).length ? { ...line, ...changes } : undefined;
}

type Line = PedidoProdutoJson & PedidoServicoJson;
const typedMembers = {
  quantidade: "A quantidade",
  valorUnitario: "O preço",
  descontoValor: "O desconto",
  obs: "A observação",
} as const;
const isSame = (one: unknown, other: unknown) => JSON.stringify(one || null) === JSON.stringify(other || null);

/** The stored line with the changes that a page made. Changes by a colleague stay; if both changed the same member, it is refused. */
function changedLine<L extends PedidoProdutoJson | PedidoServicoJson>(stored: L, sent: L, known?: L): L {
  if (!known) return sent;
  const [now, next, before] = [stored, withoutShare(sent), withoutShare(known)] as Line[];
  const names = (Object.keys({ ...before, ...next }) as (keyof Line)[]).filter(
    (name) => !isSame(next[name], before[name]),
  );
  const taken = (Object.keys(typedMembers) as (keyof typeof typedMembers)[]).find(
    (name) => names.includes(name) && !isSame(now[name], before[name]) && !isSame(now[name], next[name]),
  );
  if (taken) {
    const value =
      typeof now[taken] === "number"
        ? now[taken].toLocaleString("pt-BR", { maximumFractionDigits: 4 })
        : `"${now[taken] ?? ""}"`;
    const text = `${typedMembers[taken]} de ${now.nome || now.servicoNome} mudou para ${value} enquanto você alterava o item. O seu valor não foi gravado: confira e, se for o certo, grave de novo.`;
    const { quantidade = 0, valorUnitario = 0, descontoValor = 0, obs = "" } = stored;
    throw new Refusal(409, "CHANGED_MEANWHILE", text, [], {
      answer: { quantidade, valorUnitario, descontoValor, descontoRegras: 0, obs } as JsonObject,
    });
  }
  return { ...stored, ...Object.fromEntries(names.map((name) => [name, next[name]])) };
}

/** The discount, if it was typed and not merely sent back unchanged. */
const discountOf = (sent: PedidoProdutoJson | PedidoServicoJson, known?: PedidoProdutoJson | PedidoServicoJson) =>
  known && isSame(sent.descontoValor, known.descontoValor) ? {} : sent;

const toldMembers: [name: keyof Line, caption: string, text: (value: unknown) => string][] = [
  ["nome", "item", String],
  ["servicoNome", "serviço", String],
  ["quantidade", "quantidade", (value) => quantityText(Number(value))],
  ["valorUnitario", "preço", (value) => unitPriceText(Number(value))],
  ["descontoValor", "desconto", (value) => formataDinheiro(Number(value))],
  ["acrescimoValor", "acréscimo", (value) => formataDinheiro(Number(value))],
  ["tecnicoNome", "técnico", String],
];

/** What has changed of a line: "quantidade de 2 para 5, preço de R$ 54,90 para R$ 50,00". */
function changeText(
  before: PedidoProdutoJson | PedidoServicoJson,
  after: PedidoProdutoJson | PedidoServicoJson,
): string {
  const [was, is] = [before, after] as Line[];
  return toldMembers
    .filter(([name]) => !isSame(was[name], is[name]))
    .map(
      ([name, caption, text]) =>
        `${caption} de ${text(was[name] ?? "") || "ninguém"} para ${text(is[name] ?? "") || "ninguém"}`,
    )
    .join(", ");
}

function withProduct(
  context: Context,
  order: PedidoJson,
  id: string,
  product: PedidoProdutoJson,
  known?: PedidoProdutoJson,
): PedidoJson {
  const stored = findLine(order.produtos, id, "Este item");
  const sent = withTypedCommission(context, changedLine(stored, product, known), stored);
  const line = productLine(context, order, withoutShare({ ...sent, id }), stored);
  demandPriceRight(context, order, line, stored);
  const changed = { ...order, produtos: order.produtos!.map((other) => (other === stored ? line : other)) };
  // Another size of it keeps the offer.
  const dated = line.produtoId === stored.produtoId ? changed : orderedNow(changed, id);
  return withAlteration(context, dated, newId(), CHANGED, line.nome, Number(line.quantidade), changeText(stored, line));
}

function withService(
  context: Context,
  order: PedidoJson,
  id: string,
  service: PedidoServicoJson,
  known?: PedidoServicoJson,
): PedidoJson {
  const stored = findLine(order.servicos, id, "Este serviço");
  const sent = withTypedCommission(context, changedLine(stored, service, known), stored);
  const line = serviceLine(context, order, withoutShare({ ...sent, id }), stored);
  demandPriceRight(context, order, line, stored);
  const changed = { ...order, servicos: order.servicos!.map((other) => (other === stored ? line : other)) };
  const dated = line.servicoId === stored.servicoId ? changed : orderedNow(changed, id);
  const told = changeText(stored, line);
  return withAlteration(context, dated, newId(), CHANGED, line.servicoNome, Number(line.quantidade), told);
}

rule(PedidoService.method.addProduct, ({ parentId = "", productId = "", product = {} }, context) => {
  const id = productId || product.id || newId();
  const pedido = changeSale(context, parentId, (order) => {
    const known = order.produtos?.find((line) => line.id === id);
    const changed = known && mended(order, known, product);
    if (known) return changed ? withMore(context, order, id, changed) : order;
    if (hasEntered(order, id)) return order;
    const line = productLine(context, order, withoutShare({ ...withTypedCommission(context, product), id }));
    demandPriceRight(context, order, line);
    const entered = withAlteration(context, order, id, ENTERED, line.nome, Number(line.quantidade));
    const lines = order.produtos ?? [];
    const equal = salesSettings(context).agruparItensIguais
      ? lines.find((other) => sameItem(other, line) && !other.producaoEnviada && !isApart(context, order, other))
      : undefined;
    if (equal) {
      const more = { ...equal, quantidade: Number(equal.quantidade) + Number(line.quantidade) };
      return { ...entered, produtos: lines.map((other) => (other === equal ? more : other)) };
    }
    return { ...entered, produtos: numbered([...lines, line]) };
  });
  return { pedido, product: pedido.produtos?.find((line) => line.id === id) };
});

/** Whether a line costs otherwise by now, so that further pieces of it need a line of their own. */
const isApart = (context: Context, order: PedidoJson, line: PedidoProdutoJson): boolean =>
  stepsOf("apart", order).some((step) => step(context, order, line));

/**
 * Whether the price has risen so much since that the line's own would need a release: an order that was left open must not sell
 * any number of pieces at the price of its day.
 */
function isOutdated(context: Context, order: PedidoJson, line: PedidoProdutoJson): boolean {
  const isListed = line.produtoId && !line.comodato && !isPumped(line);
  const product = isListed ? context.records(ProdutoSchema).find(productIdOf(line)) : undefined;
  if (!product) return false;
  const listed = listPrice(context, order, product, line.tabelaPreco || undefined) + Number(line.valorPartes ?? 0);
  const limits = limitsOfOrder(order, salesSettings(context));
  const hasRisen = listed > Number(line.valorUnitarioOriginal ?? 0);
  return hasRisen && desvioDePreco({ ...line, valorUnitarioOriginal: listed }, limits) < 0;
}

/** Whether what was ordered by weight comes to a little more on the scale: nobody has ordered more of it. */
function isWeighed({ alteracoes }: PedidoJson, { id, un, quantidade }: PedidoProdutoJson, weight: number): boolean {
  const ordered = alteracoes?.find((one) => one.id === id && one.tipo === ENTERED)?.quantidade;
  return isByWeight(un) && Number(quantidade) >= Number(ordered) && weight <= Number(ordered) * 1.1;
}

/** The changed line. What is ordered beyond its former quantity has the terms of its own hour, and a line of its own where these are others. */
function withMore(
  context: Context,
  order: PedidoJson,
  id: string,
  product: PedidoProdutoJson,
  known?: PedidoProdutoJson,
): PedidoJson {
  const before = findLine(order.produtos, id, "Este item");
  const changed = withProduct(context, order, id, product, known);
  const line = findLine(changed.produtos, id, "Este item");
  const more = round(Number(line.quantidade) - Number(before.quantidade), 6);
  const isMore = more > 0 && !line.serial?.ids?.length && !isWeighed(order, before, Number(line.quantidade));
  if (!isMore) return changed;
  const isOld = isOutdated(context, order, before);
  if (!isOld && !isApart(context, order, before)) return changed;
  const { descontoValor: _1, acrescimoValor: _2, ...same } = withoutShare(line);
  // A typed price stays, and is judged by that of today.
  const price = isOld && !line.precoManual ? { valorUnitario: 0 } : {};
  const own = productLine(context, order, { ...same, ...price, id: newId(), quantidade: more });
  const kept = settleProduct({ ...line, quantidade: before.quantidade });
  const entered = withAlteration(context, changed, own.id!, ENTERED, own.nome, more);
  return { ...entered, produtos: numbered([...changed.produtos!.map((one) => (one === line ? kept : one)), own]) };
}

rule(PedidoService.method.updateProduct, ({ parentId = "", productId = "", product = {}, known }, context) => {
  const pedido = changeSale(
    context,
    parentId,
    (order) => withMore(context, order, productId, product, known),
    (order, before) => ({
      ...order,
      produtos: asTyped(order.produtos, before.produtos, productId, discountOf(product, known)),
    }),
  );
  return { pedido, product: pedido.produtos?.find((line) => line.id === productId) };
});

rule(PedidoService.method.deleteProduct, ({ parentId = "", productId = "" }, context) => ({
  pedido: changeSale(context, parentId, (order) => {
    const line = order.produtos?.find(({ id }) => id === productId);
    // A colleague has deleted the line already.
    if (!line) return order;
    const changed = { ...order, produtos: numbered(order.produtos!.filter((other) => other !== line)) };
    return withAlteration(context, changed, newId(), "Exclusão", line.nome, Number(line.quantidade));
  }),
}));

rule(PedidoService.method.addService, ({ parentId = "", serviceId = "", service = {} }, context) => {
  const id = serviceId || service.id || newId();
  const pedido = changeSale(context, parentId, (order) => {
    const known = order.servicos?.find((line) => line.id === id);
    const changed = known && mended(order, known, service);
    if (known) return changed ? withService(context, order, id, changed) : order;
    if (hasEntered(order, id)) return order;
    const line = serviceLine(context, order, withoutShare({ ...withTypedCommission(context, service), id }));
    demandPriceRight(context, order, line);
    const entered = withAlteration(context, order, id, ENTERED, line.servicoNome, Number(line.quantidade));
    return { ...entered, servicos: numbered([...(order.servicos ?? []), line]) };
  });
  return { pedido, service: pedido.servicos?.find((line) => line.id === id) };
});

const workers = ["tecnicoId", "tecnicoNome"];

/**
 * The line with another technician, if nothing else of it has changed in a closed sale. Who did the work often turns out when the
 * commissions are paid; price, payments and notes are right then, and stay.
 */
function withOtherWorker(
  { situacao, servicos }: PedidoJson,
  id: string,
  service: PedidoServicoJson,
  known?: PedidoServicoJson,
): PedidoServicoJson | undefined {
  const stored = situacao === "FECHADO" ? servicos?.find((line) => line.id === id) : undefined;
  if (!stored) return undefined;
  const line = changedLine(stored, service, known ?? stored);
  const names = Object.keys({ ...stored, ...line }) as (keyof PedidoServicoJson)[];
  return names.every((name) => workers.includes(name) || isSame(line[name], stored[name])) ? line : undefined;
}

/** As if the right technician had stood there when the sale was closed. What others earn with it stays as it is. */
const correctWorker = (context: Context, orderId: string, line: PedidoServicoJson): PedidoJson =>
  changeOrder(context, orderId, (order) => {
    const replaced = (by: PedidoServicoJson) => order.servicos!.map((other) => (other.id === line.id ? by : other));
    const before = order.servicos!.find(({ id }) => id === line.id);
    // A retry after a lost answer.
    if (!before || isSame(before.tecnicoId, line.tecnicoId)) return order;
    const { servicos } = withCommissions(context, { ...order, servicos: replaced(line), situacao: "PENDENTE" });
    const earned = servicos!.find(({ id }) => id === line.id)!;
    const isOthers = earnerOf(order, earned) !== earnerOf(order, before);
    const next = settled(context, { ...order, servicos: replaced(isOthers ? earned : line) });
    const told = changeText(before!, line);
    return withAlteration(context, next, newId(), CHANGED, line.servicoNome, Number(line.quantidade), told);
  });

rule(PedidoService.method.updateService, ({ parentId = "", serviceId = "", service = {}, known }, context) => {
  const worked = context.can(COMMISSION_RIGHT)
    ? withOtherWorker(readOrder(context, parentId, "altera"), serviceId, service, known)
    : undefined;
  if (worked) {
    const pedido = correctWorker(context, parentId, worked);
    return { pedido, service: pedido.servicos?.find((line) => line.id === serviceId) };
  }
  const pedido = changeSale(
    context,
    parentId,
    (order) => withService(context, order, serviceId, service, known),
    (order, before) => ({
      ...order,
      servicos: asTyped(order.servicos, before.servicos, serviceId, discountOf(service, known)),
    }),
  );
  return { pedido, service: pedido.servicos?.find((line) => line.id === serviceId) };
});

rule(PedidoService.method.deleteService, ({ parentId = "", serviceId = "", quantity = 0 }, context) => ({
  pedido: changeSale(context, parentId, (order) => {
    const line = order.servicos?.find(({ id }) => id === serviceId);
    if (!line) return order;
    const rest = Number(quantity) > 0 ? Number(line.quantidade) - Number(quantity) : 0;
    const servicos =
      rest > 0
        ? order.servicos!.map((other) => (other === line ? { ...line, quantidade: rest } : other))
        : numbered(order.servicos!.filter((other) => other !== line));
    return withAlteration(
      context,
      { ...order, servicos },
      newId(),
      "Exclusão",
      line.servicoNome,
      Number(quantity) || Number(line.quantidade),
    );
  }),
}));

/** The lines in the sent order. Those that the page did not know, because a colleague has added them, come last. */
function reordered<Line extends { id?: string; numeroItem?: number }>(
  lines: readonly Line[] = [],
  ids: readonly string[] = [],
): Line[] {
  if (!ids.length) return [...lines];
  const places = new Map(ids.map((id, index) => [id, index]));
  const place = ({ id = "" }: Line) => places.get(id) ?? ids.length;
  return numbered(lines.toSorted((a, b) => place(a) - place(b)));
}

rule(PedidoService.method.reorderItems, ({ id = "", produtoIds, servicoIds }, context) => ({
  pedido: changeOrder(context, id, (order) => ({
    ...order,
    produtos: reordered(order.produtos, produtoIds),
    servicos: reordered(order.servicos, servicoIds),
  })),
}));

/** All of them at once or none: nobody knows the total of an order of which a half has the prices of last week. */
rule(PedidoService.method.sellAsListed, ({ id = "", lineIds = [] }, context) => {
  const chosen = new Set(lineIds);
  const isOther = (line: PedidoProdutoJson | PedidoServicoJson) =>
    chosen.has(line.id!) && Boolean(line.valorUnitarioOriginal) && line.valorUnitario !== line.valorUnitarioOriginal;
  const listed = <L extends PedidoProdutoJson | PedidoServicoJson>(line: L): L => ({
    ...line,
    valorUnitario: line.valorUnitarioOriginal,
  });
  return {
    pedido: changeSale(context, id, (order) => {
      const goods = (order.produtos ?? []).filter(isOther);
      const services = (order.servicos ?? []).filter(isOther);
      const sold = goods.reduce((next, line) => withProduct(context, next, line.id!, listed(line), line), order);
      return services.reduce((next, line) => withService(context, next, line.id!, listed(line), line), sold);
    }),
  };
});

/** Goods that were free leave with their line, since nobody has asked for them; everything else costs what it costs. */
rule(PedidoService.method.takeGifts, ({ id = "", gifts = [] }, context) => {
  const chosen = new Set(gifts);
  const isFree = (line: PedidoProdutoJson | PedidoServicoJson) => chosen.has(line.id!) && !line.valorUnitario;
  const isCheaper = (line: PedidoProdutoJson | PedidoServicoJson) =>
    chosen.has(line.id!) && Boolean(line.valorUnitario);
  return {
    pedido: changeSale(context, id, (order) => {
      const { produtos = [], servicos = [] } = order;
      const goods = produtos
        .filter(isCheaper)
        .reduce((next, line) => withProduct(context, next, line.id!, { ...line, descontoValor: 0 }, line), order);
      const all = servicos
        .filter(isCheaper)
        .reduce((next, line) => withService(context, next, line.id!, { ...line, descontoValor: 0 }, line), goods);
      const left = {
        ...all,
        produtos: numbered((all.produtos ?? []).filter((line) => !isFree(line))),
        servicos: numbered((all.servicos ?? []).filter((line) => !isFree(line))),
        ...(chosen.has("descontoValor") && { descontoValor: 0 }),
        ...(chosen.has("acrescimoValor") && { acrescimoValor: 0, acrescimoPercentual: 0 }),
      };
      const leaving = [
        ...produtos.filter(isFree).map(({ nome, quantidade }) => ({ nome, quantidade })),
        ...servicos.filter(isFree).map(({ servicoNome, quantidade }) => ({ nome: servicoNome, quantidade })),
      ];
      return leaving.reduce<PedidoJson>(
        (next, { nome, quantidade }) => withAlteration(context, next, newId(), "Exclusão", nome, Number(quantidade)),
        left,
      );
    }),
  };
});

rule(PedidoService.method.aplicaTabelaPreco, ({ pedidoId = "", tabelaPreco = "", porForma }, context) => ({
  pedido: changeSale(context, pedidoId, (order) => {
    const { tabelaDaForma: known, ...sale } = order;
    const anterior = (known && known.atual === order.tabelaPreco ? known.anterior : order.tabelaPreco) ?? "";
    const isOfMethod = porForma && anterior !== tabelaPreco;
    const priced = {
      ...sale,
      tabelaPreco,
      ...(isOfMethod && { tabelaDaForma: { anterior, atual: tabelaPreco } }),
    };
    return withTablesPrices(context, priced, order, porForma);
  }),
}));

rule(PedidoService.method.listPendingApproval, ({ ids = [] }, context) => {
  const waiting = new Set(
    context
      .records(ApprovalSchema)
      .list({ match: { type: DISCOUNT_RIGHT, status: "STATUS_PENDING", recordId: ids } })
      .filter((approval) => !isExpired(approval))
      .map(({ recordId }) => recordId),
  );
  return { ids: ids.filter((id) => waiting.has(id) || orders(context).find(id)?.liberacaoNecessaria) };
});
