/**
 * What card companies, and others who pass money on, pay by a line of the bank's statement: the sales of some days, less their fee and what they
 * keep for themselves. To the cent it may be those of any days; if a fee has to explain the rest, it is what was expected about the line's day.
 */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../../src/core/money/dueDates.ts";
import { addCents, percentOf, share, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { passedOnTypes, paymentTypeText } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { newId } from "../../../core/records.ts";
import { lowerPayable, titles } from "../../titles/shared/titles.ts";
import { unexplained } from "../shared/counted.ts";
import { closings } from "../shared/drawer.ts";
import { CARD_FEES } from "../shared/standardChart.ts";
import { GROUP_DAYS, usuallyFor, withoutLines } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, listed, openIn, paysPart, type Recogniser, type SameMoney } from "./asked.ts";
import { standingAround } from "./counterparts.ts";
import { comingTo } from "./groups.ts";
import { openBeside } from "./groupsAround.ts";
import { idOf, invoiceOf, openInvoices, owedIn, owedOf, type Invoice } from "./invoices.ts";
import { CARDS, isNamedIn, isSent, namesOperator, SENT, SENT_BACK, VOUCHERS } from "./names.ts";
import { matchWithRest, payWhole } from "./paying.ts";
import { namesSomebody } from "./people.ts";
import { around, dayNumber, NEAR, WIDE } from "./reach.ts";

const wordsOf = ({ descricao = "" }: ExtratoLancamentoJson): string => fold(descricao);

const namesIn = (open: readonly Invoice[]): string[] => open.flatMap(({ name = [] }) => name);

/** Whether lines with these words have paid sales by card before: not all card companies have a name that is known here. */
function hasPaidCards(context: Context, line: ExtratoLancamentoJson): boolean {
  const { source, sourceId = "" } = usuallyFor(context, line) ?? {};
  const title = source === "TITULO" ? titles(context).find(sourceId) : undefined;
  return Boolean(title && isOperators(title));
}

/** Whether the line is of somebody who passes money on. */
const isFromOperator = (context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): boolean =>
  namesOperator(line.descricao ?? "", namesIn(open)) || (!SENT.test(wordsOf(line)) && hasPaidCards(context, line));

/** Which sales the bank's words name: "VISA CREDITO" and "VENDAS CREDITO" have those by credit card, and "CREDITO VISA" is any money that came. */
function kindIn(line: ExtratoLancamentoJson): string | undefined {
  const [, ...after] = wordsOf(line).split(CARDS);
  const has = (word: RegExp) => after.some((text) => word.test(text));
  if (has(/\bpix\b/)) return "PIX";
  if (/\bdeb(ito)?\b/.test(wordsOf(line))) return "CARTAO DEBITO";
  return has(/\bcred(ito)?\b/) || /\bvendas cred(ito)?\b/.test(wordsOf(line)) ? "CARTAO CREDITO" : undefined;
}

const isVoucher = ({ title }: Invoice): boolean => Boolean(title?.tipoPagamento?.startsWith("VALE"));

/** When sales are due that card companies pay now, in days before and after the line. */
const ABOUT_NOW = [NEAR.title, GROUP_DAYS] as const;
const AT_ANY_TIME = [WIDE.title, WIDE.title] as const;

/** What all card companies owe, the earliest due first. */
const openByCards = (
  context: Context,
  line: ExtratoLancamentoJson,
  due: readonly [before: number, after: number],
  conditions: readonly FilterConditionJson[] = [],
): Invoice[] =>
  openInvoices(context, line, { tipo: "rec", tipoPagamento: passedOnTypes }, due, conditions).filter(({ title }) =>
    isOperators(title!),
  );

/** Only that of whom the line names, if it does. */
function owedByNamed(...asked: Parameters<typeof openByCards>): Invoice[] {
  const [, line] = asked;
  const text = wordsOf(line);
  const owed = openByCards(...asked);
  const named = owed.filter(({ name }) => isNamedIn(line.descricao, name));
  // Vouchers have companies of their own, and debit cards days of their own.
  if (!named.length && VOUCHERS.test(text)) return owed.filter(isVoucher);
  const others = CARDS.test(text) ? owed.filter((one) => !isVoucher(one)) : owed;
  return named.length ? named : others;
}

