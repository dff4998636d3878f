/** Returns of closed sales: at most the sold quantity, at the price that was paid. */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import {
  DevolucaoSchema,
  type DevolucaoJson,
  type DevolucaoProdutoJson,
  type ItemPedidoJson,
  type PessoaJson,
} from "#schema/devolucao/devolucao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import {
  addCents,
  fromCents,
  lineTotal,
  percentOf,
  proportion,
  round,
  sum,
  toCents,
  type Cents,
} from "../../../../src/core/money/money.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { precoDeVenda } from "../../../../src/modules/products/shared/prices.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isLent } from "../../../../src/modules/orders/shared/lent.ts";
import { isEffective, keptCents, openCents, surchargeOn } from "../../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { isPassedOn } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { newId, type Records } from "../../../core/records.ts";
import { pick } from "../../../core/pick.ts";
import { isFinal } from "../../nfe/shared/cancellation.ts";
import { piecesOn } from "../../nfe/shared/bearing.ts";
import { labelOf, notes } from "../../nfe/shared/notes.ts";
import { taxesByLine } from "../../nfe/shared/noteDebts.ts";
import { isCut } from "../../optics/shared/cut.ts";
import { orders } from "../../orders/shared/orders.ts";
import { debtsOfSale, givenFor, SALE, titleKeys } from "../../orders/shared/saleTitles.ts";
import { parentOf } from "../../products/shared/prices.ts";
import { onTrucks } from "../../stock/shared/whereabouts.ts";
import { broughtWith } from "../../titles/shared/brought.ts";
import { valueOfLetter } from "../../titles/shared/creditLetters.ts";
import { isBooked, paidInReais, principalLeft } from "../../titles/shared/debt.ts";
import { withSuccessors } from "../../titles/shared/successors.ts";
import { titles, titlesOf } from "../../titles/shared/titles.ts";

export const returns = (context: Context): Records<typeof DevolucaoSchema> => context.records(DevolucaoSchema);

/** Finished returns of a sale, the earliest first. */
export const finishedReturnsOf = (context: Context, orderId: string): DevolucaoJson[] =>
  returns(context).list({
    match: { vendaId: orderId, situacao: "FINALIZADA" },
    orderBy: [{ fieldName: "dataHoraFinalizacao" }],
  });

/** Returned amounts by line of the sale. */
export const returnedValues = (records: readonly DevolucaoJson[]): Record<string, number> =>
  Object.fromEntries(
    [
      ...Map.groupBy(
        records.flatMap(({ produtos = [] }) => produtos),
        ({ vendaItemId }) => vendaItemId!,
      ),
    ].map(([id, same]) => [id, sum(same.map(({ total }) => total))]),
  );

/** What was paid for the goods of a return, without the taxes that the sale's note added. */
export const priceOf = ({ total, valorAcrescimo }: DevolucaoJson): number => sum([total, valorAcrescimo]);

export interface TakenBack {
  at: string;
  cents: Cents;
  record: DevolucaoJson;
  /** The sale; missing for goods returned without a receipt. */
  sale?: PedidoJson;
}

const within = (fieldName: string, from: string, to: string) =>
  [
    ["GTE", from],
    ["LTE", to],
  ].map(([operator, value]) => ({ fieldName, fieldType: "DATE_TIME", operator, value }) as FilterConditionJson);

/**
 * Finished returns in a period. They count fully on the day of finishing, even if the store credit is used later. What came back of an open sale
 * counts on the day on which that is closed, for only then it counts as sold.
 */
