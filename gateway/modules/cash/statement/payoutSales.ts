/** What card companies, and others who pass money on, owe: which sales may come by one line of the bank's statement. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../../src/core/money/dueDates.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { passedOnTypes } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { titles } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { GROUP_DAYS } from "../shared/statementLines.ts";
import { openInvoices, owedIn, type Invoice } from "./invoices.ts";
import { CARDS, fullyNamedIn, isNamedIn, namesOperator, SENT, VOUCHERS } from "./names.ts";
import { usuallyFor } from "./people.ts";
import { dayNumber, NEAR, WIDE } from "./reach.ts";

export const wordsOf = ({ descricao = "" }: ExtratoLancamentoJson): string => fold(descricao);

export const namesIn = (open: readonly Invoice[]): string[] => open.flatMap(({ name = [] }) => name);

/** Whether lines with these words have paid sales by card before: not all card companies have a name that is known here. */
function hasPaidCards(context: Context, line: ExtratoLancamentoJson): boolean {
  const [{ source, sourceId = "" } = {}] = usuallyFor(context, line);
  const title = source === "TITULO" ? titles(context).find(sourceId) : undefined;
  return Boolean(title && isOperators(title));
}

/** Whether the line is of somebody who passes money on. */
export const isFromOperator = (context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): boolean =>
  namesOperator(line.descricao ?? "", namesIn(open)) || (!SENT.test(wordsOf(line)) && hasPaidCards(context, line));

/** Which sales the bank's words name: "VISA CREDITO" and "VENDAS CREDITO" have those by credit card, and "CREDITO VISA" is any money that came. */
export function kindIn(line: ExtratoLancamentoJson): string | undefined {
  const [, ...after] = wordsOf(line).split(CARDS);
  const has = (word: RegExp) => after.some((text) => word.test(text));
  if (has(/\bpix\b/)) return "PIX";
  if (/\bdeb(ito)?\b/.test(wordsOf(line))) return "CARTAO DEBITO";
  return has(/\bcred(ito)?\b/) || /\bvendas cred(ito)?\b/.test(wordsOf(line)) ? "CARTAO CREDITO" : undefined;
}

export const isVoucher = ({ title }: Invoice): boolean => Boolean(title?.tipoPagamento?.startsWith("VALE"));

/** Whether the text names the marketplace or delivery app that owes it: these pay when the goods have arrived, whatever day was expected. */
export const isOfMarket = ({ title, name }: Pick<Invoice, "title" | "name">, text?: string): boolean =>
  title?.tipoPagamento === "CARTEIRA DIGITAL" && isNamedIn(text, name);
/** So many days before it was expected, or after. */
export const MARKET_DAYS = 15;

/** When sales are due that card companies pay now, in days before and after the line. */
export const ABOUT_NOW = [NEAR.title, GROUP_DAYS] as const;
export const AT_ANY_TIME = [WIDE.title, WIDE.title] as const;

/** What all card companies owe, the earliest due first. */
export const openByCards = (
  context: Context,
  line: ExtratoLancamentoJson,
  [before, after]: readonly [before: number, after: number],
  conditions: readonly FilterConditionJson[] = [],
): Invoice[] => {
  const due = [before, Math.max(after, MARKET_DAYS)] as const;
  return openInvoices(context, line, { tipo: "rec", tipoPagamento: passedOnTypes }, due, conditions).filter(
    (one) =>
      isOperators(one.title!) &&
      (isOfMarket(one, line.descricao) || dayNumber(one.due) - dayNumber(line.data) <= after),
  );
};

/** Only that of whom the line names, if it does. */
function owedByNamed(...asked: Parameters<typeof openByCards>): Invoice[] {
  const [, line] = asked;
  const text = wordsOf(line);
  const owed = openByCards(...asked);
  const [told] = fullyNamedIn([line.descricao ?? ""], namesIn(owed));
  const named = owed.filter(({ name = "" }) => isNamedIn(line.descricao, name) || told!.includes(name));
  // Vouchers have companies of their own, and debit cards days of their own.
  if (!named.length && VOUCHERS.test(text)) return owed.filter(isVoucher);
  const others = CARDS.test(text) ? owed.filter((one) => !isVoucher(one)) : owed;
  return named.length ? named : others;
}

/** Only that of whom or what the line names, if it does. */
export function owedByCards(...asked: Parameters<typeof openByCards>): Invoice[] {
  const cards = owedByNamed(...asked);
  const ofKind = cards.filter(({ title }) => title!.tipoPagamento === kindIn(asked[1]));
  return ofKind.length ? ofKind : cards;
}

/** Sales that may come in one line. */
export interface Sales {
  sales: readonly Invoice[];
  /** How many days the line is away from those on which they were expected. */
  apart: number;
  /** What else speaks against them, as the `doubt` of a payout. */
  strange: number;
  /** They were sold just before, and are due much later: nobody pays more than these. */
  isEarly?: boolean;
}

/** These sales, on just the day on which they were expected. */
export const asExpected = (sales: readonly Invoice[]): Sales => ({ sales, apart: 0, strange: 0 });