/** Only that of whom or what the line names, if it does. */
function owedByCards(...asked: Parameters<typeof openByCards>): Invoice[] {
  const cards = owedByNamed(...asked);
  const ofKind = cards.filter(({ title }) => title!.tipoPagamento === kindIn(asked[1]));
  return ofKind.length ? ofKind : cards;
}

/** Sales that may come in one line. */
interface Sales {
  sales: readonly Invoice[];
  /** How many days the line is away from those on which they were expected. */
  apart: number;
  /** Whether the same company owes others on these days, such as those by debit card. */
  isPart?: boolean;
}

interface Payout extends Sales {
  /** What the card company has kept for itself, such as the rent of its machine. */
  bills: readonly Invoice[];
  /** What it has given back to customers. */
  refunds: readonly MovimentoCaixaJson[];
  /** What its fee has to explain: so much is missing, or came too much. */
  kept: Cents;
}

/** Vouchers are paid out once a week. */
const MOST_DAYS = 7;

/** Days that follow each other, as many as come in one line. */
export const inRows = <Day>(days: readonly Day[]): Day[][] =>
  days.flatMap((_, first) =>
    days.slice(first, first + MOST_DAYS).map((_, more) => days.slice(first, first + more + 1)),
  );

/** Debit and credit of one company come in lines of their own, or together, and some lines name no company. */
const together = (open: readonly Invoice[]): Invoice[][] => {
  const keys: ((one: Invoice) => string)[] = [
    ({ name = "", title }) => `${name} ${title!.tipoPagamento}`,
    ({ name = "" }) => name,
    () => "",
  ];
  return keys.flatMap((key) => [...Map.groupBy(open, key).values()]);
};

/** What may come together of these sales, by the days on which they are expected: the bank credits those of a weekend on Monday. */
function byDays({ data }: ExtratoLancamentoJson, open: readonly Invoice[], expected: (one: Invoice) => Day): Sales[] {
  const apart = (day: Day) =>
    Math.min(...[day, toBusinessDay(day, isBusinessDay)].map((one) => Math.abs(dayNumber(one) - dayNumber(data))));
  // By now those of a weekend come together.
  const byNow = (some: readonly Invoice[]) =>
    Map.groupBy(
      some.filter((one) => expected(one) <= dayOf(data!)),
      (one) => `${toBusinessDay(expected(one), isBusinessDay)} ${one.name}`,
    );
  const all = byNow(open);
  return together(open).flatMap((own) => {
    const days = [...Map.groupBy(own, expected)].toSorted(([one], [other]) => one.localeCompare(other));
    return inRows(days).map((row) => {
      const sales = row.flatMap(([, some]) => some);
      return {
        sales,
        apart: Math.max(apart(row[0]![0]), apart(row.at(-1)![0])),
        isPart: [...byNow(sales)].some(([key, some]) => some.length < all.get(key)!.length),
      };
    });
  });
}

/** Card companies take what went back from their next payout, which may come a month later, and after a weekend. */
const REFUND_DAYS = 40;

/** Money that customers got back on their cards, and that no line stands for yet. */
const refundsByCard = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  withoutLines(
    context,
    standingAround(context, line, { tipoPagamento: passedOnTypes }, REFUND_DAYS, 1).filter(({ valor }) => valor! < 0),
  );

const givenBack = ({ valor }: MovimentoCaixaJson): Cents => -toCents(valor);
const backIn = (refunds: readonly MovimentoCaixaJson[]): Cents => addCents(refunds.map(givenBack));

/** Card companies keep so much more than is known here, in percent: fees differ by card and contract, and few shops enter them all. */
const MOST_KEPT = 8;
/** Of what they pay months ahead, they keep more. */
const MOST_KEPT_AHEAD = 20;
/** A fee explains only what was expected so many days around the line: among more, some come near to any amount. */
const NEAR_DAYS = 3;

/** Whether so much has come of an amount that a fee explains the rest. */
export const isLessFee = (whole: Cents, come: Cents, most = MOST_KEPT): boolean =>
  come <= whole && whole - come <= percentOf(Math.abs(whole), most);

/** The fee that the register expects: where theirs is lower, they pay so much more at most. */
const feeIn = (sales: readonly Invoice[]): Cents =>
  addCents(sales.map(({ title }) => Math.max(0, toCents(title?.valorVendido) - toCents(title?.valor))));

/** Whether nothing is missing or too much, but for the cent by which they round each fee otherwise. */
const isExact = ({ sales, kept }: Payout): boolean => Math.abs(kept) <= sales.length;