export function* takenBack(context: Context, from: string, to: string): Generator<TakenBack> {
  const match = { situacao: "FINALIZADA" };
  const about = (record: DevolucaoJson, at: string, sale?: PedidoJson): TakenBack => ({
    at,
    cents: toCents(priceOf(record)),
    record,
    sale,
  });
  for (const record of returns(context).iterate({ match, conditions: within("dataHoraFinalizacao", from, to) })) {
    const sale = record.vendaId ? orders(context).find(record.vendaId) : undefined;
    if (!toCents(record.valorAbatido)) yield about(record, record.dataHoraFinalizacao!, sale);
  }
  const beforeClosing = { fieldName: "valorAbatido", operator: "GT", value: "0" } as const;
  for (const record of returns(context).iterate({ match, conditions: [beforeClosing] })) {
    const sale = orders(context).find(record.vendaId!);
    const at = sale?.dataHoraFechamento ?? "";
    if (Date.parse(at) >= Date.parse(from) && Date.parse(at) <= Date.parse(to)) yield about(record, at, sale);
  }
}

export interface Refund {
  /** What comes off the customer's debt. */
  owed: Cents;
  /** What goes back to him. */
  whole: Cents;
  /** The part of it that he had paid in money; the rest becomes store credit. */
  cash: Cents;
  /** What the goods have cost less, because something was let off after the sale. */
  letOff: Cents;
}

/** The customer's titles for the sale, with those that its notes have added. */
const ownDebts = (context: Context, order: PedidoJson): ContasJson[] => [
  ...debtsOfSale(context, order),
  ...titlesOf(context, "NFE", order.id!),
  ...broughtWith(context, order),
];

/** They, and all that took their place. */
export const debtsFor = (context: Context, order: PedidoJson): ContasJson[] =>
  withSuccessors(context, ownDebts(context, order));

/** What the sale itself still asks for. */
export const openOf = (order: PedidoJson): Cents => (order.situacao === "PENDENTE" ? openCents(order) : 0);

/** Entries by which a return has lowered the customer's titles. */
export const reductionsBy = (
  context: Context,
  order: PedidoJson,
  returnId: string,
): { title: ContasJson; payment: PagamentoJson }[] =>
  debtsFor(context, order).flatMap((title) =>
    (title.pagamentos ?? [])
      .filter((payment) => isBooked(payment) && payment.id?.startsWith(`devolucao-${returnId}:`))
      .map((payment) => ({ title, payment })),
  );

const worthOf = ({ title, payment }: { title: ContasJson; payment: PagamentoJson }): number =>
  paidInReais(title, { ...payment, valor: payment.valorDesconto });

/** What a finished return has given the customer so far: off his debts, in money, and as a letter. */
export function refundedBy(
  context: Context,
  order: PedidoJson,
  { id = "", valorAbatido, valorDinheiro, cartaCreditoId }: DevolucaoJson,
): { debts: Cents; money: Cents; letter: Cents } {
  return {
    debts: toCents(sum([...reductionsBy(context, order, id).map(worthOf), valorAbatido])),
    money: toCents(valorDinheiro),
    letter: cartaCreditoId ? valueOfLetter(context, cartaCreditoId) : 0,
  };
}

/** Whether the company has a cheque for this debt, and none that came back from the bank. */
const isCheque = ({ tipoPagamento, pagamentos = [] }: ContasJson): boolean =>
  tipoPagamento === "CHEQUE" && !pagamentos.some(({ situacao, valor }) => situacao === "CANCELADO" && toCents(valor));

/**
 * How much returns can still take off each open title, the earliest due first. Of a debt that was joined with others, all that is open counts. If
 * somebody else pays the joined one, such as an employer or a health plan, only the sale's own part does. `most` is what they take off in all: a
 * cheque that the customer has given goes back to him whole, or is worth what stands on it.
 */
