/** Card sales reported by acquirers: each is stored once, however it is reported, and matched with one payment at the tills. */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { VendaCartaoSchema, type OrigemJson, type VendaCartaoJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { plainWord } from "../../../src/core/fields/table.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { cardTypes, feeOf } from "../../../src/modules/cash/shared/cardSales.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { Records } from "../../core/records.ts";
import { daySpan } from "../../core/zone.ts";
import { titles } from "../titles/shared/titles.ts";
import { bounded } from "./shared/balances.ts";

export const cardSales = (context: Context): Records<typeof VendaCartaoSchema> => context.records(VendaCartaoSchema);

/** Conditions for a time within a local day. */
export function onDay(day: Day, fieldName: string) {
  const { start, end } = daySpan(day)!;
  return bounded(fieldName, ["GTE", new Date(start)], ["LTE", new Date(end)]);
}

// --- Taking sales in

export interface Acquirer {
  nome: string;
  cnpj: string;
}

/** The acquirers known from payment methods, by name and CNPJ; files often have just one of the two. */
export function knownAcquirers(context: Context): Acquirer[] {
  const found = new Map<string, Acquirer>();
  for (const { adquirenteNome = "", adquirenteCnpj = "" } of context.records(PaymentMethodSchema).list()) {
    const cnpj = onlyCpfCnpj(adquirenteCnpj);
    if (adquirenteNome || cnpj)
      found.set(cnpj || plainWord(adquirenteNome), { nome: adquirenteNome || adquirenteCnpj, cnpj });
  }
  return [...found.values()];
}

function nameAcquirer(
  known: readonly Acquirer[],
  { adquirenteNome = "", adquirenteCnpj = "" }: VendaCartaoJson,
): Acquirer {
  const cnpj = onlyCpfCnpj(adquirenteCnpj);
  // With only one acquirer, it must be that one.
  const match =
    !cnpj && !adquirenteNome && known.length === 1
      ? known[0]
      : known.find((acquirer) =>
          cnpj ? acquirer.cnpj === cnpj : adquirenteNome && plainWord(acquirer.nome) === plainWord(adquirenteNome),
        );
  return { nome: adquirenteNome || match?.nome || "", cnpj: cnpj || match?.cnpj || "" };
}

type Sellers = ReadonlyMap<string, { vendedorId?: string; vendedorNome?: string }>;

/** The sellers, by their card machines. */
export function sellersByMachine(context: Context): Sellers {
  const sellers = context
    .records(PersonSchema)
    .list({ conditions: [{ fieldName: "tags[*].value", value: "salesman" }] });
  return new Map(
    sellers.flatMap(({ id, name, vendedor }) =>
      (vendedor?.maquininhas ?? []).map((machine) => [plainWord(machine), { vendedorId: id, vendedorNome: name }]),
    ),
  );
}

/** The idempotency key of a sale: the acquirer's number with day and amount, since numbers repeat; else all known data. */
function keyOf(sale: VendaCartaoJson, acquirer: Acquirer, seen?: Map<string, number>): string {
  const owner = acquirer.cnpj || plainWord(acquirer.nome);
  const amount = toCents(sale.valorBruto);
  if (sale.nsu)
    return [owner, onlyNumber(sale.nsu).replace(/^0+/, "") || sale.nsu, dayOf(sale.dataHora!), amount].join("|");
  if (sale.transacaoId || sale.origemId) return [owner, sale.transacaoId || sale.origemId].join("|");
  const same = [owner, sale.dataHora, sale.tipoPagamento, sale.codigoAutorizacao, sale.cartao?.slice(-4), amount].join(
    "|",
  );
  const place = (seen?.get(same) ?? 0) + 1;
  seen?.set(same, place);
  return `${same}|${place}`;
}

/** Masks a card number, except for its last four digits. */
const masked = (card = "") => {
  const last = onlyNumber(card).slice(-4);
  return last && `**** ${last}`;
};

/** The seller of a sale, else the owner of the card machine. */
const sellerOf = ({ vendedorId, vendedorNome, terminal }: VendaCartaoJson, sellers: Sellers) =>
  vendedorId || vendedorNome || !terminal ? {} : sellers.get(plainWord(terminal));

export function readySale(
  context: Context,
  sale: VendaCartaoJson,
  known: readonly Acquirer[] = knownAcquirers(context),
  sellers: Sellers = sellersByMachine(context),
): VendaCartaoJson {
  const gross = toCents(sale.valorBruto);
  if (gross <= 0) throw invalid("Informe o valor bruto da venda.", "vendaCartao.valorBruto");
  if (!sale.dataHora || Number.isNaN(Date.parse(sale.dataHora)))
    throw invalid("Informe a data e a hora da venda.", "vendaCartao.dataHora");
  if (!cardTypes.some(({ value }) => value === sale.tipoPagamento))
    throw invalid("Escolha o tipo de pagamento da venda.", "vendaCartao.tipoPagamento");
  if (toCents(sale.valorTaxa) > gross || toCents(sale.valorLiquido) > gross)
    throw invalid("A taxa e o valor líquido não passam do valor bruto.", "vendaCartao.valorTaxa");
  const { nome, cnpj } = nameAcquirer(known, sale);
  if (!nome && !cnpj) throw invalid("Informe a adquirente.", "vendaCartao.adquirenteNome");
  const fee = feeOf(sale);
  return {
    ...sale,
    ...sellerOf(sale, sellers),
    dataHora: new Date(sale.dataHora).toISOString(),
    adquirenteNome: nome,
    adquirenteCnpj: cnpj,
    parcelas: Math.max(1, sale.parcelas ?? 1),
    valorBruto: fromCents(gross),
    valorTaxa: fromCents(fee),
    valorLiquido: fromCents(gross - fee),
    bandeira: sale.bandeira?.trim().toUpperCase(),
    cartao: masked(sale.cartao),
  };
}

export type Taken = "created" | "repeated" | "cancelled" | "settled";

export interface Taking {
  origem: OrigemJson;
  known: readonly Acquirer[];
  sellers: Sellers;
  /** Counts equal sales within one file, which are different ones. */
  seen?: Map<string, number>;
}

/** A sale that was read before as another acquirer's, because somebody had chosen that one for its file. */
function ofWrongAcquirer(context: Context, sale: VendaCartaoJson): VendaCartaoJson | undefined {
  const { nsu, codigoAutorizacao, dataHora, valorBruto } = sale;
  if (!nsu || !codigoAutorizacao) return undefined;
  return cardSales(context).first({ match: { nsu, codigoAutorizacao, dataHora, valorBruto } });
}

/** Stores a reported sale. Answers "settled" if the acquirer cancelled it after it was settled with the till. */
export function takeSale(
  context: Context,
  sent: VendaCartaoJson,
  isCancelled: boolean,
  { origem, known, sellers, seen }: Taking,
): Taken {
  const sale = readySale(context, sent, known, sellers);
  const chave = keyOf(sale, { nome: sale.adquirenteNome!, cnpj: sale.adquirenteCnpj! }, seen);
  let stored = cardSales(context).first({ match: { chave } });
  const other = stored ? undefined : ofWrongAcquirer(context, sale);
  if (other) {
    const { adquirenteNome, adquirenteCnpj } = sale;
    stored = cardSales(context).update(other.id!, { ...other, adquirenteNome, adquirenteCnpj, chave });
  }
  if (!stored) {
    cardSales(context).create({
      ...sale,
      chave,
      origem,
      situacao: isCancelled ? "SITUACAO_CANCELADA" : "SITUACAO_PENDENTE",
    });
    return isCancelled ? "cancelled" : "created";
  }
  if (!isCancelled || stored.situacao === "SITUACAO_CANCELADA" || stored.canceladaNaAdquirente) return "repeated";
  const isSettled = stored.situacao === "SITUACAO_ACERTADA";
  cardSales(context).update(
    stored.id!,
    isSettled ? { ...stored, canceladaNaAdquirente: true } : { ...stored, ...unlinked, situacao: "SITUACAO_CANCELADA" },
  );
  return isSettled ? "settled" : "cancelled";
}

export const keyOfTyped = (sale: VendaCartaoJson): string =>
  sale.nsu || sale.transacaoId ? keyOf(sale, { nome: sale.adquirenteNome ?? "", cnpj: sale.adquirenteCnpj ?? "" }) : "";

// --- What the tills know of cards

export interface TillPayment {
  movimentoCaixaId: string;
  /** Id of a payment of an order or title. */
  pagamentoId: string;
  pedidoId: string;
  pedidoNumero: number;
  vendedorId?: string;
  vendedorNome?: string;
  tipoPagamento: string;
  amount: Cents;
  dataHora: string;
  descricao: string;
  userName: string;
  acquirer: string;
  /** Codes by which the acquirer may name the payment. */
  codes: string[];
}

const codesOf = ({
  cartaoCodigoAutorizacao,
  cartaoComprovante,
  transactionId,
  transactionNumber,
}: PedidoPagamentoJson) =>
  [cartaoCodigoAutorizacao, cartaoComprovante, transactionId, transactionNumber].flatMap((code) =>
    code ? plainWord(code) : [],
  );

interface SoldPayment {
  order: PedidoJson;
  payment: PedidoPagamentoJson;
}

/** Payments of orders that were closed on a day, or again after a correction, by their ids. */
function soldOn(context: Context, day: Day): ReadonlyMap<string, SoldPayment> {
  const orders = (["dataHoraFechamento", "fechadoDeNovoEm"] as const).flatMap((moment) =>
    context.records(PedidoSchema).list({ match: { situacao: "FECHADO" }, conditions: onDay(day, moment) }),
  );
  return new Map(
    orders.flatMap((order) =>
      (order.pagamentos ?? []).filter(isEffective).map((payment) => [payment.id!, { order, payment }]),
    ),
  );
}

/** Knows which payment methods use card machines. */
function machines(context: Context) {
  const methods = new Map(
    context
      .records(PaymentMethodSchema)
      .list()
      .map((method) => [method.id, method]),
  );
  return {
    acquirerOf: (methodId?: string) => onlyCpfCnpj(methods.get(methodId)?.adquirenteCnpj),
    /** Whether the payment went through a card machine; a Pix did if its method names an acquirer. */
    takePart({ tipoPagamento, formaPagamentoId }: { tipoPagamento?: string; formaPagamentoId?: string }): boolean {
      const { adquirenteCnpj, adquirenteNome } = methods.get(formaPagamentoId) ?? {};
      return isCard(tipoPagamento) || (tipoPagamento === "PIX" && Boolean(adquirenteCnpj || adquirenteNome));
    },
  };
}

function ofMovement(movement: MovimentoCaixaJson, key: string, sold?: SoldPayment): Omit<TillPayment, "acquirer"> {
  const isSale = movement.source === "PEDIDO";
  return {
    movimentoCaixaId: movement.id ?? "",
    pagamentoId: movement.source === "MANUAL" ? "" : key,
    pedidoId: (isSale && movement.sourceId) || "",
    pedidoNumero: (isSale && Number(movement.docNumber)) || 0,
    vendedorId: sold?.order.vendedor?.id,
    vendedorNome: sold?.order.vendedor?.nome,
    tipoPagamento: movement.tipoPagamento ?? "",
    amount: toCents(movement.valor),
    dataHora: movement.createdAt ?? "",
    descricao: movement.descricao ?? "",
    userName: movement.userName ?? "",
    codes: sold ? codesOf(sold.payment) : [],
  };
}

const ofSale = ({ order, payment }: SoldPayment): Omit<TillPayment, "acquirer"> => ({
  movimentoCaixaId: "",
  pagamentoId: payment.id!,
  pedidoId: order.id!,
  pedidoNumero: Number(order.numero ?? 0),
  vendedorId: order.vendedor?.id,
  vendedorNome: order.vendedor?.nome,
  tipoPagamento: payment.tipoPagamento ?? "",
  amount: toCents(payment.valorPago),
  dataHora: payment.createdAt ?? "",
  descricao: `${documentLabel(order)}: ${payment.formaPagamentoNome}`,
  userName: payment.userName ?? "",
  codes: codesOf(payment),
});

/** Card payments of a day at the tills, from sales, received titles and typed movements. */
function tillPayments(context: Context, day: Day): TillPayment[] {
  const { acquirerOf, takePart } = machines(context);
  const sold = soldOn(context, day);
  const result: TillPayment[] = [];
  const booked = new Set<string>();
  const movements = context.records(MovimentoCaixaSchema).iterate({
    match: { source: ["PEDIDO", "TITULO", "MANUAL"], tipoPagamento: cardTypes.map(({ value }) => value) },
    conditions: onDay(day, "createdAt"),
  });
  for (const movement of movements) {
    const { source, sourceId = "", sourceKey = "", valor, reversedById, reversesId, turnoId } = movement;
    const key = sourceKey.slice(sourceKey.indexOf(":") + 1);
    booked.add(key);
    if (reversedById || reversesId || toCents(valor) <= 0 || !takePart(movement)) continue;
    // Payments by acquirers are no sales.
    if (source === "TITULO" && (!turnoId || isCard(titles(context).find(sourceId)?.tipoPagamento))) continue;
    const acquirer = acquirerOf(movement.formaPagamentoId);
    result.push({ ...ofMovement(movement, key, sold.get(key)), acquirer });
  }
  // Add card sales whose payment method moves no account.
  for (const [id, own] of sold) {
    const { createdAt = "", formaPagamentoId } = own.payment;
    if (!booked.has(id) && dayOf(createdAt) === day && takePart(own.payment))
      result.push({ ...ofSale(own), acquirer: acquirerOf(formaPagamentoId) });
  }
  return result;
}

// --- Which stands for which

export const unlinked: VendaCartaoJson = { pedidoId: "", pedidoNumero: 0, pagamentoId: "", movimentoCaixaId: "" };

function isTakenBack(
  context: Context,
  { movimentoCaixaId = "", pedidoId = "", pagamentoId }: VendaCartaoJson,
): boolean {
  if (movimentoCaixaId) return Boolean(context.records(MovimentoCaixaSchema).find(movimentoCaixaId)?.reversedById);
  const order = context.records(PedidoSchema).find(pedidoId);
  return !order?.pagamentos?.some((payment) => payment.id === pagamentoId && isEffective(payment));
}

/** Matches sales with payments: by a code that both name, else the nearest in time of equal ones. */
function pair(sales: readonly VendaCartaoJson[], payments: readonly TillPayment[]): [VendaCartaoJson, TillPayment][] {
  const keyOfBoth = (type = "", amount: Cents) => `${type}|${amount}`;
  const byKey = Map.groupBy(payments, ({ tipoPagamento, amount }) => keyOfBoth(tipoPagamento, amount));
  const pairs = sales.flatMap((sale) => {
    const codes = new Set(
      [sale.codigoAutorizacao, sale.nsu, sale.transacaoId].flatMap((code) => (code ? plainWord(code) : [])),
    );
    return (byKey.get(keyOfBoth(sale.tipoPagamento, toCents(sale.valorBruto))) ?? [])
      .filter(({ acquirer }) => !acquirer || !sale.adquirenteCnpj || acquirer === onlyCpfCnpj(sale.adquirenteCnpj))
      .map((payment) => ({
        sale,
        payment,
        distance: payment.codes.some((code) => codes.has(code))
          ? -1
          : Math.abs(Date.parse(payment.dataHora) - Date.parse(sale.dataHora!)),
      }));
  });
  const done = new Set<unknown>();
  return pairs
    .sort((a, b) => a.distance - b.distance)
    .flatMap(({ sale, payment }): [VendaCartaoJson, TillPayment][] => {
      if (done.has(sale) || done.has(payment)) return [];
      done.add(sale).add(payment);
      return [[sale, payment]];
    });
}

interface DayOfCards {
  sales: VendaCartaoJson[];
  payments: TillPayment[];
  /** Payments at the tills without a reported sale. */
  alone: TillPayment[];
}

/** Payments that are not matched yet; one may be linked by hand to a sale of another day. */
function unmatched(
  context: Context,
  payments: readonly TillPayment[],
  sales: readonly VendaCartaoJson[] = [],
): TillPayment[] {
  const nameOf = ({ movimentoCaixaId, pagamentoId }: { movimentoCaixaId?: string; pagamentoId?: string }) =>
    movimentoCaixaId || pagamentoId || "";
  const match = { movimentoCaixaId: payments.flatMap(({ movimentoCaixaId }) => movimentoCaixaId || []) };
  const elsewhere = match.movimentoCaixaId.length ? cardSales(context).list({ match }) : [];
  const taken = new Set(
    [...sales, ...elsewhere].filter(({ situacao }) => situacao === "SITUACAO_CONCILIADA").map(nameOf),
  );
  return payments.filter((payment) => !taken.has(nameOf(payment)));
}

const AROUND_MIDNIGHT = 30 * 60_000;

/** Matches sales and payments around midnight, which may fall on different days. */
function pairAtMidnight(
  context: Context,
  day: Day,
  sales: readonly VendaCartaoJson[],
): [VendaCartaoJson, TillPayment][] {
  const { start, end } = daySpan(day)!;
  return [
    { edge: start, other: addDays(day, -1) },
    { edge: end, other: addDays(day, 1) },
  ].flatMap(({ edge, other }) => {
    const isNear = (moment: string) => Math.abs(Date.parse(moment) - edge) <= AROUND_MIDNIGHT;
    const late = sales.filter(({ dataHora }) => isNear(dataHora!));
    if (!late.length) return [];
    const payments = tillPayments(context, other).filter(({ dataHora }) => isNear(dataHora));
    return pair(late, unmatched(context, payments));
  });
}

/** Matches the day's card sales with the payments at the tills. Can be repeated. */
export function matchDay(context: Context, day: Day): DayOfCards {
  return context.transaction(() => {
    const payments = tillPayments(context, day);
    let sales = cardSales(context).list({ conditions: onDay(day, "dataHora"), orderBy: [{ fieldName: "dataHora" }] });
    const change = (changes: ReadonlyMap<string, VendaCartaoJson>) => {
      if (changes.size)
        sales = sales.map((sale) =>
          changes.has(sale.id!) ? cardSales(context).update(sale.id!, { ...sale, ...changes.get(sale.id!) }) : sale,
        );
    };
    // Includes sales rung up as cash, whose payment may have been changed to a card since.
    const isLinked = ({ situacao, pagamentoId }: VendaCartaoJson) =>
      situacao === "SITUACAO_CONCILIADA" || (situacao === "SITUACAO_PENDENTE" && Boolean(pagamentoId));
    const back = sales.filter((sale) => isLinked(sale) && isTakenBack(context, sale));
    change(new Map(back.map(({ id }) => [id!, { ...unlinked, situacao: "SITUACAO_PENDENTE" }])));
    const free = unmatched(context, payments, sales);
    const waiting = sales.filter(({ situacao, pagamentoId }) => situacao === "SITUACAO_PENDENTE" && !pagamentoId);
    const ofDay = pair(waiting, free);
    const rest = waiting.filter((sale) => !ofDay.some(([matched]) => matched === sale));
    const pairs = [...ofDay, ...pairAtMidnight(context, day, rest)];
    change(
      new Map(
        pairs.map(
          ([
            { id, vendedorId, vendedorNome },
            { movimentoCaixaId, pagamentoId, pedidoId, pedidoNumero, ...seller },
          ]) => [
            id!,
            {
              situacao: "SITUACAO_CONCILIADA",
              movimentoCaixaId,
              pagamentoId,
              pedidoId,
              pedidoNumero,
              ...(vendedorId
                ? { vendedorId, vendedorNome }
                : { vendedorId: seller.vendedorId, vendedorNome: seller.vendedorNome }),
            },
          ],
        ),
      ),
    );
    const matched = new Set(pairs.map(([, payment]) => payment));
    return { sales, payments, alone: free.filter((payment) => !matched.has(payment)) };
  });
}
