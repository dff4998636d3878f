/**
 * Income and expenses of a company. Every amount has two days: the one on which it was earned or owed, and the one on which
 * money moved. Movements and titles are summed by the database; `entries` has what is read one by one.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { DreEntryJson } from "#schema/financial/financial_pb.js";
import { LmcSchema } from "#schema/lmc/lmc_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { storedAs } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText, startOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { drawerSources, neutralSources } from "../../../src/modules/cash/shared/movementSources.ts";
import type { Posting } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { passedOnTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { titleSourceFacts, titleSources } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import type { Records } from "../../core/records.ts";
import { staysOutside } from "./shared/movements.ts";
import { bounded } from "./shared/balances.ts";
import { CARD_FEES, INTEREST_RECEIVED } from "./shared/standardChart.ts";
import { accountCalled, placesOf, purchasePlaces, usualPlaces } from "./shared/usualPlaces.ts";
import { letterEntries } from "./letterEntries.ts";
import { noteEntries } from "./noteEntries.ts";
import { titleEntries } from "./titleEntries.ts";

export interface Wanted {
  start: Date;
  end: Date;
  isCash: boolean;
  currency: string;
  centroCustoId?: string;
}

/** An amount of the statement. A view takes the entries whose day lies in the period. */
export interface Entry {
  /** When it was earned or owed; missing: it does not count by accrual. */
  accrual?: string;
  /** When money moved; missing: none did. */
  cash?: string;
  planoContaId: string;
  centroCustoId: string;
  cents: Cents;
  what: string;
  person?: string;
}

type Row = MovimentoCaixaJson & ContasJson;
type Amount = "valor" | "valorVendido";

/** Records that the database sums. */
interface Sum {
  records: Records<DescMessage, Row>;
  match: Record<string, string | string[] | boolean>;
  conditions: FilterConditionJson[];
  /** The member with the day on which the records count. */
  date: "createdAt" | "competence" | "vencimento";
  /** Members by which the records are grouped; their values are normalised. */
  by: ("source" | "tipoPagamento" | "operacao" | "tipo" | "origem")[];
  amounts: readonly Amount[];
  /** Which of these amounts count, and how often. */
  terms: (values: readonly string[]) => Partial<Record<Amount, 1 | -1>>;
  /** The account of the chart, if it is not that of the records. */
  planoContaId?: string;
  what?: string;
}

const neutral = new Set(neutralSources.map(fold));
/** Titles of these sources stand for something that counts already. */
const noEarnings = new Set(titleSources.filter((source) => !titleSourceFacts(source).countsItself).map(fold));
/** Sources whose amount is held elsewhere until the title is paid: of cards, the acquirer owes them. */
const held = titleSources.filter((source) => titleSourceFacts(source).heldBy);
const passedOn = new Set(passedOnTypes.map(fold));

