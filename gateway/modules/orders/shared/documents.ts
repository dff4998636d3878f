/** Sales documents that are made: typed by somebody, copied from others, or by the company's own clock. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { memberOf } from "../../../../src/core/format/text.ts";
import { oticaParaOutroPedido } from "../../../../src/modules/optics/shared/block.ts";
import { isDocumentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { amountMembers, headerMembers, isHeaderMember } from "../../../../src/modules/orders/shared/header.ts";
import { termsOf } from "../../../../src/modules/orders/shared/limits.ts";
import { PartGone, withParts } from "../../../../src/modules/orders/shared/parts.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { changed } from "../../../core/registers.ts";
import { localDay } from "../../../core/zone.ts";
import { demandUsualSurcharge } from "../releases.ts";
import { customerNow } from "./customerNow.ts";
import { stepsOf } from "./joining.ts";
import { keptDiscounts, withDiscounts, withoutShare } from "./discounts.ts";
import { demandPriceRight, listPrice, numbered, productLine, serviceLine, withTypedCommission } from "./lines.ts";
import { createOrder, demandRight, ENTERED, settled, tellPages, withAlteration } from "./orders.ts";
import { salesSettings } from "./settings.ts";
import { firstStage } from "./stages.ts";

/** A quote holds until the end of its last day. */
export function withWholeDay(order: PedidoJson): PedidoJson {
  if (!order.validade) return order;
  return { ...order, validade: new Date(localDay(Date.parse(order.validade)).end).toISOString() };
}

const PART_OF_GLASSES = "otica.";

export const PRESCRIBE = "vendas.otica.altera";

/** Shop and workshop write into the same glasses: each changes the parts that it names. */
function withGlasses(stored: PedidoJson, sent: PedidoJson, parts: readonly string[]): PedidoJson {
  if (!parts.length) return stored;
  try {
    return {
      ...stored,
      otica: withParts(
        stored.otica,
        sent.otica,
        parts.map((path) => path.slice(PART_OF_GLASSES.length)),
      ),
    };
  } catch (failure) {
    if (!(failure instanceof PartGone)) throw failure;
    throw new Refusal(
      409,
      "PAR_RETIRADO",
      "Outra pessoa retirou deste pedido um par ou retrabalho que você alterou. Atualize o pedido e confira.",
    );
  }
}

export function headerChanges(stored: PedidoJson, sent: PedidoJson, paths: readonly string[]): PedidoJson {
  const allowed = (paths.length ? paths : [...headerMembers, ...amountMembers]).filter((path) =>
    isHeaderMember(memberOf(path.split(".")[0])),
  );
  const parts = allowed.filter((path) => path.startsWith(PART_OF_GLASSES));
  const others = allowed.filter((path) => !parts.includes(path));
  const next = withGlasses(
    others.length ? changed(PedidoSchema, stored, sent, { paths: others }) : stored,
    sent,
    parts,
  );
  const own = withOwnNotes(sameRental(sameCycle(next, stored, stored.tipo || sent.tipo), stored, sent), stored);
  // What became of its goods is told by those who move them, and of this document alone.
  const statusHistory = stored.delivery?.statusHistory;
  return {
    ...own,
    ...(own.delivery && { delivery: { ...own.delivery, statusHistory } }),
    ...(own.transactionsOnline && { transactionsOnline: withOwnPages(own, stored) }),
  };
}

/** A page says how the customer may pay; where he does, and what he was charged, is known here. */
function withOwnPages(next: PedidoJson, stored: PedidoJson): PedidoJson["transactionsOnline"] {
  const { checkoutUrl: _1, links: _2, ...terms } = next.transactionsOnline ?? {};
  const { checkoutUrl, links } = stored.transactionsOnline ?? {};
  return { ...terms, ...(checkoutUrl && { checkoutUrl }), ...(links && { links }) };
}

/** A page says when notes are issued by themselves; the notes are what they are. */
function withOwnNotes(next: PedidoJson, stored: PedidoJson): PedidoJson {
  const emissaoAutomatica = next.dfe?.emissaoAutomatica;
  const { emissaoAutomatica: _, ...notes } = stored.dfe ?? {};
  return {
    ...next,
    dfe: emissaoAutomatica || stored.dfe ? { ...notes, ...(emissaoAutomatica && { emissaoAutomatica }) } : undefined,
  };
}

/** What a page may say about a contract depends on where its cycle stands, which the area of its type knows. */
function sameCycle(next: PedidoJson, stored: PedidoJson, tipo = ""): PedidoJson {
  const [keep] = [...stepsOf("terms", { tipo }), ...stepsOf("terms", { tipo: "TIPO_CONTRACT" })];
  return next.contract && keep ? { ...next, contract: keep(next, stored) } : next;
}

