/**
 * Decides which new items of an order go to which kitchen printer. An item counts as sent once its ticket is confirmed; until then it is reserved
 * for the first caller, so that two waiters do not order it twice.
 */
import { CategoriaSchema, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import { ImpressoraSchema, type ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import type { ItemComposicaoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  ProducaoService,
  type ConfirmacaoImpressaoItemJson,
  type ProducaoItemJson,
  type ProducaoJobJson,
} from "#schema/pedido/production_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { round, toCents } from "../../../src/core/money/money.ts";
import { toldQuantity, untoldQuantity } from "../../../src/modules/pos/shared/kitchen.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, orders, readOrder, successorOf } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { itemOfPart, usualParts } from "../orders/shared/lines.ts";
import { partsOf } from "../orders/shared/separate.ts";
import { tellIfAsked } from "./askedBills.ts";
import { forgetItems, keepSent } from "./sentTickets.ts";

const same = (a = "", b = "") => a.trim().toLowerCase() === b.trim().toLowerCase();

/**
 * The printer of a product: its own or its group's, else that of the nearest category that has one; nothing for items that are not
 * prepared. A group without a printer answers one without a connection, so that the failure is noticed.
 */
function printerOf(
  context: Context,
  line: PedidoProdutoJson,
  printers: readonly ImpressoraJson[],
): ImpressoraJson | undefined {
  const product = line.produtoId ? context.records(ProdutoSchema).find(line.produtoId) : undefined;
  if (!product || product.naoImprimirProducao) return undefined;
  const places = [product, ...categoriesOf(context, product)].filter(
    ({ impressoraId, grupoProducao }) => impressoraId || grupoProducao,
  );
  for (const { impressoraId, grupoProducao: group } of places) {
    const found =
      (impressoraId ? printers.find(({ id }) => id === impressoraId) : undefined) ??
      (group ? printers.find(({ grupo }) => same(grupo, group)) : undefined);
    if (found || group) return found ?? { nome: group, grupo: group };
  }
  return places.length ? { nome: "Impressora de produção" } : undefined;
}

/** A product's category and those above it, the nearest first. */
function* categoriesOf(context: Context, { categoriaId = "" }: ProdutoJson): Generator<CategoriaJson> {
  const categories = context.records(CategoriaSchema);
  const seen = new Set<string>();
  for (
    let next = categories.find(categoriaId);
    next && !seen.has(next.id!);
    next = categories.find(next.parentId ?? "")
  ) {
    seen.add(next.id!);
    yield next;
  }
}

interface Ticket {
  printer: ImpressoraJson;
  item: ProducaoItemJson;
}

/** The line with a quantity to be cancelled in the kitchen, where it was printed already. */
const withdraw = (line: PedidoProdutoJson, quantidade: number): PedidoProdutoJson => ({
  ...line,
  id: newId(),
  quantidade,
});

const nameOf = (context: Context, part: ItemComposicaoJson): string =>
  itemOfPart(context, part)?.nome || part.nome || "";
const idOf = ({ produtoId, itemId }: ItemComposicaoJson) => produtoId || itemId || "";
const amountOf = (parts: readonly ItemComposicaoJson[]) =>
  parts.reduce((sum, { quantidade }) => sum + Number(quantidade ?? 0), 0);

/** What the guest wants otherwise in one dish: "sem Cebola", "mais 1 Bacon". What is inside its parts counts as well. */
function wishes(
  context: Context,
  parts: readonly ItemComposicaoJson[] = [],
  usual: readonly ItemComposicaoJson[] = [],
): string[] {
  const wanted = Map.groupBy(parts, idOf);
  const known = Map.groupBy(usual, idOf);
  return [...new Set([...known.keys(), ...wanted.keys()])].flatMap((id) => {
    const [now = [], before = []] = [wanted.get(id), known.get(id)];
    const name = nameOf(context, now[0] ?? before[0]!);
    if (!now.length) return `sem ${name}`;
    const more = round(amountOf(now) - amountOf(before), 4);
    const inside = before.length ? wishes(context, now[0]!.composicao, before[0]!.composicao) : [];
    return more
      ? [`${more > 0 ? "mais" : "menos"} ${Math.abs(more).toLocaleString("pt-BR")} ${name}`, ...inside]
      : inside;
  });
}

/** The tickets of a line. A combo goes to its own printer with all parts, and parts with other printers go to theirs too. */
function ticketsOf(
  context: Context,
  line: PedidoProdutoJson,
  quantidade: number,
  printers: readonly ImpressoraJson[],
): Ticket[] {
  const printer = printerOf(context, line, printers);
  const parts = (line.composicao ?? []).flatMap((part) => {
    const own = printerOf(context, { produtoId: part.produtoId }, printers);
    return own ? [{ part, own, amount: round(Number(part.quantidade ?? 0) * quantidade, 4) }] : [];
  });
  const inside = parts
    .map(({ part, amount }) => `${amount.toLocaleString("pt-BR")} ${nameOf(context, part)}`)
    .join(", ");
  const usual = line.composicao?.length ? usualParts(context, line) : [];
  const changed = usual.length ? wishes(context, line.composicao, usual).join(", ") : "";
  const obs = [inside, changed, line.obs, line.observacao].filter(Boolean).join(" · ");
  const whole = printer ? [{ printer, item: { itemId: line.id, nome: line.nome, quantidade, un: line.un, obs } }] : [];
  const wishesIn = (part: ItemComposicaoJson) => {
    const known = usual.find((one) => idOf(one) === idOf(part));
    return known ? wishes(context, part.composicao, known.composicao).join(", ") : "";
  };
  const elsewhere = parts.filter(({ own }) => (own.id ?? own.nome) !== (printer?.id ?? printer?.nome));
  return [
    ...whole,
    ...elsewhere.map(({ part, own, amount }) => ({
      printer: own,
      item: {
        itemId: line.id,
        nome: nameOf(context, part),
        quantidade: amount,
        un: itemOfPart(context, part)?.un ?? part.un,
        obs: [line.nome, wishesIn(part), line.obs, line.observacao].filter(Boolean).join(" · "),
      },
    })),
  ];
}

joinSales("kitchen", {
  // Keeps removed items that were printed, until the kitchen has been told.
  complete: (context, order, before) => {
    if (before?.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM") return order;
    // What a merged document had from others is still wanted there.
    const lines =
      order.situacao === "CANCELADO"
        ? partsOf(context, order).flatMap(({ part }) => part.produtos ?? [])
        : (order.produtos ?? []);
    const left = new Map(lines.map((line) => [line.id, toldQuantity(line)]));
    const withdrawn = (before.produtos ?? []).flatMap((line) => {
      const { done = [], line: onTicket } = left.has(line.id) ? {} : printingOf(context, line.id);
      const told = toldQuantity(line) + (done.length ? Number(onTicket?.quantidade ?? 0) : 0);
      const less = round(told - (left.get(line.id) ?? 0), 4);
      return less > 0 && !line.entregue ? withdraw(line, less) : [];
    });
    if (!withdrawn.length) return order;
    // Lower the printed quantities too, so that items ordered again are printed again.
    const produtos = order.produtos?.map((line) =>
      line.producaoEnviada ? { ...line, producaoQuantidade: toldQuantity(line) } : line,
    );
    return { ...order, produtos, producaoRetirada: [...(order.producaoRetirada ?? []), ...withdrawn] };
  },
  /** What the kitchen has heard from the merged document, it has heard of its parts. */
  separated: (context, merged, parts) => {
    const known = new Map(merged.produtos?.map((line) => [line.id, line]));
    for (const { id = "" } of parts) {
      const part = orders(context).get(id);
      const produtos = part.produtos?.map((line) => {
        const { producaoEnviada, producaoQuantidade, producaoMesa, entregue } = known.get(line.id) ?? {};
        return producaoEnviada ? { ...line, producaoEnviada, producaoQuantidade, producaoMesa, entregue } : line;
      });
      // The merged document tells the kitchen what was taken back before.
      orders(context).update(id, { ...part, produtos, producaoRetirada: [] }, { version: false });
    }
  },
});

const place = (order: PedidoJson) => order.consumptionControl?.displayName || documentLabel(order);

/** The kitchen looks for a cancelled dish under the table of its ticket, also after the guests have moved. */
function cancelledItem(
  order: PedidoJson,
  { producaoMesa }: PedidoProdutoJson,
  item: ProducaoItemJson,
): ProducaoItemJson {
  const hasMoved = producaoMesa && producaoMesa !== place(order);
  const obs = hasMoved ? [`Na comanda: ${producaoMesa}`, item.obs].filter(Boolean).join(" · ") : item.obs;
  return { ...item, obs, cancelado: true };
}

// --- Items that are being printed

const PRINTING = "gateway.ProductionPrint";
/** How long items are reserved for a caller: longer than a printer may take. */
const PRINT_MS = 70_000;

interface Printing {
  until?: number;
  name?: string;
  /** Quantity known to the kitchen after this ticket. */
  quantity?: number;
  /** The line as printed. */
  line?: PedidoProdutoJson;
  /** Printers that have printed their ticket, while others are still to come. */
  done?: string[];
  /** A ticket was handed out: it may be on paper, whatever was said of it. */
  isOut?: boolean;
}
export const printingOf = ({ store, orgId }: Context, line = ""): Printing =>
  (store.get(PRINTING, orgId, line)?.data ?? {}) as Printing;

function printingBy(context: Context, line = ""): string {
  const { until = 0, name = "" } = printingOf(context, line);
  return until > Date.now() ? name : "";
}
const keepPrinting = ({ store, orgId }: Context, id: string, printing: Printing) =>
  store.put(PRINTING, orgId, { id, data: { ...printing } as JsonObject });
const hold = (context: Context, { id = "", quantidade }: PedidoProdutoJson, line?: PedidoProdutoJson) =>
  keepPrinting(context, id, {
    until: Date.now() + PRINT_MS,
    name: context.caller.user?.name || "Outra pessoa",
    quantity: Number(quantidade),
    line,
    done: printingOf(context, id).done,
    isOut: true,
  });

/** The tickets still to print: after a failure of one printer, the others must not print twice. */
function ticketsLeft(
  context: Context,
  line: PedidoProdutoJson,
  quantidade: number,
  printers: readonly ImpressoraJson[],
): Ticket[] {
  const { done = [], line: told } = printingOf(context, line.id);
  const isDone = ({ printer }: Ticket) => done.includes(printer.id!);
  const more = done.length ? quantidade - Number(told?.quantidade ?? quantidade) : 0;
  return [
    ...ticketsOf(context, line, quantidade, printers).filter((ticket) => !isDone(ticket)),
    ...(more > 0 ? ticketsOf(context, line, more, printers).filter(isDone) : []),
  ];
}

/** A colleague may have joined the guests' bill with another one, which has their dishes since. */
const billNow = (context: Context, id: string): string => successorOf(context, readOrder(context, id)).id!;

rule(ProducaoService.method.enviar, ({ pedidoId = "", reimprimir = false, itemIds = [] }, context) => {
  const order = readOrder(context, billNow(context, pedidoId), "altera");
  if (documentType(order.tipo).isOffer)
    throw invalid(`${documentLabel(order)} ainda não foi aprovado: gere o pedido antes de enviar à cozinha.`);
  const printers = context.records(ImpressoraSchema).list({ match: { ativo: true } });
  const now = new Date().toLocaleString("pt-BR", { dateStyle: "short", timeStyle: "short" });
  const jobs = new Map<string, ProducaoJobJson & { itens: ProducaoItemJson[] }>();
  const sent: [line: PedidoProdutoJson, onTicket?: PedidoProdutoJson][] = [];
  let busy = "";
  const withdrawn = reimprimir ? [] : (order.producaoRetirada ?? []);
  for (const line of [...withdrawn, ...(order.situacao === "CANCELADO" ? [] : (order.produtos ?? []))]) {
    if (itemIds.length && !itemIds.includes(line.id!)) continue;
    const cancelado = withdrawn.includes(line);
    // If a printed quantity was increased, print only the difference.
    const quantidade = Number(
      cancelado ? line.quantidade : reimprimir ? toldQuantity(line) || line.quantidade : untoldQuantity(line),
    );
    if (!(quantidade > 0)) continue;
    const tickets = (reimprimir ? ticketsOf : ticketsLeft)(context, line, quantidade, printers);
    if (!tickets.length) continue;
    const other = reimprimir ? "" : printingBy(context, line.id);
    if (other) {
      busy = other;
      continue;
    }
    for (const { printer, item } of tickets) {
      const { id, nome, tipoConexao, host, porta, modelo, grupo, setorNome } = printer;
      const key = id ?? nome!;
      const job = jobs.get(key) ?? {
        impressora: { id, nome, tipoConexao, host, porta, modelo, grupo },
        mesaCartao: place(order),
        setor: setorNome || grupo || nome,
        dataHora: now,
        itens: [],
      };
      job.itens.push(cancelado ? cancelledItem(order, line, item) : item);
      jobs.set(key, job);
    }
    sent.push(cancelado ? [line] : [line, { ...line, quantidade }]);
  }
  if (busy && !jobs.size)
    throw new Refusal(
      409,
      "PRODUCAO_EM_ENVIO",
      `${busy} está enviando estes itens agora. Confira em um minuto se saíram.`,
    );
  const again = sent
    .filter(([{ id }, onTicket]) => reimprimir || (onTicket && printingOf(context, id).isOut))
    .reduce((sum, [line]) => sum + toCents(line.valorTotal), 0);
  tellIfAsked(context, order, "voltou à cozinha", again);
  if (!reimprimir) context.transaction(() => sent.forEach((lines) => hold(context, ...lines)));
  keepSent(context.orgId, [...jobs.values()], reimprimir);
  return { jobs: [...jobs.values()] };
});

/** Confirmed items with their quantities; a combo counts once all its printers have confirmed. */
function printedOf(context: Context, itens: readonly ConfirmacaoImpressaoItemJson[]): Map<string, Printing> {
  const printed = new Map<string, Printing>();
  for (const [id, tickets = []] of Object.entries(Object.groupBy(itens, ({ itemId = "" }) => itemId))) {
    const printing = printingOf(context, id);
    const earlier =
      printing.done?.filter((printer) => !tickets.some(({ impressoraId }) => impressoraId === printer)) ?? [];
    const done = [...earlier, ...tickets.flatMap(({ impresso, impressoraId }) => (impresso && impressoraId) || [])];
    const isPrinted = tickets.every(({ impresso }) => impresso);
    if (isPrinted) printed.set(id, printing);
    if (isPrinted) context.store.remove(PRINTING, context.orgId, id);
    else keepPrinting(context, id, done.length ? { ...printing, until: 0, done } : { isOut: printing.isOut });
  }
  return printed;
}

rule(ProducaoService.method.confirmar, ({ pedidoId = "", itens = [] }, context) => {
  forgetItems(
    context.orgId,
    itens.map(({ itemId }) => itemId),
  );
  context.transaction(() => {
    const printed = printedOf(context, itens);
    changeOrder(context, billNow(context, pedidoId), (order) => {
      const { produtos = [], producaoRetirada = [] } = order;
      const wanted = new Map(
        order.situacao === "CANCELADO" ? [] : produtos.map(({ id, quantidade }) => [id, Number(quantidade)]),
      );
      // Items that were removed while their ticket was being printed.
      const late = [...printed].flatMap(([id, { quantity = 0, line }]) => {
        const less = line ? Math.min(Number(line.quantidade), round(quantity - (wanted.get(id) ?? 0), 4)) : 0;
        return less > 0 ? withdraw(line!, less) : [];
      });
      const withdrawn = [...producaoRetirada.filter(({ id }) => !printed.has(id!)), ...late];
      const lines = produtos.map((line) => {
        const quantity = printed.get(line.id!)?.quantity;
        // Ignore reprints and repeated confirmations.
        if (!printed.has(line.id!) || (line.producaoEnviada && !quantity)) return line;
        return {
          ...line,
          producaoEnviada: true,
          producaoQuantidade: Math.min(quantity ?? Infinity, Number(line.quantidade)),
          producaoMesa: place(order),
          entregue: false,
        };
      });
      const isNews =
        late.length ||
        withdrawn.length < producaoRetirada.length ||
        lines.some((line, index) => line !== produtos[index]);
      return isNews ? { ...order, produtos: lines, producaoRetirada: withdrawn } : order;
    });
  });
  return {};
});

rule(ProducaoService.method.marcarEntregue, ({ pedidoId = "", itemIds = [], entregue = false }, context) => {
  const isOther = (line: PedidoProdutoJson) => itemIds.includes(line.id!) && Boolean(line.entregue) !== entregue;
  changeOrder(context, billNow(context, pedidoId), (order) =>
    order.produtos?.some(isOther)
      ? { ...order, produtos: order.produtos.map((line) => (isOther(line) ? { ...line, entregue } : line)) }
      : order,
  );
  return {};
});