function sumsOf(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Sum[] {
  const within = (fieldName: string) => bounded(fieldName, ["GTE", start], ["LTE", end]);
  const centre: Sum["match"] = centroCustoId ? { centroCustoId } : {};
  const date = isCash ? "createdAt" : "competence";
  const moved: Sum = {
    records: context.records(MovimentoCaixaSchema) as unknown as Sum["records"],
    match: { tipoMoeda: currency, aReceber: false, ...centre },
    conditions: within(date),
    date,
    by: ["source", "tipoPagamento", "operacao"],
    amounts: ["valor"],
    terms([source = "", type = ""]) {
      // A sale that was paid by card after all brought no cash on its day.
      const isCounted = neutral.has(source)
        ? isCash && source === fold("CARTAO") && type === fold("DINHEIRO")
        : isCash || source !== fold("TITULO");
      return isCounted ? { valor: 1 } : {};
    },
  };
  if (isCash) return [moved];
  const fees = placesOf(accountCalled(context, CARD_FEES), usualPlaces(context, false));
  const titles = [false, true].flatMap((isRecurring): Sum[] => {
    const day = isRecurring ? "vencimento" : "createdAt";
    const own = {
      records: context.records(ContasSchema) as unknown as Sum["records"],
      date: day,
      match: { situacao: ["PENDENTE", "QUITADO"], tipoMoeda: storedAs(currency), ...centre },
      conditions: [
        ...within(day),
        { fieldName: "periodicidade", value: "PERIODICIDADE_UNSPECIFIED", not: isRecurring },
      ],
      by: ["tipo", "origem", "tipoPagamento"],
      amounts: ["valor", "valorVendido"],
    } satisfies Partial<Sum>;
    return [
      {
        ...own,
        terms([kind, origin = "", type = ""]) {
          if (noEarnings.has(origin)) return {};
          return origin === fold("PEDIDO") && passedOn.has(type)
            ? { valorVendido: 1 }
            : { valor: kind === "pag" ? -1 : 1 };
        },
      },
      {
        ...own,
        match: { ...own.match, origem: held, tipoPagamento: passedOnTypes },
        terms: () => ({ valor: 1, valorVendido: -1 }),
        planoContaId: fees.planoContaId ?? "",
        what: "Taxa da adquirente",
      },
    ];
  });
  return [moved, ...titles];
}

/** Fine and interest in payments of sales have an account of their own, if the company has it. */
function* lateCharges(context: Context, { start, end, isCash, currency }: Wanted): Generator<Entry> {
  const { planoContaId } = accountCalled(context, INTEREST_RECEIVED);
  if (!planoContaId) return;
  const fieldName = isCash ? "createdAt" : "competence";
  for (const operator of ["GT", "LT"] as const) {
    const found = context.records(MovimentoCaixaSchema).iterate({
      // What is owed for a late month that was closed on credit has them in its price.
      match: { tipoMoeda: currency, ...(isCash && { aReceber: false }) },
      conditions: [
        { fieldName: "encargos", operator, value: "0" },
        ...bounded(fieldName, ["GTE", start], ["LTE", end]),
      ],
    });
    for (const { encargos, competence, createdAt, descricao, pessoaNome, centroCustoId = "", ...own } of found) {
      const entry = { accrual: competence, cash: createdAt, centroCustoId, person: pessoaNome };
      const what = `Multa e juros: ${descricao}`;
      yield { ...entry, what, planoContaId, cents: toCents(encargos) };
      yield { ...entry, what, planoContaId: own.planoContaId ?? "", cents: -toCents(encargos) };
    }
  }
}

/** Cash that left the company from a drawer, such as for ice, or came into it from outside; the till doesn't say what it was. */
export function* drawerCash(context: Context, { start, end, isCash, currency }: Wanted): Generator<Entry> {
  const movements = context.records(MovimentoCaixaSchema);
  const date = isCash ? "createdAt" : "competence";
  const monthOf = (movement?: MovimentoCaixaJson) => dayOf(movement![date]!).slice(0, 7);
  /** An advance of February that comes off March's wage stays in February's result: what takes it back counts in March. */
  const isOfTwoMonths = (movement: MovimentoCaixaJson): boolean => {
    const other = movement.reversedById || movement.reversesId;
    return Boolean(movement.planoContaId && other) && monthOf(movements.find(other!)) !== monthOf(movement);
  };
  const found = movements.iterate({
    match: { tipoMoeda: currency, source: [...drawerSources] },
    conditions: bounded(date, ["GTE", start], ["LTE", end]),
  });
  for (const movement of found) {
    const { competence, createdAt, descricao = "", pessoaNome, planoContaId = "", centroCustoId = "" } = movement;
    if (!staysOutside(context, movement) && !isOfTwoMonths(movement)) continue;
    const places = { planoContaId, centroCustoId, person: pessoaNome };
    yield { accrual: competence, cash: createdAt, ...places, cents: toCents(movement.valor), what: descricao };
  }
}

/** Fuel that evaporated or leaked: its cost moves to the account for such losses. */
function* fuelLosses(context: Context, { start, end, currency }: Wanted): Generator<Entry> {
  const { planoContaPerdaCombustivelId: losses } = context.records(ConfigSchema).find(context.orgId)?.vendas ?? {};
  if (!losses || currency !== "BRL") return;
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
    const entry = { accrual: startOf(data), centroCustoId: "", what: `${what}: ${produtoNome}, ${dayText(data)}` };
    yield { ...entry, planoContaId: losses, cents: amount };
    yield { ...entry, planoContaId: goods ?? "", cents: -amount };
  }
}