/** A page that knows nothing of the rental, such as that of an order, leaves it as it is. */
function sameRental(next: PedidoJson, stored: PedidoJson, sent: PedidoJson): PedidoJson {
  const [keep] = sent.rentCar ? stepsOf("rental", { tipo: stored.tipo || sent.tipo }) : [];
  return { ...next, rentCar: keep ? keep(next.rentCar, stored) : stored.rentCar };
}

/** What the company's settings say about a new document. */
function withDefaults(context: Context, order: PedidoJson): PedidoJson {
  const sales = salesSettings(context);
  const { tipo = "ped" } = order;
  const days = Number(sales.orcamentoDiasValidade ?? 0);
  const end = new Date();
  end.setDate(end.getDate() + days);
  return {
    ...order,
    tipo,
    acompanhamento: firstStage(context, tipo),
    ...(tipo === "orc" && days > 0 && !order.validade && { validade: end.toISOString() }),
    ...(!order.qrCodeDocumento && {
      qrCodeDocumento: { ativo: sales.qrCodeDocumento, diasValidade: sales.qrCodeDocumentoDiasValidade },
    }),
  };
}

export function prepared(context: Context, asked: PedidoJson, source?: PedidoJson): PedidoJson {
  const sent = stepsOf("make", asked).reduce((result, prepare) => prepare(context, result), asked);
  const own = <L extends PedidoProdutoJson | PedidoServicoJson>(line: L): L => (source ? line : withoutShare(line));
  if (sent.tipo && !isDocumentType(sent.tipo))
    throw invalid(`Não existe o tipo de documento "${sent.tipo}".`, "pedido.tipo");
  const id = newId();
  let order = withWholeDay(withDefaults(context, { ...headerChanges({}, sent, []), id, tipo: sent.tipo || "ped" }));
  const produtos = (sent.produtos ?? []).map((line) =>
    productLine(context, order, { ...own(line), id: line.id || newId(), stockDecreaseApplied: false }),
  );
  const servicos = (sent.servicos ?? []).map((line) =>
    serviceLine(context, order, { ...own(line), id: line.id || newId() }),
  );
  for (const line of produtos)
    order = withAlteration(context, order, line.id!, ENTERED, line.nome, Number(line.quantidade));
  for (const line of servicos)
    order = withAlteration(context, order, line.id!, ENTERED, line.servicoNome, Number(line.quantidade));
  order = { ...order, produtos: numbered(produtos), servicos: numbered(servicos) };
  return source
    ? { ...order, ...keptDiscounts(source, order), limites: source.limites }
    : withDiscounts(context, order, undefined);
}

const withTypedCommissions = (context: Context, order: PedidoJson): PedidoJson => ({
  ...order,
  produtos: order.produtos?.map((line) => withTypedCommission(context, line)),
  servicos: order.servicos?.map((line) => withTypedCommission(context, line)),
});

/**
 * A new document, with the lines that it brings. One made from another may keep that one's discounts.
 * `typed`: its prices and commissions are the caller's, who needs the right to them.
 */
export function newDocument(
  context: Context,
  sent: PedidoJson,
  source?: PedidoJson,
  { typed = !source } = {},
): PedidoJson {
  demandRight(context, sent, "cria");
  const own = typed ? withTypedCommissions(context, sent) : sent;
  const order = prepared(context, context.can(PRESCRIBE) ? own : { ...own, otica: undefined }, source);
  if (typed) for (const line of [...(order.produtos ?? []), ...(order.servicos ?? [])]) demandPriceRight(context, line);
  if (typed) demandUsualSurcharge(context, settled(context, order), undefined);
  // Nobody can agree to a document that is not there yet: what this one gives away is asked for from its next change on.
  const created = createOrder(context, source ? { ...order, liberacao: source.liberacao } : order);
  tellPages(context, created);
  return created;
}

/** A customer takes it out by himself: at the company's prices, and nobody's right is asked for. */
export function ownRequest(context: Context, sent: PedidoJson): PedidoJson {
  const created = createOrder(context, {
    ...prepared(context, sent),
    contract: sent.contract,
    origem: sent.origem,
    origemId: sent.origemId,
  });
  context.afterwards(() => tellPages(context, created));
  return created;
}

/**
 * The same where nobody asks: the company's own clock makes it. With `keepsPrices` lines cost what they say, also those that
 * are free.
 */