const isExplained = (one: Payout, most: number): boolean => {
  const { sales, refunds, kept, apart } = one;
  if (isExact(one)) return true;
  if (apart > (sales.every(isVoucher) ? MOST_DAYS : NEAR_DAYS)) return false;
  if (kept > 0) return kept <= percentOf(owedIn(sales), most);
  // What goes back may go without its fee.
  return -kept <= feeIn(sales) + percentOf(backIn(refunds), MOST_KEPT);
};

/** None of them, one, or all. */
export const someOf = <One>(all: readonly One[]): (readonly One[])[] => [[], ...all.map((one) => [one]), all];

/** Whether card companies would have kept next to nothing: they have rather paid a sale more, such as one whose card was entered days later. */
const isAlmostFree = ({ sales, refunds, kept }: Payout): boolean => !refunds.length && -2 * kept > feeIn(sales);

/** The likeliest payout that brings so much: to the cent, then for a fee, then on its day, then with the least that nobody knows of. */
function likeliest(
  come: Cents,
  possible: readonly Sales[],
  due: readonly Invoice[],
  refunds: readonly MovimentoCaixaJson[],
  most = MOST_KEPT,
): Payout | undefined {
  // Few of these come near, and only they are looked at sale by sale.
  const taken = someOf(due).flatMap((bills) =>
    someOf(refunds).map((some) => ({ bills, refunds: some, off: owedIn(bills) + backIn(some) })),
  );
  const all = possible.flatMap((own) => {
    const owed = owedIn(own.sales);
    const missing = owed - come;
    const some = missing > 0 && own.apart <= NEAR_DAYS ? comingTo(missing, refunds, givenBack) : undefined;
    return [...taken, ...(some ? [{ bills: [], refunds: some, off: missing }] : [])]
      .filter(({ off }) => Math.abs(missing - off) <= percentOf(owed + off, most))
      .map(({ off, ...kept }): Payout => ({ ...own, ...kept, kept: missing - off }));
  });
  const unlikely = (one: Payout) => [
    isExact(one) ? 0 : isAlmostFree(one) ? 2 : 1,
    one.apart,
    Math.abs(one.kept),
    one.bills.length + one.refunds.length,
  ];
  return all
    .filter((one) => isExplained(one, most))
    .map((one) => [unlikely(one), one] as const)
    .toSorted(([one], [other]) => one.map((part, place) => part - other[place]!).find(Boolean) ?? 0)[0]?.[1];
}

const soldFor = ({ valorVendido, valor }: ContasJson): Cents => toCents(valorVendido || valor);

/** Whether a till's count of the day has found just a sale's amount less of its kind of card, and as much more of another kind. */
function isCountedAs(context: Context, title: ContasJson, kind?: string): boolean {
  const { tipoPagamento = "", createdAt = "" } = title;
  return closings(context)
    .list({ conditions: around([createdAt], 0, 1, "dataHoraFinal") })
    .some((closing) => {
      const isMore = ({ modalidade = "" }) =>
        (kind ?? modalidade) === modalidade && unexplained(closing, modalidade) >= soldFor(title);
      return unexplained(closing, tipoPagamento) === -soldFor(title) && closing.apuracoes?.some(isMore);
    });
}

/** All sales of some days but one that was paid otherwise than it was typed, to the cent. */
function allButMistyped(context: Context, come: Cents, possible: readonly Sales[]): Payout | undefined {
  const near = possible.filter(({ apart }) => apart <= NEAR_DAYS).toSorted((one, other) => one.apart - other.apart);
  for (const { sales, apart } of near) {
    const missing = owedIn(sales) - come;
    const typed = sales.find(({ owed, title }) => owed === missing && isCountedAs(context, title!));
    if (typed) return { sales: sales.filter((one) => one !== typed), apart, bills: [], refunds: [], kept: 0 };
  }
  return undefined;
}

/** Other lines of the day that pay the same sales: one for each brand, or for each machine. */
function besides(context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): ExtratoLancamentoJson[] {
  const idsOf = (some: readonly Invoice[]) => some.map(idOf).join();
  return openBeside(context, line).filter(
    (one) =>
      kindIn(one) === kindIn(line) &&
      isFromOperator(context, one, open) &&
      idsOf(owedByCards(context, one, ABOUT_NOW)) === idsOf(open),
  );
}