export function reducible(context: Context, order: PedidoJson, most: Cents): { title: ContasJson; cents: Cents }[] {
  let left = most;
  const own = ownDebts(context, order);
  const ids = new Set(own.map(({ id }) => id));
  const isOthersBill = ({ id, pessoaId = "" }: ContasJson) => !ids.has(id) && pessoaId !== (order.pessoa?.id ?? "");
  const taken = finishedReturnsOf(context, order.id!)
    .flatMap(({ id = "" }) => reductionsBy(context, order, id))
    .filter(({ title }) => isOthersBill(title));
  const joined = own.filter(({ baixadoSistema }) => baixadoSistema);
  let part = joined.reduce((cents, title) => cents + principalLeft(title), 0) - toCents(sum(taken.map(worthOf)));
  return withSuccessors(context, own)
    .filter(({ situacao }) => situacao === "PENDENTE")
    .toSorted((a, b) => (a.vencimento ?? "").localeCompare(b.vencimento ?? ""))
    .map((title) => {
      const open = toCents(title.valorAberto);
      if (!isOthersBill(title)) return { title, cents: open };
      const cents = Math.max(0, Math.min(open, part));
      part -= cents;
      return { title, cents };
    })
    .map(({ title, cents: all }) => {
      const cents = isCheque(title) && all > left ? 0 : Math.max(0, Math.min(all, left));
      left -= cents;
      return { title, cents };
    });
}

/** Letters that the customer has because of the sale's notes, which only notes change. */
const noteLetters = (context: Context, origemId: string): Cents =>
  toCents(context.records(CartaCreditoSchema).sum("valor", { match: { origem: "NFE", origemId } }));

/**
 * What the acquirer never pays of a card payment, because its holder has contested it: somebody has cancelled his titles. The bank gave that back.
 * Titles that were cancelled by returns are no loss.
 */
export function contestedOf(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): Cents {
  const origemId = titleKeys(payment);
  if (!isPassedOn(payment.tipoPagamento) || !origemId.length) return 0;
  const lost = titles(context).list({ match: { origem: SALE, origemId, situacao: "CANCELADO" } });
  if (!lost.length) return 0;
  const refunded = finishedReturnsOf(context, order.id!)
    .flatMap(({ estornos = [] }) => estornos)
    .filter(({ pagamentoId }) => pagamentoId === payment.id);
  const left = keptCents(order, payment) - toCents(sum(refunded.map(({ valor }) => valor)));
  return Math.max(0, Math.min(left, toCents(sum(lost.map(({ valor, valorVendido }) => valorVendido ?? valor)))));
}

/**
 * The part of what is left of a sale that belongs to goods of this price. A round percentage was let off for all of them alike, such as for a lot of
 * a worse kind, or for paying early; any other amount for some of them, such as a broken piece.
 */
function reduced(price: Cents, left: Cents, letOff: Cents): Cents {
  const whole = left + letOff;
  const percent = Math.round((200 * letOff) / whole) / 2;
  const isForAll = letOff > 0 && Math.abs(letOff - percentOf(whole, percent)) <= 1;
  return isForAll ? proportion(Math.min(price, whole), left, whole) : price;
}

/**
 * The refund for goods worth `value`: at most what the customer has given for the sale or still owes, less what other returns gave him. What he was
 * let off since may count for all goods alike. His debt comes first; of the rest he gets in cash at most what he paid in money.
 */
export function refundOf(context: Context, order: PedidoJson | undefined, value: Cents, except = ""): Refund {
  if (!order) return { owed: 0, whole: value, cash: value, letOff: 0 };
  const given = givenFor(context, order);
  const contested = (order.pagamentos ?? [])
    .filter(isEffective)
    .reduce((cents, payment) => cents + contestedOf(context, order, payment), 0);
  given.money -= contested;
  const refunds = finishedReturnsOf(context, order.id!).map((record) => ({
    isOwn: record.id === except,
    price: toCents(sum([priceOf(record), record.valorImpostos])),
    ...refundedBy(context, order, record),
  }));
  const others = refunds.filter(({ isOwn }) => !isOwn);
  const all =
    Math.round(given.money + given.credit + given.returned + given.owed) +
    toCents(order.valorAbatido) +
    openOf(order) -
    noteLetters(context, order.id!);
  const back = others.reduce((cents, { debts, money, letter }) => cents + debts + money + letter, 0);
  const own = refunds.find(({ isOwn }) => isOwn);
  // What he had got before he contested his payment stays given.
  const kept = own ? own.debts + own.money + own.letter : 0;
  const before = contested ? kept : 0;
  const left = Math.max(0, all - back);
  // Whoever got his refund before he was let off something keeps it.
  const lacked = others.reduce((cents, { price }) => cents + price, -back);
  const fair = Math.max(kept, reduced(value, left, Math.floor(given.letOff) - lacked));
  const most = Math.max(0, Math.min(value, fair, Math.max(left, before)));
  const lowered = own?.debts ?? 0;
  const ofSale = openOf(order);
  const open = addCents([ofSale, ...reducible(context, order, most - lowered - ofSale).map(({ cents }) => cents)]);
  const owed = Math.min(most, open + lowered);
  const whole = most - owed;
  const cashBack = others.reduce((cents, { money }) => cents + money, 0);
  const cash = Math.max(0, Math.min(whole, Math.round(given.money) - cashBack));
  return { owed, whole, cash, letOff: Math.max(0, value - fair) };
}