/** What is read one by one, for both views. */
export function* entries(context: Context, wanted: Wanted): Generator<Entry> {
  yield* titleEntries(context, wanted);
  if (!wanted.isCash) yield* letterEntries(context, wanted);
  if (!wanted.isCash) yield* noteEntries(context, wanted);
  yield* lateCharges(context, wanted);
  yield* fuelLosses(context, wanted);
  for (const entry of drawerCash(context, wanted)) if (entry.planoContaId) yield entry;
}

function* inView(context: Context, wanted: Wanted): Generator<Entry & { date: string }> {
  const [start, end] = [wanted.start, wanted.end].map((moment) => moment.toISOString());
  for (const entry of entries(context, wanted)) {
    const date = wanted.isCash ? entry.cash : entry.accrual;
    const isWanted = !wanted.centroCustoId || entry.centroCustoId === wanted.centroCustoId;
    if (entry.cents && isWanted && date && date >= start! && date <= end!) yield { ...entry, date };
  }
}

/** Sums by account. */
export function* earnings(context: Context, wanted: Wanted): Generator<Posting> {
  const ids = new Map(
    context
      .records(PlanoContaSchema)
      .list()
      .map(({ id = "" }) => [fold(id), id]),
  );
  for (const { records, match, conditions, by, amounts, terms, planoContaId } of sumsOf(context, wanted)) {
    const sums = new Map<string, Required<Posting>>();
    for (const amount of amounts) {
      for (const { values, sum, count } of records.groupBy(amount, [...by, "planoContaId"], { match, conditions })) {
        const times = terms(values)[amount];
        if (!times) continue;
        const key = values.join("\n");
        const accountId = planoContaId ?? ids.get(values[by.length]!) ?? "";
        const before = sums.get(key)?.amount ?? 0;
        sums.set(key, { accountId, amount: before + times * toCents(sum), count });
      }
    }
    yield* sums.values();
  }
  for (const { planoContaId, cents } of inView(context, wanted)) yield { accountId: planoContaId, amount: cents };
}

const MOST = 1000;

/** The newest postings of some accounts, or of all others, sorted by day. */
export function entriesOf(
  context: Context,
  wanted: Wanted,
  accounts: { within: string[] } | { outside: string[] },
): DreEntryJson[] {
  const place = "within" in accounts ? accounts.within : accounts.outside;
  const isAsked = (planoContaId: string) => place.includes(planoContaId) === "within" in accounts;
  const found: DreEntryJson[] = [];
  for (const { records, match, conditions, date, by, terms, planoContaId, what } of sumsOf(context, wanted)) {
    if (planoContaId !== undefined && !isAsked(planoContaId)) continue;
    const ofAccounts: FilterConditionJson = {
      fieldName: "planoContaId",
      operator: "IN",
      value: place.join(","),
      not: "outside" in accounts,
    };
    let count = 0;
    for (const row of records.iterate({
      match,
      conditions: [...conditions, ...(planoContaId === undefined ? [ofAccounts] : [])],
      orderBy: [{ fieldName: date, direction: "DESC" }],
    })) {
      const { valor = 0, valorVendido = 0 } = terms(by.map((name) => fold(row[name] ?? "")));
      const cents = valor * toCents(row.valor) + valorVendido * toCents(row.valorVendido);
      if (!cents) continue;
      found.push({
        date: row[date],
        description: what ? `${what}: ${row.descricao}` : row.descricao,
        person: row.pessoaNome,
        value: fromCents(cents),
      });
      if (++count === MOST) break;
    }
  }
  for (const { date, what, person, planoContaId, cents } of inView(context, wanted))
    if (isAsked(planoContaId)) found.push({ date, description: what, person, value: fromCents(cents) });
  return found.toSorted((a, b) => (a.date! < b.date! ? -1 : 1)).slice(-MOST);
}