/** Sales that the line may pay months ahead. */
function comingAhead(context: Context, line: ExtratoLancamentoJson): Sales[] {
  const all = owedByCards(context, line, AT_ANY_TIME);
  // What is due by now comes by itself, and what was sold later was not paid yet.
  const ahead = all.filter(
    ({ due, title }) => dayOf(due!) > dayOf(line.data!) && dayOf(title!.createdAt!) <= dayOf(line.data!),
  );
  return [ahead, all]
    .flatMap(together)
    .filter((own) => owedIn(own) >= toCents(line.valor))
    .map((sales) => ({ sales, apart: 0 }));
}

/** What the line brings or takes, with whether other lines of the day pay a part of the same sales. */
type Found = Payout & { isShared?: boolean };

function payoutBehind({ context, line, isIncome }: Asked): Found | undefined {
  const come = toCents(line.valor);
  if (!isIncome) {
    const isTheirs = CARDS.test(wordsOf(line)) || SENT_BACK.test(wordsOf(line));
    return isTheirs ? likeliest(come, [{ sales: [], apart: 0 }], [], refundsByCard(context, line)) : undefined;
  }
  const open = owedByCards(context, line, ABOUT_NOW);
  const expected = byDays(line, open, ({ due }) => dayOf(due!));
  if (isSent(line.descricao ?? "", namesIn(open))) {
    // What names a customer is his.
    const found = namesSomebody(context, line.descricao) ? undefined : likeliest(come, expected, [], []);
    return found && !found.kept && found.sales.length > 1 ? found : undefined;
  }
  if (isFromOperator(context, line, open)) return payoutOfOperator(context, line, open, expected);
  // Any income comes near to the sales of some day.
  const found = likeliest(come, expected, [], []);
  const isOwnDay = found?.apart === Math.min(...expected.map(({ apart }) => apart));
  return found && (isExact(found) || (isOwnDay && found.kept > 0)) ? found : undefined;
}

/** What the line brings of somebody who passes money on, and may keep some of it for his own bills and for refunds. */
function payoutOfOperator(
  context: Context,
  line: ExtratoLancamentoJson,
  open: readonly Invoice[],
  expected: readonly Sales[],
): Found | undefined {
  const come = toCents(line.valor);
  const refunds = refundsByCard(context, line);
  const pessoaNome = [...new Set(namesIn(open))];
  const bills = open.length ? openInvoices(context, line, { tipo: "pag", pessoaNome }, [WIDE.title, NEAR.title]) : [];
  if (/\bantecipa/.test(wordsOf(line)))
    return likeliest(come, comingAhead(context, line), bills, refunds, MOST_KEPT_AHEAD);
  // Some pay on the next day, whatever the register says.
  const lately = owedByCards(context, line, AT_ANY_TIME, around([line.data!], MOST_DAYS, 0));
  const early = byDays(line, lately, ({ title }) => addDays(dayOf(title!.createdAt!), 1));
  const possible = [...expected, ...early.map((own) => ({ ...own, apart: own.apart + 1 }))];
  const alone = likeliest(come, possible, bills, refunds);
  if (alone && isExact(alone)) return alone;
  // "CREDITO" may be any money that comes, also for debit cards.
  const ofAnyKind = byDays(line, owedByNamed(context, line, ABOUT_NOW), ({ due }) => dayOf(due!));
  const allKinds = likeliest(come, ofAnyKind, [], []);
  if (allKinds && isExact(allKinds) && allKinds.apart <= NEAR_DAYS) return allKinds;
  const allBut = allButMistyped(context, come, possible);
  if (allBut) return allBut;
  const others = besides(context, line, open);
  const sum = come + addCents(others.map(({ valor }) => toCents(valor)));
  const shared = others.length ? likeliest(sum, expected, bills, refunds) : undefined;
  if (shared) return { ...shared, isShared: true };
  if (!alone) return likeliest(come, [{ sales: owedByNow(context, line), apart: 0 }], [], []);
  if (others.length) return alone;
  // Who pays a day by one line pays all of it, though a part of it may come nearer to what the register expects.
  const days = [...possible.filter(({ isPart }) => !isPart), ...sinceRefund(context, line, alone)];
  return likeliest(come, days, bills, refunds) ?? alone;
}