export const refundFor = (context: Context, record: DevolucaoJson): Refund => {
  const { id, vendaId, valorImpostos } = record;
  const value = toCents(sum([priceOf(record), valorImpostos]));
  return refundOf(context, vendaId ? orders(context).find(vendaId) : undefined, value, id);
};

export const pendingReturnOf = (context: Context, orderId: string): DevolucaoJson | undefined =>
  returns(context).first({ match: { vendaId: orderId, situacao: "PENDENTE" } });

/** Lent and rented items were not sold, so they cannot be returned here. */
const isSold = (line: PedidoProdutoJson) => !isLent(line) && Number(line.quantidade) > 0;

/** What the customer paid for the whole line. */
const paidFor = ({ valorTotal, descontoRateado }: PedidoProdutoJson): Cents =>
  Math.max(0, toCents(valorTotal) - toCents(descontoRateado));

/** The note with which the goods of a sale left, if it was authorised. */
export function noteOfSale(context: Context, order: PedidoJson): NfeJson | undefined {
  const { nfeId = "", nfeSituacao, nfceId = "", nfceSituacao } = order;
  const id = (nfeSituacao === "AUTORIZADA" && nfeId) || (nfceSituacao === "AUTORIZADA" && nfceId);
  return id ? notes(context).find(id) : undefined;
}

/** How many pieces of each line the sale's note lacks: they came back before it, with the returns that were finished first. */
function missingOn(note: NfeJson | undefined, order: PedidoJson): Map<string, number> {
  return new Map(
    (order.produtos ?? []).map((line) => [
      line.id!,
      // Notes round what was weighed.
      note ? Math.max(0, round(Number(line.quantidade) - piecesOn(note, order, line), 3)) : 0,
    ]),
  );
}

/** How many pieces of each returned item the sale's note bears: only these need a note of return, and give back taxes. */
export function notedBack(
  context: Context,
  order: PedidoJson,
  record?: DevolucaoJson,
  note = noteOfSale(context, order),
): Map<string, number> {
  const missing = missingOn(note, order);
  const finished = finishedReturnsOf(context, order.id!);
  const all = !record || finished.some(({ id }) => id === record.id) ? finished : [...finished, record];
  const items = all.flatMap(({ produtos = [] }) => produtos);
  return new Map(
    items.map(({ id = "", vendaItemId = "", quantidade }) => {
      const [wanted, gone] = [Number(quantidade ?? 0), missing.get(vendaItemId) ?? 0];
      missing.set(vendaItemId, Math.max(0, gone - wanted));
      return [id, round(Math.max(0, wanted - gone), 6)];
    }),
  );
}

interface Left {
  line: PedidoProdutoJson;
  quantity: number;
  /** Quantity on its way to the customer, which cannot be returned yet. */
  onRoad: number;
  cents: Cents;
  /** Taxes that the sale's note added to the line: the whole for so many pieces, and the part not refunded yet. */
  taxes: { whole: Cents; pieces: number; cents: Cents };
  /** Pieces that the note lacks, although they have not come back. */
  unnoted: number;
  /** Ids of pieces with serial numbers that the customer still has. */
  serials: string[];
}

