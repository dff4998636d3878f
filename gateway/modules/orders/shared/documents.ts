/** Creates sales documents: typed, copied, or made automatically. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { memberOf } from "../../../../src/core/format/text.ts";
import { isOtherUnit } from "../../../../src/modules/nfe/shared/stockUnits.ts";
import { oticaParaOutroPedido } from "../../../../src/modules/optics/shared/block.ts";
import { fromCents } from "../../../../src/core/money/money.ts";
import { isDocumentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { amountMembers, headerMembers, isHeaderMember } from "../../../../src/modules/orders/shared/header.ts";
import { termsOf } from "../../../../src/modules/orders/shared/limits.ts";
import { PartGone, withParts } from "../../../../src/modules/orders/shared/parts.ts";
import { sellersDiscount } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { changed } from "../../../core/registers.ts";
import { localDay } from "../../../core/zone.ts";
import { sellsFor } from "../../people/shared/sellers.ts";
import { demandUsualSurcharge } from "../releases.ts";
import { customerNow } from "./customerNow.ts";
import { stepsOf } from "./joining.ts";
import { keptDiscounts, withDiscounts, withoutShare } from "./discounts.ts";
import {
  demandFewParts,
  demandPriceRight,
  listPrice,
  numbered,
  productLine,
  serviceLine,
  withFormerTable,
  withTypedCommission,
  withoutUsualParts,
} from "./lines.ts";
import { createOrder, demandRight, ENTERED, personOf, settled, tellPages, withAlteration } from "./orders.ts";
import { seenTogether } from "./seenTotals.ts";
import { salesSettings } from "./settings.ts";
import { firstStage } from "./stages.ts";

/** A quote is valid until the end of its last day. */
export function withWholeDay(order: PedidoJson): PedidoJson {
  if (!order.validade) return order;
  return { ...order, validade: new Date(localDay(Date.parse(order.validade)).end).toISOString() };
}

const PART_OF_GLASSES = "otica.";

export const PRESCRIBE = "vendas.otica.altera";

/** Merges single members of the glasses' data, which shop and laboratory change at the same time. */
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
  const tipo = stored.tipo || sent.tipo;
  const own = withOwnNotes(sameRental(sameCycle(sameMachine(next, stored, tipo), stored, tipo), stored, sent), stored);
  // Only deliveries write the delivery history.
  const statusHistory = stored.delivery?.statusHistory;
  return {
    ...own,
    ...(own.delivery && { delivery: { ...own.delivery, statusHistory } }),
    // Where a document has come from, no page can change.
    ...(stored.id && pick(stored, ["deviceInfo", "origem", "origemId"])),
    ...(own.transactionsOnline && { transactionsOnline: withOwnPages(own, stored) }),
  };
}

/** Takes the payment terms from the page, but keeps the stored payment page and links. */
function withOwnPages(next: PedidoJson, stored: PedidoJson): PedidoJson["transactionsOnline"] {
  const { checkoutUrl: _1, links: _2, ...terms } = next.transactionsOnline ?? {};
  const { checkoutUrl, links } = stored.transactionsOnline ?? {};
  return { ...terms, ...(checkoutUrl && { checkoutUrl }), ...(links && { links }) };
}

/** Takes from the page when notes are issued automatically, but keeps the stored notes. */
function withOwnNotes(next: PedidoJson, stored: PedidoJson): PedidoJson {
  const emissaoAutomatica = next.dfe?.emissaoAutomatica;
  const { emissaoAutomatica: _, ...notes } = stored.dfe ?? {};
  return {
    ...next,
    dfe: emissaoAutomatica || stored.dfe ? { ...notes, ...(emissaoAutomatica && { emissaoAutomatica }) } : undefined,
  };
}

/** Keeps members of a contract that a page must not change, which depend on the state of its cycle. Other sales have no such terms. */
function sameCycle(next: PedidoJson, stored: PedidoJson, tipo = ""): PedidoJson {
  const [keep] = stepsOf("terms", { tipo });
  return next.contract ? { ...next, contract: keep?.(next, stored) } : next;
}

/** Only service orders, and quotes of them, are about what a customer has left here. Others have it from those that they were merged from. */
const sameMachine = (next: PedidoJson, stored: PedidoJson, tipo = ""): PedidoJson =>
  ["os", "orc"].includes(tipo) ? next : { ...next, os: stored.os };