/** What goes back for something dear takes the payouts of several days, of which the bank tells nothing. */
function sinceRefund(context: Context, line: ExtratoLancamentoJson, { sales, refunds }: Payout): Sales[] {
  const [since] = refunds.map(({ createdAt }) => dayOf(createdAt!)).toSorted();
  const isSince = ({ due, name }: Invoice) =>
    dayOf(due!) >= since! && dayOf(due!) <= dayOf(line.data!) && sales.some((one) => one.name === name);
  return since ? [{ sales: owedByCards(context, line, AT_ANY_TIME).filter(isSince), apart: 0 }] : [];
}

/** What is due by the line's day, the latest first, as far as the line pays it; or else all. */
function owedByNow(context: Context, line: ExtratoLancamentoJson): Invoice[] {
  const all = owedByCards(context, line, AT_ANY_TIME);
  const days = [...Map.groupBy(all, ({ due }) => dayOf(due!)).values()];
  const last = days.filter(([one]) => dayOf(one!.due!) <= dayOf(line.data!));
  const now = last.map((_, place) => last.slice(place).flat()).toReversed();
  return [...now, owedByCards(context, line, ABOUT_NOW)].find((own) => owedIn(own) >= toCents(line.valor)) ?? all;
}

/** What card companies owe, if the line is of one that pays a part of it, or more. */
export const owedByNamedCards = (context: Context, line: ExtratoLancamentoJson): Invoice[] =>
  kindIn(line) !== "PIX" && isFromOperator(context, line, owedByCards(context, line, ABOUT_NOW))
    ? owedByNow(context, line)
    : [];

/** The invoices without what was kept of their payout. */
function lessKept(
  context: Context,
  { id, data = "" }: ExtratoLancamentoJson,
  payout: readonly Invoice[],
  kept: Cents,
): Invoice[] {
  const parts = share(kept, payout.map(owedOf));
  return payout.map((one, place) => {
    const off = { id: `extrato-${id}-taxa-${newId()}`, amount: parts[place]!, reason: "Taxa retida a mais", at: data };
    return off.amount ? invoiceOf(lowerPayable(context, one.title!.id!, off), dayOf(data)) : one;
  });
}

/** Pays these by the line, with what has come too much as a lower fee. */
function pay({ context, line }: Asked, owed: readonly Invoice[], refunds: readonly MovimentoCaixaJson[] = []): void {
  const fee = { descricao: "Taxa de cartão menor que a prevista", ...accountCalled(context, CARD_FEES) };
  matchWithRest(context, line, [...refunds, ...payWhole(context, line, owed)], [], fee);
}

/** Sales of some days that may have come by the line together with other money of cards; none if it pays sales to the cent. */
export function salesBeside(asked: Asked): (readonly Invoice[])[] {
  const { context, line } = asked;
  const open = owedByCards(context, line, ABOUT_NOW);
  const found = payoutBehind(asked);
  if (!isFromOperator(context, line, open) || (found && isExact(found))) return [];
  const near = byDays(line, open, ({ due }) => dayOf(due!)).filter(({ apart }) => apart <= NEAR_DAYS);
  return [...near.toSorted((one, other) => one.apart - other.apart).map(({ sales }) => sales), []];
}

/** What the user reads about a payout. */
function questionAbout(asked: Asked, { sales, bills, refunds, kept }: Payout): string {
  const returned = `que voltaram a clientes: ${refunds.map(({ descricao }) => descricao).join("; ")}.`;
  if (!sales.length) return `São os ${asked.money()} ${returned}`;
  const parts = [openIn(asked, sales)];
  if (bills.length) {
    const labels = listed(bills.map(({ label }) => label));
    parts.push(`Os ${asked.money(owedIn(bills))} que não vieram são o que tem a receber: ${labels}.`);
  }
  if (refunds.length) parts.push(`Faltam os ${asked.money(backIn(refunds))} ${returned}`);
  if (kept > 0) parts.push(`Vieram ${asked.money(kept)} a menos, que ficam como taxa.`);
  if (kept < 0) parts.push(`Vieram ${asked.money(-kept)} a mais, porque a taxa foi menor.`);
  return parts.join(" ");
}

/** Sales that a card company pays, or what it has taken from the account for those that went back. */
export const ofCards: Recogniser = (asked) => {
  const { context, line } = asked;
  const payout = kindIn(line) === "PIX" ? undefined : payoutBehind(asked);
  if (!payout) return undefined;
  const { sales, bills, refunds, kept, isShared } = payout;
  if (isShared) return paysPart(asked, sales);
  return {
    question: questionAbout(asked, payout),
    about: [...[...sales, ...bills].map(idOf), ...refunds.map(({ id }) => id)],
    agree() {
      const owed = kept > 0 ? lessKept(context, line, sales, kept) : sales;
      pay(asked, [...owed, ...bills], refunds);
    },
  };
};