/** What can still be returned of each line, after all finished returns. `except` is the id of a return to ignore. */
export function leftOf(context: Context, order: PedidoJson, except = ""): Map<string, Left> {
  const back = finishedReturnsOf(context, order.id!).flatMap(({ id, produtos = [] }) =>
    id === except ? [] : produtos,
  );
  const trucks = onTrucks(context, order);
  const taxes = taxesByLine(context, order);
  const note = taxes.size ? noteOfSale(context, order) : undefined;
  const missing = missingOn(note, order);
  const noted = note ? notedBack(context, order, undefined, note) : undefined;
  let surplus = 0;
  const left = new Map(
    (order.produtos ?? []).filter(isSold).map((line) => {
      const mine = back.filter(({ vendaItemId }) => vendaItemId === line.id);
      const quantity = round(
        Number(line.quantidade) - mine.reduce((total, item) => total + Number(item.quantidade), 0),
        6,
      );
      const restOf = (whole: Cents, returned: Cents) => (quantity ? Math.max(0, whole - returned) : 0);
      const cents = restOf(paidFor(line), toCents(sum(mine.map(({ total }) => total))));
      const taxed = taxes.get(line.id!) ?? 0;
      // Those of pieces that the note leaves out were in a former one.
      const taxesBack = mine.reduce(
        (back, { id = "", valorImpostos, quantidade }) =>
          back + proportion(toCents(valorImpostos), noted?.get(id) ?? quantidade, quantidade),
        0,
      );
      const taxesLeft = restOf(taxed, taxesBack);
      surplus += Math.max(0, taxesBack - taxed);
      const returned = new Set(mine.flatMap(({ serialIds = [] }) => serialIds));
      const serials = (line.serial?.ids ?? []).filter((id) => !returned.has(id));
      const { onRoad } = trucks(line.id);
      const lacking = missing.get(line.id!)!;
      const sold = Number(line.quantidade);
      const unnoted = Math.max(0, lacking - (sold - quantity));
      const own = { whole: taxed, pieces: sold - lacking, cents: taxesLeft };
      return [line.id!, { line, quantity, onRoad, serials, cents, taxes: own, unnoted }];
    }),
  );
  // A new note may distribute taxes differently: if more than a line's new share was refunded, reduce the others.
  for (const { taxes: own } of left.values()) {
    const missing = Math.min(surplus, own.cents);
    own.cents -= missing;
    surplus -= missing;
  }
  return left;
}

/** The refund for a quantity. The last piece gets the remaining cents, so that all returns add up to what was paid. */
const worth = ({ line, quantity, cents }: Left, wanted: number): Cents =>
  wanted >= quantity ? cents : Math.min(cents, proportion(paidFor(line), wanted, line.quantidade));

/** The taxes for a quantity, of which the note bears only `noted`. */
const taxesOn = ({ quantity, taxes: { whole, pieces, cents } }: Left, wanted: number, noted: number): Cents =>
  !noted ? 0 : wanted >= quantity ? cents : Math.min(cents, proportion(whole, noted, pieces));

/** Adds taxes to a finished return if the sale's note was issued only after it. */
export function withLateNote(context: Context, record: DevolucaoJson): DevolucaoJson {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  if (!order || toCents(record.valorImpostos) > 0) return record;
  const left = leftOf(context, order, record.id);
  const noted = notedBack(context, order, record);
  const produtos = (record.produtos ?? []).map((item): DevolucaoProdutoJson => {
    const line = left.get(item.vendaItemId ?? "");
    return line
      ? { ...item, valorImpostos: fromCents(taxesOn(line, Number(item.quantidade), noted.get(item.id!)!)) }
      : item;
  });
  return {
    ...record,
    chaveNfeOrigem: record.chaveNfeOrigem || saleKey(order),
    produtos,
    valorImpostos: sum(produtos.map(({ valorImpostos }) => valorImpostos)),
  };
}