export function continuedDocument(
  context: Context,
  sent: PedidoJson,
  source: PedidoJson,
  { keepsPrices = false } = {},
): PedidoJson {
  const priced = <L extends PedidoProdutoJson | PedidoServicoJson>(lines: L[] = [], known: readonly L[] = []): L[] =>
    keepsPrices ? lines.map((line, place) => ({ ...line, valorUnitario: known[place]!.valorUnitario })) : lines;
  const made = prepared(context, sent, source);
  const produtos = priced(made.produtos, sent.produtos);
  const order = settled(context, { ...made, produtos, servicos: priced(made.servicos, sent.servicos) });
  // What was agreed on goes on, also at prices that have risen by plan.
  const liberacao = source.liberacaoNecessaria ? undefined : { ...termsOf(order), userName: "Renovação" };
  const created = createOrder(context, { ...order, liberacao, contract: sent.contract });
  context.afterwards(() => tellPages(context, created));
  return created;
}

/** The discount without the part that came with a payment and went with it. */
function ownDiscount({ tipo, descontoValor, pagamentos = [] }: PedidoJson): number {
  // What an agreement pays is said when its authorization closes.
  if (tipo === "TIPO_AUTHORIZATION") return 0;
  const withPayments = pagamentos
    .filter(({ situacao }) => situacao === "EFETIVADO" || situacao === "LANCADO")
    .reduce((sum, payment) => sum + Number(payment.descontoValor ?? 0), 0);
  return Math.max(0, Number(descontoValor ?? 0) - withPayments);
}

/** Members that name the one document that they came with: its source, its visit, and the device on which it was written. */
export const ofOneDocument = [
  "origem",
  "origemId",
  "origin",
  "externalReference",
  "agendaEventId",
  "localId",
  "deviceInfo",
] as const satisfies (keyof PedidoJson)[];

/** And these one purchase: the customer's own numbers for it, his prescription, his table, how far his car had gone, his warranty's end. */
const ofOnePurchase = [
  ...ofOneDocument,
  "customerPurchase",
  "farmacia",
  "consumptionControl",
  "postoKm",
  "dataFimGarantia",
] as const satisfies (keyof PedidoJson)[];

/**
 * What a new document takes over; its number, stage, payments, notes and the page on which it is paid are its own. Where the
 * same purchase goes on, such as in the order that a quote becomes, so does what names it.
 */
export function copyOf(
  context: Context,
  original: PedidoJson,
  currentPrices: boolean,
  { goesOn = false } = {},
): PedidoJson {
  const order = { ...stepsOf("copy", original).reduce((result, prepare) => prepare(context, result), original) };
  if (!goesOn) for (const member of ofOnePurchase) delete order[member];
  const { maxInstallments, paymentMethods } = order.transactionsOnline ?? {};
  // What the register does not know, or has no price for, has no other price than its own.
  const isPriced = (line: PedidoProdutoJson | PedidoServicoJson): boolean => {
    if ("servicoId" in line) {
      const service = line.servicoId ? context.records(ServicoSchema).find(line.servicoId) : undefined;
      return Boolean(service && (service.valorUnitario || order.partnership?.partnershipId));
    }
    const { produtoId = "", variationProductId, tabelaPreco } = line as PedidoProdutoJson;
    const product = produtoId ? context.records(ProdutoSchema).find(variationProductId || produtoId) : undefined;
    return Boolean(product && listPrice(context, order, product, tabelaPreco || undefined));
  };
  const own = <Line extends PedidoProdutoJson | PedidoServicoJson>(line: Line): Line => ({
    ...line,
    ...(currentPrices && isPriced(line) && { valorUnitario: 0, precoManual: false }),
    ...(!goesOn && { dataFimGarantia: undefined }),
  });
  return {
    ...order,
    ...(!goesOn && order.pessoa && { pessoa: customerNow(context, order.pessoa) }),
    produtos: order.produtos?.map((line) =>
      own({
        ...line,
        id: newId(),
        serial: undefined,
        batch: undefined,
        stockDecreaseApplied: false,
        skipStockDecrease: false,
      }),
    ),
    servicos: order.servicos?.map((line) => own({ ...line, id: newId() })),
    otica: oticaParaOutroPedido(order.otica),
    transactionsOnline: order.transactionsOnline && { maxInstallments, paymentMethods },
    dataHoraEntrega: undefined,
    previsaoEntrega: undefined,
    validade: undefined,
    // Each sale uses a coupon of its own.
    cupomCodigo: "",
    descontoValor: ownDiscount(order),
  };
}
