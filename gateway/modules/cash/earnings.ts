/**
 * Income and expenses of a company. On an accrual basis a sale counts on its day, and a title on its own, or when due if it
 * recurs; payments count only for fines, interest and discounts. On a cash basis only payments count, so a sale on credit
 * counts with its titles.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import type { DreEntryJson } from "#schema/financial/financial_pb.js";
import { LmcSchema } from "#schema/lmc/lmc_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { storedAs } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText, startOf } from "../../../src/core/money/days.ts";
import { fromCents, percentOf, toCents, type Cents } from "../../../src/core/money/money.ts";
import { neutralSources } from "../../../src/modules/cash/shared/movementSources.ts";
import type { Posting } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { isCard } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { gatheringSources, titleSourceFacts, titleSources } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import type { Records } from "../../core/records.ts";
import type { Group } from "../../core/store.ts";
import { isBooked, principalLeft } from "../titles/shared/debt.ts";
import { replacedBy, withSiblings } from "../titles/shared/successors.ts";
import { during } from "./shared/balances.ts";
import { purchasePlaces, usualPlaces } from "./shared/usualPlaces.ts";

export interface Wanted {
  start: Date;
  end: Date;
  isCash: boolean;
  currency: string;
  centroCustoId?: string;
}

type Row = MovimentoCaixaJson & ContasJson;

/** A kind of records that may count, with the rules for it. */
interface Part {
  records: Records<DescMessage, Row>;
  match: Record<string, string | string[]>;
  conditions: FilterConditionJson[];
  /** The member with the day on which the records count. */
  date: "createdAt" | "competence" | "vencimento";
  /** Members by which the records are grouped; their values are normalised. */
  by: ("source" | "tipoPagamento" | "operacao" | "tipo" | "origem")[];
  /** Whether a group counts; for `doubtful` values, the key of each record decides. */
  counts: (values: readonly string[]) => boolean | ((key: string) => boolean);
  doubtful: Part["match"];
  key: "sourceKey" | "origemChave";
  sign: (values: readonly string[]) => 1 | -1;
}

const SALE = fold("PEDIDO");
const PAID_TITLE = fold("TITULO");
const neutral = new Set(neutralSources.map(fold));
const noEarnings = new Set(titleSources.filter((source) => !titleSourceFacts(source).countsItself).map(fold));

/** Older titles in reais name no currency. */
const titlesIn = (currency: string, centroCustoId?: string) => ({
  tipoMoeda: storedAs(currency),
  ...(centroCustoId && { centroCustoId }),
});

/**
 * The id of the payment that was moved, from keys such as "PEDIDO:payment", "TITULO:payment" or
 * "PEDIDO:PEDIDO:payment:estorno". The id itself may end in "-123".
 */
const movedBy = (key: string) =>
  fold(key)
    .split(":")
    .find((part) => part !== SALE && part !== PAID_TITLE) ?? "";
/** The id of the payment for which a title is owed, without the number of the instalment ("PEDIDO:payment-2:payment-2"). */
const owedFor = (key: string) => movedBy(key).replace(/-\d+$/, "");

/** Sources whose sale is counted by a movement, not by a title. */
const soldSources = titleSources.filter((source) => titleSourceFacts(source).heldBy === "movement");