/** What was paid for one: the price that people know, also where a weight has parts of a cent. */
function unitPrice(line: PedidoProdutoJson): number {
  const paid = paidFor(line);
  const isPlain = lineTotal(line.valorUnitario, line.quantidade) === paid;
  return isPlain ? line.valorUnitario! : round(fromCents(paid) / Number(line.quantidade), 4);
}

/** Quantity that the customer can return now. */
const returnable = ({ quantity, onRoad }: Left): number => Math.max(0, round(quantity - onRoad, 6));

export function offeredItems(context: Context, order: PedidoJson): ItemPedidoJson[] {
  const isOpenForReturns = order.situacao === "FECHADO" || isBound(context, order);
  return [...leftOf(context, order).values()].map((left) => {
    const { line, quantity, serials } = left;
    const now = isOpenForReturns ? returnable(left) : 0;
    return {
      vendaItemId: line.id,
      produtoId: line.produtoId,
      variationProductId: line.variationProductId,
      produtoNome: line.nome,
      codigo: line.codigo,
      un: line.un,
      quantidadeDisponivel: now,
      valorUnitario: unitPrice(line),
      quantidadeVendida: line.quantidade,
      quantidadeDevolvida: round(Number(line.quantidade) - quantity, 6),
      valorDisponivel: now ? fromCents(worth(left, now)) : 0,
      seriais: serials.map((id) => ({ id, numero: line.serial?.serialNumbers?.[line.serial.ids!.indexOf(id)] ?? id })),
    };
  });
}

export const customerOf = ({ pessoa = {} }: { pessoa?: PedidoPessoaJson }): PessoaJson =>
  pick(pessoa, [
    "id",
    "nome",
    "nome2",
    "cpfCnpj",
    "ie",
    "telefone",
    "email",
    "endCep",
    "endCidade",
    "endCidadeCodigo",
    "endNumero",
    "endEndereco",
    "endUf",
    "endBairro",
  ]);

/** Whether the sale stays open and can't be changed any more, since its note was sent and can no longer be cancelled. */
function isBound(context: Context, order: PedidoJson): boolean {
  const note = order.situacao === "PENDENTE" ? noteOfSale(context, order) : undefined;
  return Boolean(note) && isFinal(context, note!);
}

/** Why taking back a payment is not enough: the goods stay sold under a note that can't be cancelled. Empty if it can. */
export function returnInstead(context: Context, order: PedidoJson): string {
  const note = noteOfSale(context, order);
  return note && isFinal(context, note)
    ? `A ${labelOf(note)} não pode mais ser cancelada. Se a mercadoria volta, gere a devolução: ela também devolve o dinheiro.`
    : "";
}

/** The sale of a return; refuses if nothing can be returned from it. */
export function saleOf(context: Context, id: string): PedidoJson {
  const order = orders(context).find(id);
  if (!order) throw notFound("O pedido desta devolução não existe mais.");
  const { isOffer } = documentType(order.tipo);
  if (isOffer || (order.situacao !== "FECHADO" && !isBound(context, order))) {
    // Name an alternative: the sale's note may be too old to be cancelled.
    const wayOut = order.situacao === "PENDENTE" && !isOffer ? " Feche-a com um pagamento, que pode ser a prazo." : "";
    throw invalid(
      `Só é possível devolver itens de uma venda fechada. ${documentLabel(order)} está ${isOffer ? "em orçamento" : order.situacao}.${wayOut}`,
      "devolucao.vendaId",
    );
  }
  return order;
}

const isSameItem = (line: PedidoProdutoJson, item: DevolucaoProdutoJson): boolean =>
  Boolean(item.produtoId) &&
  line.produtoId === item.produtoId &&
  (line.variationProductId || "") === (item.variationProductId || "");

export interface Purchase {
  order: PedidoJson;
  line: PedidoProdutoJson;
  /** Price that was paid for one unit. */
  price: number;
}