/** The line pays these sales, and the rest of it one that was typed otherwise. */
function besideTyped(asked: Asked, sales: readonly Invoice[], other: Invoice, typed: string): SameMoney {
  const { context, line, paid } = asked;
  const left = paid - owedIn(sales);
  const what = `${other.label}: ${other.title!.descricao}, lançada como ${typed}`;
  return {
    question: sales.length
      ? `${openIn(asked, sales)} Os outros ${asked.money(left)} parecem ser da ${what}.`
      : `${asked.money(left)} parecem ser da ${what}.`,
    about: [...sales, other].map(idOf),
    agree: () => pay(asked, [...sales, ...lessKept(context, line, [other], Math.max(0, other.owed - left))]),
  };
}

/** Credit cards are paid out after a month and a weekend. */
export const PAYOUT_DAYS = 40;

/** A payout of debit cards with that of a sale which was typed as a credit card, or the other way round: the till's count has it. */
export const typedAsOtherKind: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  const kind = kindIn(line);
  if (!isIncome || !kind) return undefined;
  const counts = closings(context)
    .list({ conditions: around([line.data!], PAYOUT_DAYS, 0, "dataHoraFinal") })
    .filter((closing) => unexplained(closing, kind) > 0);
  if (!counts.length) return undefined;
  const days = counts.map(({ dataHoraFinal }) => dataHoraFinal!);
  const sold = openByCards(context, line, AT_ANY_TIME, around(days, 1, 0));
  for (const sales of salesBeside(asked)) {
    const left = paid - owedIn(sales);
    const isOther = ({ title }: Invoice) =>
      title!.tipoPagamento !== kind && isLessFee(soldFor(title!), left) && isCountedAs(context, title!, kind);
    const other = sold.find((one) => !sales.includes(one) && isOther(one));
    if (other) return besideTyped(asked, sales, other, paymentTypeText(other.title!.tipoPagamento));
  }
  return undefined;
};

/** The sales that a card company owes, and one of the same day that was typed as another company's: many shops have a machine of each. */
export const ofOtherMachine: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  const open = isIncome ? openByCards(context, line, ABOUT_NOW) : [];
  const isTheirs = ({ name }: Invoice) => isNamedIn(line.descricao, name);
  const soldOn = ({ title }: Invoice) => dayOf(title!.createdAt!);
  // Delivery apps pay once a week, whatever day the register expects.
  const rows = byDays(line, open.filter(isTheirs), ({ due }) => dayOf(due!)).filter(({ apart }) => apart <= MOST_DAYS);
  // What was sold lately may be due in a month if it was typed as that of a company which pays so late.
  const lately = rows.length ? openByCards(context, line, AT_ANY_TIME, around([line.data!], 2 * MOST_DAYS, 1)) : [];
  return rows
    .toSorted((one, other) => one.apart - other.apart)
    .flatMap(({ sales }) => {
      const left = paid - owedIn(sales);
      const ownFee = Math.ceil((100 * feeIn(sales)) / addCents(sales.map(({ title }) => soldFor(title!))));
      const other = [...open, ...lately].find(
        (one) =>
          !isTheirs(one) &&
          sales.some((own) => soldOn(own) === soldOn(one)) &&
          // The fee may be that of either company.
          isLessFee(soldFor(one.title!), left, Math.max(MOST_KEPT, ownFee)),
      );
      return other ? besideTyped(asked, sales, other, `de ${other.name}`) : [];
    })
    .slice(0, 1);
};

/** A sale that was typed as paid by card, though the till's count and the bank have it as Pix. */
export const typedAsCard: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  if (!isIncome || !SENT.test(wordsOf(line))) return undefined;
  const sale = openByCards(context, line, AT_ANY_TIME, around([line.data!], 1)).find(
    ({ title }) => toCents(title!.valorVendido) === paid && isCountedAs(context, title!, "PIX"),
  );
  return (
    sale && {
      question: `${asked.money()} são o preço de ${sale.title!.descricao}, que o fechamento de caixa tem como Pix.`,
      about: [idOf(sale)],
      agree: () => pay(asked, [sale]),
    }
  );
};