/** Keeps the rental if the page sends none, such as that of an order. */
function sameRental(next: PedidoJson, stored: PedidoJson, sent: PedidoJson): PedidoJson {
  const [keep] = sent.rentCar ? stepsOf("rental", { tipo: stored.tipo || sent.tipo }) : [];
  return { ...next, rentCar: keep ? keep(next.rentCar, stored) : stored.rentCar };
}

/** Default values from the company's settings. */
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
  if (!source) demandFewParts([...(sent.produtos ?? []), ...(sent.servicos ?? [])], 500);
  let order = withWholeDay(withDefaults(context, { ...headerChanges({}, sent, []), id, tipo: sent.tipo || "ped" }));
  const produtos = (sent.produtos ?? []).map((line) => {
    const made = productLine(context, order, { ...own(line), id: line.id || newId(), stockDecreaseApplied: false });
    // A price that was quoted before the list has changed is none that somebody typed: it follows the payment method.
    return source && line.valorUnitario && !line.precoManual ? { ...made, precoManual: false } : made;
  });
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
 * Creates a document with its lines. One made from another may keep its discounts. `typed`: prices and commissions come from the user, who needs
 * permission for them.
 */
export function newDocument(
  context: Context,
  sent: PedidoJson,
  source?: PedidoJson,
  { typed = !source } = {},
): PedidoJson {
  demandRight(context, sent, "cria");
  // The prices and offers of the online store are for those who buy there.
  const isWrittenHere = typed && context.caller.user && sent.deviceInfo?.appType === "APP_TYPE_STORE";
  const asked = isWrittenHere ? { ...sent, deviceInfo: undefined } : sent;
  const own = typed ? withTypedCommissions(context, asked) : asked;
  const order = prepared(context, context.can(PRESCRIBE) ? own : { ...own, otica: undefined }, source);
  if (typed)
    for (const line of [...(order.produtos ?? []), ...(order.servicos ?? [])]) demandPriceRight(context, order, line);
  if (typed) demandUsualSurcharge(context, settled(context, order), undefined);
  // An approval needs a stored document, so discounts are checked from its next change on.
  const created = createOrder(
    context,
    source ? { ...order, liberacao: source.liberacao, totalVisto: seenTogether(context, [source]) } : order,
  );
  tellPages(context, created);
  return created;
}

/** Creates a document for a customer who asks for it himself, at the company's prices and without any permission. */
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
 * Creates a document automatically, such as a renewal. With `keepsPrices` its lines keep their prices, even 0. Without `keepsDiscounts` it gets
 * those of today's rules.
 */
export function continuedDocument(
  context: Context,
  sent: PedidoJson,
  source: PedidoJson,
  { keepsPrices = false, keepsDiscounts = true } = {},
): PedidoJson {
  const priced = <L extends PedidoProdutoJson | PedidoServicoJson>(lines: L[] = [], known: readonly L[] = []): L[] =>
    keepsPrices ? lines.map((line, place) => ({ ...line, valorUnitario: known[place]!.valorUnitario })) : lines;
  const made = prepared(context, sent, keepsDiscounts ? source : undefined);
  const produtos = priced(made.produtos, sent.produtos);
  const order = settled(context, { ...made, produtos, servicos: priced(made.servicos, sent.servicos) });
  // Keep the approval, also for prices with a planned increase.
  const liberacao = source.liberacaoNecessaria ? undefined : { ...termsOf(order), userName: "Renovação" };
  const created = createOrder(context, { ...order, liberacao, contract: sent.contract });
  context.afterwards(() => tellPages(context, created));
  return created;
}

/** The discount that a copy takes along. For authorizations, the agreement's part is set when they are closed. */
export const ownDiscount = (order: PedidoJson): number =>
  order.tipo === "TIPO_AUTHORIZATION" ? 0 : fromCents(sellersDiscount(order));

/** Members that belong to a single document: its source, its appointment, and the device that wrote it. */
export const ofOneDocument = [
  "origem",
  "origemId",
  "origin",
  "externalReference",
  "agendaEventId",
  "localId",
  "deviceInfo",
] as const satisfies (keyof PedidoJson)[];

/** Further members that belong to a single purchase, such as the customer's order numbers, the prescription or the mileage. */
const ofOnePurchase = [
  ...ofOneDocument,
  "customerPurchase",
  "farmacia",
  "consumptionControl",
  "postoKm",
  "dataFimGarantia",
] as const satisfies (keyof PedidoJson)[];