/** The customer's latest sale with one of these items, which has the paid price and earlier returns. */
export function purchaseOf(
  context: Context,
  customerId: string | undefined,
  items: readonly DevolucaoProdutoJson[] = [],
): Purchase | undefined {
  const wanted = new Set(items.flatMap(({ produtoId }) => produtoId || []));
  if (!customerId || !wanted.size) return undefined;
  const sales = orders(context).iterate({
    match: { "pessoa.id": customerId, situacao: "FECHADO", tipo: ["ped", "os"] },
    orderBy: [{ fieldName: "dataHoraRegistro", direction: "DESC" }],
  });
  for (const order of sales) {
    if (!order.produtos?.some(({ produtoId = "" }) => wanted.has(produtoId))) continue;
    const found = [...leftOf(context, order).values()].find(
      ({ line, quantity }) => quantity > 0 && items.some((item) => isSameItem(line, item)),
    );
    if (found) return { order, line: found.line, price: unitPrice(found.line) };
  }
  return undefined;
}

const amount = (value: number) => value.toLocaleString("pt-BR", { maximumFractionDigits: 6 });

/** The returned pieces of a line with serial numbers. */
function serialsBack({ line, quantity, serials }: Left, wanted: number, chosen: readonly string[] = []): string[] {
  if (!serials.length || wanted === quantity) return serials;
  const pieces = serials.filter((id) => chosen.includes(id));
  if (pieces.length !== wanted)
    throw invalid(`Escolha os números de série de "${line.nome}" que voltaram.`, "devolucao.produtos");
  return pieces;
}

function itemOfSale(left: Map<string, Left>, item: DevolucaoProdutoJson): DevolucaoProdutoJson {
  const wanted = round(item.quantidade, 6);
  const same = item.vendaItemId ? [] : [...left.values()].filter(({ line }) => isSameItem(line, item));
  const found = left.get(item.vendaItemId ?? "") ?? same.find(({ quantity }) => quantity >= wanted) ?? same[0];
  if (!found)
    throw invalid(
      `"${item.produtoNome}" não faz parte deste pedido. Faça outra devolução para este item.`,
      "devolucao.produtos",
    );
  const { line, quantity } = found;
  if (wanted > quantity) {
    const rest = quantity > 0 ? `restam ${amount(quantity)} ${line.un ?? ""}`.trim() : "tudo já foi devolvido";
    throw invalid(`De "${line.nome}" ${rest}. Não é possível devolver ${amount(wanted)}.`, "devolucao.produtos");
  }
  if (wanted > returnable(found))
    throw invalid(
      `De "${line.nome}" ${amount(found.onRoad)} ${line.un ?? ""} ainda estão em um carregamento que saiu. Registre a entrega ou conclua o carregamento, e devolva depois.`,
      "devolucao.produtos",
    );
  const cents = worth(found, wanted);
  const taxes = taxesOn(found, wanted, Math.max(0, wanted - found.unnoted));
  const serialIds = serialsBack(found, wanted, item.serialIds);
  // Reduce what is left, for further entries of the same line.
  left.set(line.id!, {
    ...found,
    quantity: round(quantity - wanted, 6),
    cents: found.cents - cents,
    taxes: { ...found.taxes, cents: found.taxes.cents - taxes },
    unnoted: Math.max(0, found.unnoted - wanted),
    serials: found.serials.filter((id) => !serialIds.includes(id)),
  });
  return {
    ...item,
    vendaItemId: line.id,
    produtoId: line.produtoId,
    variationProductId: line.variationProductId,
    produtoNome: line.nome,
    codigo: line.codigo,
    un: line.un,
    quantidade: wanted,
    valorUnitario: unitPrice(line),
    total: fromCents(cents),
    valorImpostos: fromCents(taxes),
    serialIds,
  };
}

function withBarcode(context: Context, item: DevolucaoProdutoJson): DevolucaoProdutoJson {
  const product = context.records(ProdutoSchema).find(productIdOf(item));
  return {
    ...item,
    codigo: item.codigo || product?.codigoProduto,
    codigoBarra: product?.codigoBarra,
    un: item.un || product?.un,
  };
}