function partsOf(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Part[] {
  const movements = context.records(MovimentoCaixaSchema);
  const titles = context.records(ContasSchema);
  const within = (fieldName: string) =>
    during(["GTE", start], ["LTE", end]).map((condition) => ({ ...condition, fieldName }));
  const centre: Part["match"] = centroCustoId ? { centroCustoId } : {};

  // Matches all titles of sales, naming the values with which the index of sums begins.
  const owedSales: Part["match"] = { situacao: ["PENDENTE", "QUITADO", "CANCELADO"], origem: soldSources };
  // Payment types that make titles, by the payment methods: a title with a boleto no longer has the type of its sale.
  const owing = context
    .records(PaymentMethodSchema)
    .list({ match: { lancarContasReceber: true } })
    .map(({ tipoPagamento = "" }) => fold(tipoPagamento));
  const creditTypes = [
    ...new Set([
      ...owing,
      ...titles.groupBy("valor", ["tipoPagamento"], { match: owedSales }).map(({ values: [type = ""] }) => type),
    ]),
  ];
  const creditSales: Part["match"] = { tipoMoeda: currency, source: soldSources, tipoPagamento: creditTypes };
  let owed: Set<string> | undefined;
  const findOwed = () => {
    const known = titles
      .groupBy("valor", ["origemChave"], { match: owedSales })
      .map(({ values: [own = ""] }) => owedFor(own));
    // A cancelled title has no key any more. On a cash basis neither the sale nor its cancellation moved anything.
    const gone = isCash
      ? titles.groupBy("valor", ["origemId"], { match: { ...owedSales, situacao: "CANCELADO" } })
      : [];
    return new Set([...known, ...gone.map(({ values: [id = ""] }) => owedFor(id))]);
  };
  const isOwed = (key: string) => (owed ??= findOwed()).has(movedBy(key));
  let sold: Set<string> | undefined;
  const isSold = (key: string) =>
    (sold ??= new Set(
      movements.groupBy("valor", ["sourceKey"], { match: creditSales }).map(({ values: [own = ""] }) => movedBy(own)),
    )).has(owedFor(key));

  const date = isCash ? "createdAt" : "competence";
  const moved: Part = {
    records: movements as unknown as Part["records"],
    match: { tipoMoeda: currency, ...centre },
    conditions: within(date),
    date,
    by: ["source", "tipoPagamento", "operacao"],
    doubtful: creditSales,
    key: "sourceKey",
    counts([source = "", type = ""]) {
      // Count corrections of sales that were paid by card after all: on a cash basis their cash, otherwise the missing fee.
      if (neutral.has(source))
        return isCash ? source === fold("CARTAO") && type === fold("DINHEIRO") : source === fold("TAXA");
      if (!isCash && source === fold("TITULO")) return false;
      // Count card sales by their movements, since their titles lack the fee; other sales on credit count by their titles.
      const isCounted =
        (source !== SALE && source !== PAID_TITLE) ||
        !creditTypes.includes(type) ||
        (!isCash && isCard(type.toUpperCase()));
      return isCounted || ((key) => !isOwed(key));
    },
    sign: () => 1,
  };
  if (isCash) return [moved];
  const due = [false, true].map((isRecurring): Part => {
    const day = isRecurring ? "vencimento" : "createdAt";
    return {
      records: titles as unknown as Part["records"],
      date: day,
      match: { situacao: ["PENDENTE", "QUITADO"], tipoMoeda: storedAs(currency), ...centre },
      conditions: [
        ...within(day),
        { fieldName: "periodicidade", value: "PERIODICIDADE_UNSPECIFIED", not: isRecurring },
      ],
      by: ["tipo", "origem", "tipoPagamento"],
      doubtful: { origem: "PEDIDO" },
      key: "origemChave",
      counts: ([, origin = "", type = ""]) =>
        origin === SALE && isCard(type.toUpperCase()) ? (key) => !isSold(key) : !noEarnings.has(origin),
      sign: ([kind]) => (kind === "pag" ? -1 : 1),
    };
  });
  return [moved, ...due];
}

interface Extra {
  title: ContasJson;
  what: string;
  date?: string;
  amount: Cents;
}

const beyond = ["valorMulta", "valorJuros", "valorDesconto"] as const;

/** Fines, interest and discounts in payments of titles. Credit letters and cashback bring no money. */
function* extrasOf(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Generator<Extra> {
  if (isCash) return;
  const wallets = context
    .records(PaymentMethodSchema)
    .list({ match: { usarCarteiraCashback: true } })
    .map(({ id }) => id!);
  const found = context.records(ContasSchema).iterate({
    match: titlesIn(currency, centroCustoId),
    conditions: [
      { fieldName: "ultimoPagamentoEm", fieldType: "DATE_TIME", operator: "GTE", value: start.toISOString() },
    ],
    orConditions: [
      ...beyond.map((name) => ({ fieldName: `pagamentos[*].${name}`, operator: "GT", value: "0" }) as const),
      { fieldName: "pagamentos[*].cartaCreditoId", operator: "NOT_NULL" },
      ...wallets.map((value) => ({ fieldName: "pagamentos[*].formaPagamentoId", value })),
    ],
  });
  for (const title of found) {
    for (const payment of title.pagamentos ?? []) {
      const paidAt = new Date(payment.dataHora ?? "");
      if (!isBooked(payment) || paidAt < start || paidAt > end) continue;
      const extra = toCents(payment.valorMulta) + toCents(payment.valorJuros) - toCents(payment.valorDesconto);
      if (extra)
        yield {
          title,
          what: "Multa, juros e descontos",
          date: payment.dataHora,
          amount: title.tipo === "pag" ? -extra : extra,
        };
      const credit = payment.cartaCreditoId
        ? "carta de crédito"
        : wallets.includes(payment.formaPagamentoId ?? "") && "cashback";
      if (credit) yield { title, what: `Pago com ${credit}`, date: payment.dataHora, amount: -toCents(payment.valor) };
    }
  }
}

/** Late charges and discounts of titles that gathered several others: the rest was earned with those. */
function* gatheredExtras(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Generator<Extra> {
  if (isCash) return;
  const titles = context.records(ContasSchema);
  const found = titles.iterate({
    match: { situacao: ["PENDENTE", "QUITADO"], origem: gatheringSources, ...titlesIn(currency, centroCustoId) },
    conditions: during(["GTE", start], ["LTE", end]),
  });
  for (const title of found) {
    const all = withSiblings(context, title);
    // Count the instalments of a title once, with the first.
    if (all[0] !== title) continue;
    const parts = replacedBy(context, title);
    const extra =
      all.reduce((sum, { valor }) => sum + toCents(valor), 0) -
      parts.reduce((sum, part) => sum + principalLeft(part), 0);
    if (extra && parts.length)
      yield {
        title,
        what: "Multa, juros e descontos",
        date: title.createdAt,
        amount: title.tipo === "pag" ? -extra : extra,
      };
  }
}

/** Amounts of a title that belong to another account of the chart, moved there with the title or its payments. */
function* dividedAmounts(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Generator<Extra> {
  const movements = context.records(MovimentoCaixaSchema);
  const moments = isCash
    ? [{ fieldName: "ultimoPagamentoEm", fieldType: "DATE_TIME", operator: "GTE", value: start.toISOString() } as const]
    : during(["GTE", start], ["LTE", end]);
  const found = context.records(ContasSchema).iterate({
    match: { situacao: ["PENDENTE", "QUITADO"], ...titlesIn(currency, centroCustoId) },
    conditions: [...moments, { fieldName: "rateioContaId", operator: "NOT_NULL" }],
  });
  for (const title of found) {
    if (!isCash && noEarnings.has(fold(title.origem ?? ""))) continue;
    // Leave out payments that were moved to another account since, which count there as a whole.
    const isOnItsAccount = ({ movimentoCaixaId = "" }: PagamentoJson) =>
      movements.find(movimentoCaixaId)?.planoContaId === title.planoContaId;
    const within = ({ dataHora = "" }: PagamentoJson) => new Date(dataHora) >= start && new Date(dataHora) <= end;
    const counted = isCash
      ? (title.pagamentos ?? []).filter((payment) => isBooked(payment) && within(payment) && isOnItsAccount(payment))
      : [{ valor: title.valor, dataHora: title.createdAt }];
    for (const { valor, dataHora: date } of counted) {
      const amount = percentOf(toCents(valor), title.rateioPercentual) * (title.tipo === "pag" ? -1 : 1);
      yield { title, what: "Parte de outra conta", date, amount: -amount };
      yield { title: { ...title, planoContaId: title.rateioContaId }, what: "Parte desta conta", date, amount };
    }
  }
}

/** Fuel that evaporated or leaked: its cost moves to the account for such losses. */
function* fuelLosses(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Generator<Extra> {
  const { planoContaPerdaCombustivelId: losses } = context.records(ConfigSchema).find(context.orgId)?.vendas ?? {};
  if (!losses || isCash || currency !== "BRL" || centroCustoId) return;
  const goods = purchasePlaces(context, false).planoContaId ?? usualPlaces(context, false).planoContaId;
  const sheets = context.records(LmcSchema).iterate({
    conditions: [
      { fieldName: "data", operator: "GTE", value: dayOf(start) },
      { fieldName: "data", operator: "LTE", value: dayOf(end) },
    ],
  });
  for (const { data = "", produtoNome, perdaSobra, valorPerdaSobra } of sheets) {
    const amount = toCents(valorPerdaSobra);
    if (!amount) continue;
    const what = Number(perdaSobra) < 0 ? "Perda de combustível" : "Sobra de combustível";
    const title = { descricao: `${produtoNome}, ${dayText(data)}` };
    yield { title: { ...title, planoContaId: losses }, what, date: startOf(data), amount };
    yield { title: { ...title, planoContaId: goods }, what, date: startOf(data), amount: -amount };
  }
}

const allExtras = (context: Context, wanted: Wanted): Extra[] => [
  ...extrasOf(context, wanted),
  ...gatheredExtras(context, wanted),
  ...dividedAmounts(context, wanted),
  ...fuelLosses(context, wanted),
];

/** Sums by account, with entries and exits apart, computed by the database. */
export function* earnings(context: Context, wanted: Wanted): Generator<Posting> {
  const ids = new Map(
    context
      .records(PlanoContaSchema)
      .list()
      .map(({ id = "" }) => [fold(id), id]),
  );
  for (const { records, match, conditions, by, counts, doubtful, key, sign } of partsOf(context, wanted)) {
    const posting = ({ values, sum, count }: Group): Posting => ({
      accountId: ids.get(values[by.length]!) ?? "",
      amount: sign(values) * toCents(sum),
      count,
    });
    const groups = records.groupBy("valor", [...by, "planoContaId"], { match, conditions });
    yield* groups.filter(({ values }) => counts(values) === true).map(posting);
    if (!groups.some(({ values }) => typeof counts(values) === "function")) continue;
    for (const group of records.groupBy("valor", [...by, "planoContaId", key], {
      match: { ...match, ...doubtful },
      conditions,
    })) {
      const isCounted = counts(group.values);
      if (typeof isCounted === "function" && isCounted(group.values.at(-1)!)) yield posting(group);
    }
  }
  for (const { title, amount } of allExtras(context, wanted)) yield { accountId: title.planoContaId ?? "", amount };
}

const MOST = 1000;

/** The newest postings of some accounts, or of all others, sorted by day. */
export function entriesOf(
  context: Context,
  wanted: Wanted,
  accounts: { within: string[] } | { outside: string[] },
): DreEntryJson[] {
  const place = "within" in accounts ? accounts.within : accounts.outside;
  const entries: DreEntryJson[] = [];
  for (const { records, match, conditions, date, by, key, counts, sign } of partsOf(context, wanted)) {
    const ofAccounts: FilterConditionJson = {
      fieldName: "planoContaId",
      operator: "IN",
      value: place.join(","),
      not: "outside" in accounts,
    };
    let count = 0;
    for (const row of records.iterate({
      match,
      conditions: [...conditions, ofAccounts],
      orderBy: [{ fieldName: date, direction: "DESC" }],
    })) {
      const values = by.map((name) => fold(row[name] ?? ""));
      const isCounted = counts(values);
      if (typeof isCounted === "function" ? !isCounted(row[key] ?? "") : !isCounted) continue;
      entries.push({
        date: row[date],
        description: row.descricao,
        person: row.pessoaNome,
        value: fromCents(sign(values) * toCents(row.valor)),
      });
      if (++count === MOST) break;
    }
  }
  for (const {
    title: { descricao, pessoaNome, planoContaId = "" },
    what,
    date,
    amount,
  } of allExtras(context, wanted)) {
    if (place.includes(planoContaId) !== "within" in accounts) continue;
    entries.push({ date, description: `${what}: ${descricao}`, person: pessoaNome, value: fromCents(amount) });
  }
  return entries.toSorted((a, b) => (a.date! < b.date! ? -1 : 1)).slice(-MOST);
}