/** What was found, read off and numbered at one visit of a machine: its next one begins without. Whoever redoes a cancelled order goes on with it. */
function atNextVisit({ os, situacao }: PedidoJson): PedidoJson["os"] {
  if (!os || situacao === "CANCELADO") return os;
  const {
    km: _1,
    parecerTecnico: _2,
    nfEntradaNumero: _3,
    nfEntradaValor: _4,
    osTerceirosNumero: _5,
    osFabricanteNumero: _6,
    ...machine
  } = os;
  return machine;
}

/**
 * Who has left neither sells nor works for the next purchase, and earns nothing by it. What nobody had sold, and was merged with a colleague's sale,
 * is sold by somebody now.
 */
export function byThoseHere(context: Context, order: PedidoJson): PedidoJson {
  const isGone = (id = "") => id !== "" && !(personOf(context, id) && sellsFor(context, id));
  const isMerged = order.events?.some(({ type }) => type === "PEDIDO_EVENT_TYPE_MERGED");
  const seller = <L extends PedidoProdutoJson | PedidoServicoJson>(line: L): L => {
    const isNobodys = isMerged && !line.vendedorId && line.comissaoManual && !line.comissaoPercentual;
    if (isNobodys) return { ...line, comissaoManual: false };
    return isGone(line.vendedorId) ? { ...line, vendedorId: "", vendedorNome: "" } : line;
  };
  const worker = (line: PedidoServicoJson): PedidoServicoJson =>
    isGone(line.tecnicoId) ? { ...line, tecnicoId: "", tecnicoNome: "", comissionadoId: "" } : line;
  return {
    ...order,
    ...(isGone(order.vendedor?.id) && { vendedor: undefined }),
    produtos: order.produtos?.map(seller),
    servicos: order.servicos?.map((line) => worker(seller(line))),
  };
}

/**
 * The copied members. Number, stage, payments, notes and payment page are left out. With `goesOn`, for the same purchase, such as an order made
 * from its quote, members of the purchase are copied too.
 */
export function copyOf(
  context: Context,
  original: PedidoJson,
  currentPrices: boolean,
  { goesOn = false } = {},
): PedidoJson {
  const known = withFormerTable(
    context,
    stepsOf("copy", original).reduce((result, prepare) => prepare(context, result), original),
  );
  const order = goesOn ? { ...known } : byThoseHere(context, known);
  if (!goesOn) for (const member of ofOnePurchase) delete order[member];
  const { maxInstallments, paymentMethods } = order.transactionsOnline ?? {};
  // Whether a line has a list price; otherwise its own price is kept.
  const isPriced = (line: PedidoProdutoJson | PedidoServicoJson): boolean => {
    if ("servicoId" in line) {
      const service = line.servicoId ? context.records(ServicoSchema).find(line.servicoId) : undefined;
      return Boolean(service && (service.valorUnitario || order.partnership?.partnershipId));
    }
    const { produtoId = "", variationProductId, tabelaPreco, un } = line as PedidoProdutoJson;
    const product = produtoId ? context.records(ProdutoSchema).find(variationProductId || produtoId) : undefined;
    // A contract on boxes goes on with them when the product is sold by the bottle: its price there is none for a box.
    if (goesOn && un && isOtherUnit(un, product?.un)) return false;
    return Boolean(product && listPrice(context, order, product, tabelaPreco || undefined));
  };
  // Agreed prices are those of today, as is what goes on to the professional.
  const isAgreed = Boolean(order.partnership?.partnershipId);
  const own = <Line extends PedidoProdutoJson | PedidoServicoJson>(line: Line): Line => ({
    ...(goesOn ? line : withoutUsualParts(line)),
    ...((currentPrices || (isAgreed && !line.precoManual)) &&
      isPriced(line) && { valorUnitario: 0, precoManual: false }),
    ...(!goesOn && { dataFimGarantia: undefined }),
  });
  return {
    ...order,
    ...(!goesOn && order.pessoa && { pessoa: customerNow(context, order.pessoa) }),
    ...(!goesOn && { os: atNextVisit(order) }),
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
    // A coupon counts for one sale only.
    cupomCodigo: "",
    descontoValor: ownDiscount(order),
  };
}