/** Goods without a sale are worth at most what the product costs today: nobody knows what was paid for them. */
function demandPrice(context: Context, item: DevolucaoProdutoJson): void {
  const product = context.records(ProdutoSchema).find(productIdOf(item));
  if (!product)
    throw invalid("Sem o pedido da venda, cada item precisa de um produto do cadastro.", "devolucao.produtos");
  const most = precoDeVenda(product, "avista", parentOf(context, product));
  if (toCents(item.valorUnitario) > toCents(most))
    throw invalid(
      `"${product.nome}" custa ${formataDinheiro(most)} hoje. Sem o pedido da venda, a devolução vale no máximo isso.`,
      "devolucao.produtos",
    );
}

/** An item of a new return. What was made for the customer isn't proposed for the stock, where nobody else could buy it. */
export function broughtBack(order: PedidoJson, item: DevolucaoProdutoJson): DevolucaoProdutoJson {
  const line = order.produtos?.find(({ id }) => id === item.vendaItemId);
  return line && isCut(order, line) ? { ...item, quantidadePerdida: item.quantidade } : item;
}

/** Completes a pending return with prices and totals from its sale. */
export function completed(context: Context, record: DevolucaoJson): DevolucaoJson {
  const order = record.vendaId ? saleOf(context, record.vendaId) : undefined;
  const left = order && leftOf(context, order);
  const now = new Date().toISOString();
  let items = record.produtos ?? [];
  if (order && left && record.importarDadosOrigem && !items.length) {
    items = [...left.values()]
      .filter((item) => returnable(item) > 0)
      .map((item) => broughtBack(order, { vendaItemId: item.line.id, quantidade: returnable(item) }));
  }
  const produtos = items.map((item): DevolucaoProdutoJson => {
    // Replace short ids: pages number their rows, so two pages may use the same ones.
    const base = {
      ...item,
      id: item.id && item.id.length > 8 ? item.id : newId(),
      createdAt: item.createdAt || now,
      updatedAt: now,
      quantidadePerdida: Math.min(Number(item.quantidadePerdida ?? 0), Number(item.quantidade ?? 0)),
    };
    if (left) return withBarcode(context, itemOfSale(left, base));
    demandPrice(context, item);
    return withBarcode(context, {
      ...base,
      total: fromCents(lineTotal(item.valorUnitario, item.quantidade)),
      valorImpostos: 0,
    });
  });
  const isImported = order && record.importarDadosOrigem;
  const total = sum(produtos.map((item) => item.total));
  return {
    ...record,
    ...(isImported && !record.pessoa?.nome && { pessoa: customerOf(order) }),
    ...(order && { vendaNumero: String(order.numero ?? ""), vendedorId: order.vendedor?.id }),
    chaveNfeOrigem: record.chaveNfeOrigem || (order && saleKey(order)) || "",
    importarDadosOrigem: false,
    produtos,
    total,
    valorAcrescimo: order ? fromCents(surchargeBack(context, order, record.id, toCents(total))) : 0,
    valorImpostos: sum(produtos.map(({ valorImpostos }) => valorImpostos)),
  };
}

/** The surcharge that comes back with goods of this price. All returns together give back no cent more or less than was paid. */
function surchargeBack(context: Context, order: PedidoJson, except: string | undefined, price: Cents): Cents {
  const others = finishedReturnsOf(context, order.id!).filter(({ id }) => id !== except);
  const before = toCents(sum(others.map(({ total }) => total)));
  return surchargeOn(order, before + price) - surchargeOn(order, before);
}

/** Key of the note with which the goods were sold. */
export const saleKey = ({ nfeChave, nfeSituacao, nfceChave, nfceSituacao }: PedidoJson): string =>
  (nfeSituacao === "AUTORIZADA" && nfeChave) || (nfceSituacao === "AUTORIZADA" && nfceChave) || "";