/** A part of what a company owes on these days, such as its debit cards, while the rest stays open. */
const IN_PART = 3;
/** Nobody pays what was not sold yet, unless it was entered late. */
const NOT_YET = 12;
/** What the register doesn't know of: another day, or another kind of card. */
const UNPLANNED = 6;

/** Vouchers are paid out once a week. */
export const MOST_DAYS = 7;

/** Days that follow each other, as many as come in one line. */
export const inRows = <Day>(days: readonly Day[]): Day[][] =>
  days.flatMap((_, first) =>
    days.slice(first, first + MOST_DAYS).map((_, more) => days.slice(first, first + more + 1)),
  );

/** Debit and credit of one company come in lines of their own, or together, and some lines name no company. */
export const together = (open: readonly Invoice[]): Invoice[][] => {
  const keys: ((one: Invoice) => string)[] = [
    ({ name = "", title }) => `${name} ${title!.tipoPagamento}`,
    ({ name = "" }) => name,
    () => "",
  ];
  return keys.flatMap((key) => [...Map.groupBy(open, key).values()]);
};

/** What may come together of these sales, by the days on which they are expected: the bank credits those of a weekend on Monday. */
export function byDays(
  { data }: ExtratoLancamentoJson,
  open: readonly Invoice[],
  expected: (one: Invoice) => Day,
): Sales[] {
  const apart = (day: Day) =>
    Math.min(...[day, toBusinessDay(day, isBusinessDay)].map((one) => Math.abs(dayNumber(one) - dayNumber(data))));
  const today = dayOf(data!);
  // By now those of a weekend come together.
  const dueNow = open.filter((one) => expected(one) <= today);
  const placeOf = new Map(dueNow.map((one) => [one, `${toBusinessDay(expected(one), isBusinessDay)} ${one.name}`]));
  const byNow = (some: readonly Invoice[]) => Map.groupBy(some, (one) => placeOf.get(one));
  const all = byNow(dueNow);
  const isPart = (sales: readonly Invoice[]) =>
    [...byNow(sales)].some(([place, some]) => place && some.length < all.get(place)!.length);
  const notYet = new Set(open.filter(({ title }) => dayOf(title!.createdAt!) > today));
  return together(open).flatMap((own) => {
    const days = [...Map.groupBy(own, expected)].toSorted(([one], [other]) => one.localeCompare(other));
    return inRows(days).map((row) => {
      const sales = row.flatMap(([, some]) => some);
      return {
        sales,
        apart: Math.max(apart(row[0]![0]), apart(row.at(-1)![0])),
        strange: (isPart(sales) ? IN_PART : 0) + (sales.some((one) => notYet.has(one)) ? NOT_YET : 0),
      };
    });
  });
}

/** What is due by the line's day, by days, and all that a marketplace owes. */
const dueDays = ({ data, descricao }: ExtratoLancamentoJson, all: readonly Invoice[]): Invoice[][] => [
  ...Map.groupBy(
    all.filter((one) => dayOf(one.due!) <= dayOf(data!) || isOfMarket(one, descricao)),
    (one) => dayOf(one.due!),
  ).values(),
];

/** What is due by the line's day: as many of the last days as come nearest to its amount. `all`: what is owed at any time. */
export function owedByNow(context: Context, line: ExtratoLancamentoJson, all: readonly Invoice[]): readonly Invoice[] {
  const days = dueDays(line, all);
  const distance = (own: readonly Invoice[]) => Math.abs(owedIn(own) - toCents(line.valor));
  const [nearest] = days
    .map((_, place) => days.slice(place).flat())
    .toSorted((one, other) => distance(one) - distance(other));
  const soon = nearest ?? owedByCards(context, line, ABOUT_NOW);
  return soon.length ? soon : all;
}

/** All sales that may come by the line of somebody who passes money on: of those that are due about now, or at any time. */
export function salesBehind(
  context: Context,
  line: ExtratoLancamentoJson,
  open: readonly Invoice[],
  all: readonly Invoice[],
): Sales[] {
  const due = ({ due }: Invoice) => dayOf(due!);
  const unplanned = (some: readonly Sales[]) => some.map((own) => ({ ...own, strange: own.strange + UNPLANNED }));
  // Some pay on the next day, whatever the register says.
  const lately = owedByCards(context, line, AT_ANY_TIME, around([line.data!], MOST_DAYS, 0));
  const nextDay = ({ title }: Invoice) => addDays(dayOf(title!.createdAt!), 1);
  // "CREDITO" may be any money that comes, also for debit cards.
  const ofAnyKind = owedByNamed(context, line, ABOUT_NOW);
  return [
    ...byDays(line, open, due),
    ...unplanned(byDays(line, lately, nextDay)).map((own) => ({ ...own, isEarly: true })),
    ...(ofAnyKind.length > open.length ? unplanned(byDays(line, ofAnyKind, due)) : []),
    // Whatever is late may come at last.
    ...dueDays(line, all).map((sales) => ({ sales, apart: 3, strange: UNPLANNED })),
    { sales: owedByNow(context, line, all), apart: 1, strange: UNPLANNED },
  ];
}
