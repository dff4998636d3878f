/**
 * What card companies, and others who pass money on, pay by a line of the bank's statement. All that they owe is held against it, with what they may
 * have kept, and with what was typed otherwise: the least doubtful explanation of the whole amount holds.
 */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, proportion, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { cardTypes, passedOnTypes, paymentTypeText } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { newId } from "../../../core/records.ts";
import { feeBehind, loweredBy, owedBehind, takeFromPayout } from "../../policies/shared/keptRefunds.ts";
import { lowerPayable, soldFor, titles } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { foundAs } from "../shared/fit.ts";
import { closings } from "../shared/drawer.ts";
import { isStanding } from "../shared/movements.ts";
import { CARD_FEES } from "../shared/standardChart.ts";
import { GROUP_DAYS, lines, movementsOfLine, withoutLines } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, listed, openIn, paysMore, paysPart, type Recogniser, type SameMoney } from "./asked.ts";
import { bookedIn, bringHere, mayBeHere } from "./booked.ts";
import { countedAt, mayStand, standingAround } from "./counterparts.ts";
import { openBeside } from "./groupsAround.ts";
import { comingTo } from "../shared/sums.ts";
import { idOf, invoiceOf, openInvoices, owedIn, type Invoice } from "./invoices.ts";
import { CARDS, isNamedIn, isSent, SENT, SENT_BACK } from "./names.ts";
import { launch, matchWithRest, payTogether, payWhole } from "./paying.ts";
import {
  ABOUT_NOW,
  asExpected,
  AT_ANY_TIME,
  byDays,
  isFromOperator,
  isOfMarket,
  isVoucher,
  kindIn,
  MARKET_DAYS,
  MOST_DAYS,
  namesIn,
  openByCards,
  owedByCards,
  owedByNow,
  salesBehind,
  together,
  wordsOf,
  type Sales,
} from "./payoutSales.ts";
import { namesSomebody } from "./people.ts";
import { dayNumber, isLessFee, MOST_KEPT, NEAR, WIDE } from "./reach.ts";

/** What may come with the sales of some days, or be taken off them. */
interface Beside {
  /** What the card company has kept for itself, such as the rent of its machine. */
  bills?: readonly Invoice[];
  /** What it has given back to customers. */
  refunds?: readonly MovimentoCaixaJson[];
  /** Sales that were typed as cash, as a till's count has found them. */
  counted?: readonly MovimentoCaixaJson[];
  /** A sale that was typed as another kind of card, or another company's, and as which, with what came for it. */
  other?: Invoice & { typed: string; paid?: Cents };
}

interface Payout extends Sales, Beside {
  /** What the fee has to explain: so much is missing, or came too much. */
  kept: Cents;
  /** How little likely it is: as a fee that differs from the usual one by so many percent. */
  doubt: number;
  /** Whether more has come than anybody knows of: a sale that was never entered. */
  isMore?: boolean;
  /** How much has come in all, if other lines of the day pay the same sales. */
  inAll?: Cents;
}

/** So doubtful is each day between a line and its sales. */
const PER_DAY = 4;
/** Several sales that come to just the line are rather late. */
const PER_DAY_EXACT = 0.5;
/** Something that waits to be taken off, or that a till's count has found. */
const KNOWN = 1;
/** Any fee of a company whose last payouts are not known. */
const UNKNOWN_FEE = 3;
/** A sale that was typed otherwise, though nobody has noticed it. */
const MISTYPED = 5;
/** A sale that was never entered. */
const MISSING = 8;

/** A fee explains only what was expected so many days around the line: among more, some come near to any amount. */
const NEAR_DAYS = 3;
/** Of what they pay months ahead, they keep more. */
const MOST_KEPT_AHEAD = 20;
/** Each instalment's fee is rounded here, and only their sum there. */
const ROUNDED = 10;
/** For each month that instalments of a sale are paid before their time, after the first one. */
const MOST_KEPT_A_MONTH = 2;
/** Marketplaces and delivery apps keep far more than card companies, in percent, and few shops enter it. */
const MOST_KEPT_BY_MARKETS = 28;
/** So much it is about, until their payouts have told. */
const KEPT_BY_MARKETS = 16;
/** Credit cards are paid out after a month and a weekend. */
const PAYOUT_DAYS = 40;

const givenBack = ({ valor }: MovimentoCaixaJson): Cents => -toCents(valor);
const backIn = (refunds: readonly MovimentoCaixaJson[]): Cents => addCents(refunds.map(givenBack));
const countedIn = (counted: readonly MovimentoCaixaJson[]): Cents => toCents(sum(counted.map(({ valor }) => valor)));

/** The fee that the register expects: where theirs is lower, they pay so much more at most. */
const feeIn = (sales: readonly Invoice[]): Cents =>
  addCents(sales.map(({ title }) => Math.max(0, toCents(title?.valorVendido) - toCents(title?.valor))));

/** What the line has brought, and how its company pays. */
interface Money {
  come: Cents;
  /** The bank's words for it. */
  text?: string;
  /** Which part it keeps beyond the registered fee, as far as earlier lines with the same words tell. */
  usual?: number;
  /** The most that it may keep, in percent. */
  most?: number;
  /** What it had kept of a sale that went back. */
  feeBehind: (refund: MovimentoCaixaJson) => Cents;
}

/** Begins the ids of what a company has kept of the titles that the line pays. */
const keptBy = ({ id }: ExtratoLancamentoJson): string => `extrato-${id}-taxa-`;

const median = (parts: readonly number[]): number =>
  parts.toSorted((one, other) => one - other)[(parts.length - 1) >> 1]!;

/** What the last payouts tell of the next one. */
interface Usual {
  /** Which part they have kept beyond the registered fee. */
  kept: number;
  /** How many days before a payout the last of its sales was made. */
  days: number;
  /** The day of the last one. */
  last: Day;
}

/** Fees differ by card and contract, and few shops enter them all: what the last lines with the same words have kept. */
function usualOf(context: Context, { caixaId, descricao, data = "" }: ExtratoLancamentoJson): Usual | undefined {
  const last = lines(context).list({
    match: { caixaId, descricao, situacao: "CONCILIADO" },
    conditions: around([data], PAYOUT_DAYS, PAYOUT_DAYS, "data"),
    orderBy: [{ fieldName: "data", direction: "DESC" }],
    limit: 5,
  });
  const parts = last.flatMap((line) => {
    const moved = movementsOfLine(line).flatMap((id) => context.records(MovimentoCaixaSchema).find(id) ?? []);
    const paid = moved.flatMap(
      ({ source, sourceId = "" }) => (source === "TITULO" && titles(context).find(sourceId)) || [],
    );
    const kept = paid.flatMap(({ pagamentos = [] }) => pagamentos.filter(({ id }) => id?.startsWith(keptBy(line))));
    const less = moved.filter(({ source, planoContaNome }) => source === "EXTRATO" && planoContaNome === CARD_FEES);
    const cents = toCents(
      sum([...kept.map(({ valorDesconto }) => valorDesconto), ...less.map(({ valor }) => -valor!)]),
    );
    // What pays only a part of a sale tells nothing of its fee.
    const isPart = paid.some(({ situacao }) => situacao === "PENDENTE");
    if (!paid.length || isPart) return [];
    const sold = Math.max(...paid.map(({ createdAt }) => dayNumber(dayOf(createdAt!))));
    return { kept: cents / (toCents(line.valor) + cents), days: dayNumber(line.data) - sold };
  });
  if (parts.length < 2) return undefined;
  const [kept, days] = [parts.map((one) => one.kept), parts.map((one) => one.days)].map(median) as [number, number];
  return { kept, days, last: dayOf(last[0]!.data!) };
}

const areOfMarket = (sales: readonly Invoice[], { text }: Money): boolean =>
  sales.length > 0 && sales.every((one) => isOfMarket(one, text));

/** Whether a marketplace owes these sales whose fee nobody has entered. */
const lackFee = (sales: readonly Invoice[], money: Money): boolean => areOfMarket(sales, money) && !feeIn(sales);

/** Many machines pay all instalments on the next day, whatever the register says, and keep the more, the later these are due. */
function mostKeptEarly(sales: readonly Invoice[]): number {
  const months = sales.map(({ due, title }) => (dayNumber(due) - dayNumber(title!.createdAt)) / 30);
  const later = months.reduce((all, one) => all + one, 0) / (months.length || 1) - 1;
  return Math.min(MOST_KEPT_AHEAD, MOST_KEPT + Math.max(0, later) * MOST_KEPT_A_MONTH);
}

/** How doubtful it is that the company has kept so much of the whole; nothing if it would not. */
function doubtOfFee(money: Money, { sales, refunds = [], kept, apart, isEarly }: Omit<Payout, "doubt">) {
  const isUnknown = lackFee(sales, money);
  const usually = isUnknown ? MOST_KEPT_BY_MARKETS : isEarly ? mostKeptEarly(sales) : MOST_KEPT;
  const { usual, most = usually } = money;
  // They round each fee otherwise, and may give back that of what went back.
  const givenBack = (backIn(refunds) * feeIn(sales)) / (feeIn(sales) + owedIn(sales) || 1);
  if ([0, -givenBack].some((fee) => Math.abs(kept - fee) <= sales.length)) return 0;
  if (apart > (areOfMarket(sales, money) ? MARKET_DAYS : sales.every(isVoucher) ? MOST_DAYS : NEAR_DAYS))
    return undefined;
  // Marketplaces give back their fee for it.
  const whole = owedIn(sales) + (areOfMarket(sales, money) ? -1 : 1) * backIn(refunds);
  // What goes back may go without its fee, which is high where many instalments were paid at once.
  const more = -kept - feeIn(sales);
  const feesBack = () => addCents(refunds.map((one) => money.feeBehind(one) + ROUNDED));
  if (more > (backIn(refunds) * MOST_KEPT) / 100 && more > feesBack()) return undefined;
  if (kept > (whole * most) / 100) return undefined;
  if (usual !== undefined) return (300 * Math.abs(kept - usual * whole)) / whole;
  if (isUnknown) return UNKNOWN_FEE + Math.abs((100 * kept) / whole - KEPT_BY_MARKETS);
  // Who keeps next to nothing has rather paid a sale more.
  return UNKNOWN_FEE + (100 * Math.abs(kept)) / whole + (!refunds.length && -2 * kept > feeIn(sales) ? MISTYPED : 0);
}

/** The line as the payout of these sales, if their fee can explain it. */
function explained(money: Money, own: Sales, beside: Beside = {}): Payout[] {
  const { bills = [], refunds = [] } = beside;
  const payout = { ...own, ...beside, kept: owedIn(own.sales) - owedIn(bills) - backIn(refunds) - money.come };
  const fee = doubtOfFee(money, payout);
  if (fee === undefined) return [];
  if (own.isEarly && payout.kept < -own.sales.length) return [];
  const unplanned = refunds.some(({ aReceber }) => aReceber) ? MISTYPED : 0;
  // Among the sales of other days, such a refund explains any amount.
  if (unplanned && (own.apart || own.strange)) return [];
  // Each fee may be rounded otherwise by half a cent.
  const isExact = own.sales.length > 1 && 2 * Math.abs(payout.kept) <= own.sales.length;
  const perDay = areOfMarket(own.sales, money) ? 0 : isExact ? PER_DAY_EXACT : PER_DAY;
  // No fee is just the amount of a sale: that has not come yet.
  const missing = own.sales.length > 1 && own.sales.some(({ owed }) => owed === payout.kept) ? MISTYPED : 0;
  return [
    {
      ...payout,
      doubt: fee + missing + unplanned + own.apart * perDay + own.strange + (bills.length + refunds.length) * KNOWN,
    },
  ];
}

const likeliest = (all: readonly Payout[]): Payout | undefined =>
  all.toSorted((one, other) => one.doubt - other.doubt)[0];

/** None of them, one, or all. */
const someOf = <One>(all: readonly One[]): (readonly One[])[] => [
  [],
  ...all.map((one) => [one]),
  ...(all.length > 1 ? [all] : []),
];

/** Card companies take what went back from their next payout, which may come a month later, and after a weekend. */
const refundsByCard = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  withoutLines(
    context,
    standingAround(context, line, { tipoPagamento: passedOnTypes }, PAYOUT_DAYS, 1).filter(({ valor }) => valor! < 0),
  );

/** Some take it at once, though the coming instalments of its sale were lowered for it, and pay those in full. */
const refundsOfOpen = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "DEVOLUCAO", aReceber: true, tipoPagamento: kindIn(line) ?? passedOnTypes },
      conditions: around([line.data!], PAYOUT_DAYS, 1),
    })
    .filter((one) => isStanding(one) && loweredBy(context, one).length);

/** The counts of tills that have found other money than was entered, in the weeks before the line and on its evening. */
const countsBefore = (context: Context, { data = "" }: ExtratoLancamentoJson): FechamentoCaixaJson[] =>
  closings(context)
    .list({ conditions: around([data], PAYOUT_DAYS + 1, 1, "dataHoraFinal") })
    .filter(({ apuracoes = [] }) => apuracoes.some(({ diferenca }) => diferenca));

/** Whether a till's count of the day has found just a sale's amount less of its kind of card, and as much more of another kind. */
function isCountedAs(counts: readonly FechamentoCaixaJson[], title: ContasJson, kind?: string): boolean {
  const found = foundAs(counts, { type: title.tipoPagamento, amount: soldFor(title), soldAt: title.createdAt });
  return kind ? found.includes(kind) : found.length > 0;
}

/** The sales but one that was not paid by card, or entered twice. */
function withoutOne(money: Money, own: Sales, beside: Beside, counts: readonly FechamentoCaixaJson[]): Payout[] {
  const { come, usual = 0 } = money;
  const { bills = [], refunds = [] } = beside;
  if (own.apart > 1) return [];
  const surplus = owedIn(own.sales) * (1 - usual) - owedIn(bills) - backIn(refunds) - come;
  const near = Math.max(own.sales.length, money.usual === undefined ? 0 : come / 300);
  const fitting = own.sales
    .filter(({ owed }) => Math.abs(owed - surplus) <= near)
    .toSorted((one, other) => Math.abs(one.owed - surplus) - Math.abs(other.owed - surplus));
  const noticed = fitting.find(({ title }) => isCountedAs(counts, title!));
  const wrong = noticed ?? fitting[0];
  if (!wrong || own.sales.length < 2) return [];
  const strange = own.strange + (noticed ? KNOWN : MISTYPED);
  return explained(money, { ...own, sales: own.sales.filter((one) => one !== wrong), strange }, beside);
}

/**
 * Marketplaces pay each sale once its buyer has it, and none that he has given back: any of those that are open, less the usual
 * fee. Where none come to the line, or no payout has told its fee yet, it pays what is due first.
 */
function someOfMarket(money: Money, open: readonly Invoice[], refunds: readonly MovimentoCaixaJson[]): Payout[] {
  const sales = open.filter((one) => isOfMarket(one, money.text));
  const isUnknown = money.usual === undefined && lackFee(sales, money);
  const kept = money.usual ?? (isUnknown ? KEPT_BY_MARKETS / 100 : 0);
  const owed = owedIn(sales);
  const inAll = Math.round(owed * (1 - kept));
  const back = backIn(refunds) - addCents(refunds.map(money.feeBehind));
  const sold = Math.round(money.come / (1 - kept)) + back;
  if (!sales.length) return [];
  if (owed - sold <= sales.length) return explained(money, asExpected(sales), { refunds });
  // They round each fee, and the usual one is known by such amounts.
  const some = (isUnknown ? [] : [0, 1, -1, 2, -2, 3, -3])
    .map((off) => comingTo(sold + off, sales, (one) => one.owed))
    .find((found) => found?.length);
  if (some) return [{ ...asExpected(some), refunds, kept: owedIn(some) - backIn(refunds) - money.come, doubt: KNOWN }];
  return [{ ...asExpected(sales), refunds, kept: owed - inAll, inAll, doubt: isUnknown ? MISSING : KNOWN }];
}

/** The most that a delivery app keeps of a week: also its commission for orders that were paid at the door. */
const MOST_KEPT_OF_WEEK = 45;
/** Who leaves more than this part of what he owed before pays each sale by itself. */
const LEFT_BEHIND = 0.4;

/**
 * Delivery apps pay all that was sold up to some days before. Their commission for what was paid at the door comes off too, so that no fee tells
 * which sales these are.
 */
function soldBefore(
  money: Money,
  line: ExtratoLancamentoJson,
  usual: Usual | undefined,
  open: readonly Invoice[],
): Payout[] {
  if (!usual) return [];
  const until = (day: Day) => {
    const last = dayNumber(day) - usual.days;
    return open.filter((one) => isOfMarket(one, money.text) && dayNumber(dayOf(one.title!.createdAt!)) <= last);
  };
  const sales = until(dayOf(line.data!));
  const [owed, left] = [owedIn(sales), owedIn(until(usual.last))];
  const kept = owed - money.come;
  if (kept < 0 || kept > (owed * MOST_KEPT_OF_WEEK) / 100 || left > owed * LEFT_BEHIND) return [];
  return [{ ...asExpected(sales), kept, doubt: 0 }];
}

/** What may come together with the sales of a day, though it was typed otherwise. */
interface Mistyped extends Beside {
  sold: Cents;
  /** The days on which it was sold. */
  days: readonly string[];
  strange: number;
  /** The most that its company may keep of it, in percent. */
  most?: number;
}

/** Money of cards that a till's count has found beyond what was entered: those sales were typed as cash. Some counts are decided on days later. */
function typedAsCash(context: Context, { data = "" }: ExtratoLancamentoJson): Mistyped[] {
  const match = { source: "ACERTO", tipoPagamento: passedOnTypes };
  const found = context
    .records(MovimentoCaixaSchema)
    .list({ match, conditions: around([data], PAYOUT_DAYS, GROUP_DAYS), orderBy: [{ fieldName: "createdAt" }] });
  const standing = withoutLines(context, found).filter(
    (one) => countedAt(context, one) <= dayOf(data) && mayStand(context, one) && mayBeHere(context, one),
  );
  return someOf(standing)
    .filter(({ length }) => length)
    .map((counted) => ({
      counted,
      sold: countedIn(counted),
      days: counted.map((one) => countedAt(context, one)),
      strange: KNOWN,
    }));
}

/** Sales that were typed as another kind of card, as the till's count has found, or as another company's: many shops have a machine of each. */
function typedAsOthers(
  context: Context,
  line: ExtratoLancamentoJson,
  counts: readonly FechamentoCaixaJson[],
): Mistyped[] {
  const told = kindIn(line);
  const kinds = told ? [told] : cardTypes;
  const lately = openByCards(context, line, AT_ANY_TIME, around([line.data!], PAYOUT_DAYS, 1));
  const open = [
    ...new Map([...openByCards(context, line, ABOUT_NOW), ...lately].map((one) => [idOf(one), one])).values(),
  ];
  const isTheirs = ({ name }: Invoice) => isNamedIn(line.descricao, name);
  const own = open.filter(isTheirs);
  const ownFee = Math.ceil((100 * feeIn(own)) / addCents(own.map(({ title }) => soldFor(title!))));
  return open.flatMap((one) => {
    const { tipoPagamento, createdAt } = one.title!;
    const sale = { sold: soldFor(one.title!), days: [dayOf(createdAt!)] };
    if (kinds.some((kind) => kind !== tipoPagamento && isCountedAs(counts, one.title!, kind)))
      return { ...sale, strange: KNOWN, other: { ...one, typed: paymentTypeText(tipoPagamento) } };
    // The fee may be that of either company.
    return own.length && !isTheirs(one) && (!told || told === tipoPagamento)
      ? {
          ...sale,
          strange: 2 * MISTYPED,
          most: Math.max(MOST_KEPT, ownFee),
          other: { ...one, typed: `de ${one.name}` },
        }
      : [];
  });
}

/** The sales of some days with one of the same days that was typed otherwise. */
function withMistyped({ come, usual = 0 }: Money, own: Sales, mistyped: readonly Mistyped[]): Payout[] {
  const owed = owedIn(own.sales);
  const left = Math.round(come - owed * (1 - usual));
  if (left <= 0 || own.apart > (own.sales.length ? MOST_DAYS : 0)) return [];
  const fitting = mistyped.filter(({ sold, most }) => isLessFee(sold, left, most));
  if (!fitting.length) return [];
  const payday = (day: Day) => toBusinessDay(day, isBusinessDay);
  // What was sold on a Friday and on the Saturday after it comes on one Monday.
  const isPaidWith = (day: Day, { title, due }: Invoice) =>
    payday(addDays(day, dayNumber(due) - dayNumber(title!.createdAt))) === payday(dayOf(due!));
  return fitting.flatMap(({ counted = [], other, sold, days: soldOn, strange }) => {
    if (
      (own.sales.length && !soldOn.some((day) => own.sales.some((one) => isPaidWith(day, one)))) ||
      own.sales.some((one) => other && idOf(one) === idOf(other))
    )
      return [];
    const doubt = (100 * (sold - left)) / (owed + sold) + own.apart * PER_DAY + own.strange + strange;
    const kept = owed + countedIn(counted) + (other?.owed ?? 0) - come;
    return {
      ...own,
      counted,
      other: other && { ...other, paid: left },
      kept,
      doubt: doubt + (own.sales.length ? 0 : MISTYPED),
    };
  });
}

/** All sales of a day, with money of which nothing is known. */
function withMore({ come, usual = 0 }: Money, own: Sales, most = 25): Payout[] {
  const kept = owedIn(own.sales) - come;
  const more = come - owedIn(own.sales) * (1 - usual);
  // Of a day's sales nobody forgets more than a few.
  if (own.apart || own.isEarly || kept >= 0 || more <= feeIn(own.sales) || more > (come * most) / 100) return [];
  return [{ ...own, kept, isMore: true, doubt: own.strange + MISSING + (30 * more) / come }];
}

/** How much has come by all lines of the day that pay the same sales: one for each brand, or for each machine. */
function comeInAll(context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): Cents {
  const idsOf = (some: readonly Invoice[]) => some.map(idOf).join();
  const others = openBeside(context, line).filter(
    (one) =>
      kindIn(one) === kindIn(line) &&
      isFromOperator(context, one, open) &&
      idsOf(owedByCards(context, one, ABOUT_NOW)) === idsOf(open),
  );
  return addCents([line, ...others].map(({ valor }) => toCents(valor)));
}

/** As they call money that a card company pays months ahead. */
const AHEAD = /\bantecipa/;

/** What the line may pay ahead: what is due by now comes by itself, and what was sold later was not paid yet. */
const dueAfter = ({ data }: ExtratoLancamentoJson, all: readonly Invoice[]): Invoice[] =>
  all.filter(({ due, title }) => dayOf(due!) > dayOf(data!) && dayOf(title!.createdAt!) <= dayOf(data!));

/** All that is to come, or one sale with its instalments, if only one fits: among many, some come near to any amount. */
function paidAhead(money: Money, line: ExtratoLancamentoJson, all: readonly Invoice[], off: readonly Beside[]) {
  const ahead = dueAfter(line, all);
  const whole = [ahead, all].flatMap(together).map(asExpected);
  const sales = Map.groupBy(ahead, ({ title }) => title!.origemId?.replace(/-\d+$/, "")).values();
  const single = [...sales].flatMap((own) => explained(money, asExpected(own)));
  return (
    likeliest(whole.flatMap((own) => off.flatMap((one) => explained(money, own, one)))) ??
    (single.length === 1 ? single[0] : undefined)
  );
}

/** A company that was asked for some money ahead tells nobody for which sales: it is no new income all the same. */
function partAhead({ context, line, isIncome, paid }: Asked): Invoice[] {
  if (!isIncome || !AHEAD.test(wordsOf(line))) return [];
  const ahead = dueAfter(line, owedByCards(context, line, AT_ANY_TIME));
  return new Set(namesIn(ahead)).size === 1 && owedIn(ahead) > paid ? ahead : [];
}

/** The next payouts come as if nothing had been paid ahead, or else their sales stay open until others do: so the last ones are paid. */
const paysFromBehind = (asked: Asked, ahead: readonly Invoice[]): SameMoney => ({
  question: `${openIn(asked, ahead)} ${asked.money()} foram antecipados: pagam o que vence por último, e o resto continua em aberto.`,
  about: ahead.map(idOf),
  agree: () => payTogether(asked.context, asked.line, ahead.toReversed()),
});

/** What goes back for something dear takes the payouts of several days, of which the bank tells nothing. */
function sinceRefund(
  line: ExtratoLancamentoJson,
  all: readonly Invoice[],
  refunds: readonly MovimentoCaixaJson[],
): Payout["sales"][] {
  const [since] = refunds.map(({ createdAt }) => dayOf(createdAt!)).toSorted();
  const isSince = ({ due }: Invoice) => dayOf(due!) >= since! && dayOf(due!) <= dayOf(line.data!);
  return since ? together(all.filter(isSince)) : [];
}

function payoutBehind({ context, line, isIncome }: Asked): Payout | undefined {
  const money: Money = {
    come: toCents(line.valor),
    text: line.descricao,
    feeBehind: (refund) => feeBehind(context, refund),
  };
  if (!isIncome) {
    const isTheirs = CARDS.test(wordsOf(line)) || SENT_BACK.test(wordsOf(line));
    const back = isTheirs
      ? [...someOf(refundsByCard(context, line)).slice(1), ...refundsOfOpen(context, line).map((one) => [one])]
      : [];
    return likeliest(back.flatMap((refunds) => explained(money, asExpected([]), { refunds })));
  }
  const open = owedByCards(context, line, ABOUT_NOW);
  if (isFromOperator(context, line, open)) return payoutOfOperator(context, line, open);
  const expected = byDays(line, open, ({ due }) => dayOf(due!));
  const found = likeliest(expected.flatMap((own) => explained(money, own)));
  if (!found) return undefined;
  // What names a customer is his.
  if (isSent(line.descricao ?? "", namesIn(open)))
    return !found.kept && found.sales.length > 1 && !namesSomebody(context, line.descricao) ? found : undefined;
  // Any income comes near to the sales of some day.
  const isOwnDay = found.apart === Math.min(...expected.map(({ apart }) => apart));
  return Math.abs(found.kept) <= found.sales.length || (isOwnDay && found.kept > 0) ? found : undefined;
}

/** Where each sale of a day comes in a line of its own, the fee of all tells which one this line brings. */
function saleOf({ come }: Money, day: Payout): Payout[] {
  const fee = day.kept / owedIn(day.sales);
  const apart = ({ owed }: Invoice) => Math.abs(owed * (1 - fee) - come);
  const [sale] = day.sales.toSorted((one, other) => apart(one) - apart(other));
  if (!sale || day.isMore || apart(sale) > day.sales.length) return [];
  return [{ ...day, sales: [sale], kept: sale.owed - come }];
}

/** What the line brings of somebody who passes money on, and may keep some of it for his own bills and for refunds. */
function payoutOfOperator(context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): Payout | undefined {
  const isAhead = AHEAD.test(wordsOf(line));
  const usual = isAhead ? undefined : usualOf(context, line);
  const money: Money = {
    come: toCents(line.valor),
    text: line.descricao,
    feeBehind: (refund) => feeBehind(context, refund),
    ...(isAhead ? { most: MOST_KEPT_AHEAD } : { usual: usual?.kept }),
  };
  const byMarket = Map.groupBy(refundsByCard(context, line), (one) =>
    owedBehind(context, one).some((title) => isOfMarket({ title, name: title.pessoaNome }, line.descricao)),
  );
  const refunds = byMarket.get(false) ?? [];
  // A marketplace takes what went back off its next payout, whichever sales that pays.
  const ofMarket = (byMarket.get(true) ?? []).filter(({ createdAt }) => dayOf(createdAt!) < dayOf(line.data!));
  const pessoaNome = [...new Set(namesIn(open))];
  const due = open.length ? openInvoices(context, line, { tipo: "pag", pessoaNome }, [WIDE.title, NEAR.title]) : [];
  const isTheirs = (one: MovimentoCaixaJson) => pessoaNome.includes(loweredBy(context, one)[0]?.pessoaNome ?? "");
  const off: Beside[] = [
    ...someOf(due).flatMap((bills) => someOf(refunds).map((some) => ({ bills, refunds: [...ofMarket, ...some] }))),
    ...refundsOfOpen(context, line)
      .filter(isTheirs)
      .map((one) => ({ refunds: [one] })),
  ];
  const all = owedByCards(context, line, AT_ANY_TIME);
  if (isAhead) return paidAhead(money, line, all, off);
  const possible = salesBehind(context, line, open, all);
  const alone = possible.flatMap((own) => off.flatMap((one) => explained(money, own, one)));
  const less = ofMarket.length ? likeliest([...alone, ...someOfMarket(money, all, ofMarket)]) : undefined;
  if (less) return less;
  const counts = countsBefore(context, line);
  const mistyped = [...typedAsCash(context, line), ...typedAsOthers(context, line, counts)];
  const inAll = comeInAll(context, line, open);
  const ofDay = { ...money, come: inAll };
  const shared =
    inAll > money.come ? possible.flatMap((own) => [...explained(ofDay, own), ...withMore(ofDay, own, 40)]) : [];
  // Where a day's sales come in several lines, no fee tells which of them are this one's.
  const guessed = (one: Payout) => (inAll > money.come && Math.abs(one.kept) > one.sales.length ? MISSING : 0);
  return likeliest([
    ...soldBefore(money, line, usual, all),
    ...alone.map((one) => ({ ...one, doubt: one.doubt + guessed(one) })),
    ...sinceRefund(line, all, refunds).flatMap((sales) => explained(money, asExpected(sales), { refunds })),
    ...possible.flatMap((own) => off.flatMap((one) => withoutOne(money, own, one, counts))),
    ...[...possible, asExpected([])].flatMap((own) => withMistyped(money, own, mistyped)),
    ...possible.flatMap((own) => withMore(money, own)),
    ...someOfMarket(money, all, []),
    ...shared.flatMap((one) => [{ ...one, inAll, doubt: one.doubt + KNOWN }, ...saleOf(money, one)]),
  ]);
}

/** What card companies owe, if the line is of one that pays a part of it, or more. */
export const owedByNamedCards = (context: Context, line: ExtratoLancamentoJson): Invoice[] =>
  kindIn(line) !== "PIX" && isFromOperator(context, line, owedByCards(context, line, ABOUT_NOW))
    ? owedByNow(context, line, owedByCards(context, line, AT_ANY_TIME)).filter(
        (one) =>
          dayNumber(one.due) - dayNumber(line.data) <= (isOfMarket(one, line.descricao) ? MARKET_DAYS : GROUP_DAYS) &&
          [undefined, one.title!.tipoPagamento].includes(kindIn(line)),
      )
    : [];

/** The invoices without what was kept of their payout. `sold`: it pays only so much of them, the first ones first. */
function lessKept(
  context: Context,
  line: ExtratoLancamentoJson,
  payout: readonly Invoice[],
  kept: Cents,
  sold = owedIn(payout),
): Invoice[] {
  let left = sold;
  const paid = payout.map(({ owed }) => {
    const part = Math.min(left, owed);
    left -= part;
    return part;
  });
  const parts = share(Math.max(0, kept), paid);
  return payout.map((one, place) => {
    const off = { id: keptBy(line) + newId(), amount: parts[place]!, reason: "Taxa retida a mais", at: line.data };
    return off.amount ? invoiceOf(lowerPayable(context, one.title!.id!, off), dayOf(line.data!)) : one;
  });
}

/** Other money than sales that a card company has paid or kept. */
export const feeOf = (context: Context, isLower: boolean) => ({
  descricao: `Taxa de cartão${isLower ? " menor que a prevista" : ""}`,
  ...accountCalled(context, CARD_FEES),
});

function pay({ context, line }: Asked, { sales, bills = [], refunds = [], counted = [], other, kept }: Payout): void {
  const paid = [...sales, ...(other ? [other] : [])];
  const owed = counted.length ? paid : lessKept(context, line, paid, kept);
  const here = counted.map((one) => bringHere(context, { ...line, valor: one.valor }, one));
  const back = refunds.map((one) => (one.aReceber ? takeFromPayout(context, one, line.caixaId!, line.data!) : one));
  const movements = [...back, ...here, ...payWhole(context, line, [...owed, ...bills])];
  matchWithRest(context, line, movements, [], feeOf(context, kept < 0));
}

/** Pays a part of these sales, with its part of what was kept of all. */
function payShare({ context, line }: Asked, { sales, refunds = [], kept, inAll }: Payout): void {
  const part =
    proportion(kept, line.valor, fromCents(inAll!)) - addCents(refunds.map((one) => feeBehind(context, one)));
  if (part >= 0) {
    const sold = toCents(line.valor) + backIn(refunds) + part;
    return matchWithRest(context, line, refunds, lessKept(context, line, sales, part, sold));
  }
  const more = launch(context, line, feeOf(context, true), { amount: -part, key: `${line.id}-${newId()}` });
  matchWithRest(context, line, [...refunds, more], sales);
}

/** What the user reads about a payout. */
function questionAbout(asked: Asked, payout: Payout): string {
  const { sales, bills = [], refunds = [], counted = [], other, kept } = payout;
  const again = refunds.some(({ aReceber }) => aReceber) ? " As parcelas dessa venda voltam ao valor inteiro." : "";
  const returned = `que voltaram a clientes: ${refunds.map(({ descricao }) => descricao).join("; ")}.${again}`;
  if (refunds.length && !sales.length) return `São os ${asked.money()} ${returned}`;
  const parts = counted.map((one) =>
    bookedIn(asked, one.caixaNome, one.descricao, dayText(dayOf(one.createdAt!)), toCents(one.valor)),
  );
  if (sales.length) parts.push(openIn(asked, sales));
  if (other) {
    const left = `${sales.length ? "Os outros " : ""}${asked.money(other.paid)}`;
    parts.push(`${left} parecem ser da ${other.label}: ${other.title!.descricao}, lançada como ${other.typed}.`);
    return parts.join(" ");
  }
  if (bills.length) {
    const labels = listed(bills.map(({ label }) => label));
    parts.push(`Os ${asked.money(owedIn(bills))} que não vieram são o que tem a receber: ${labels}.`);
  }
  if (refunds.length) parts.push(`Faltam os ${asked.money(backIn(refunds))} ${returned}`);
  if (kept > 0 && counted.length) parts.push(`${asked.money(kept)} ficam como taxa.`);
  else if (kept > 0) parts.push(`Vieram ${asked.money(kept)} a menos, que ficam como taxa.`);
  if (kept < 0) parts.push(`Vieram ${asked.money(-kept)} a mais, porque a taxa foi menor.`);
  return parts.join(" ");
}

/** Sales that a card company pays, or what it has taken from the account for those that went back. */
export const ofCards: Recogniser = (asked) => {
  const payout = kindIn(asked.line) === "PIX" ? undefined : payoutBehind(asked);
  if (!payout) {
    const ahead = partAhead(asked);
    return ahead.length ? paysFromBehind(asked, ahead) : undefined;
  }
  const { sales, bills = [], refunds = [], counted = [], other, inAll, isMore } = payout;
  if (isMore) return asked.paid > owedIn(sales) ? paysMore(asked, sales) : paysPart(asked, sales);
  if (inAll) return { ...paysPart(asked, sales), agree: () => payShare(asked, payout) };
  return {
    // What hardly fits comes after what the company owes by then.
    doubt: Math.max(3, payout.doubt),
    question: questionAbout(asked, payout),
    about: [
      ...[...sales, ...bills, ...(other ? [other] : [])].map(idOf),
      ...[...refunds, ...counted].map(({ id }) => id),
    ],
    agree: () => pay(asked, payout),
  };
};

/** A sale that was typed as paid by card, though the till's count and the bank have it as Pix. */
export const typedAsCard: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  if (!isIncome || !SENT.test(wordsOf(line))) return undefined;
  const counts = countsBefore(context, line);
  const sale = openByCards(context, line, AT_ANY_TIME, around([line.data!], 1)).find(
    ({ title }) => toCents(title!.valorVendido) === paid && isCountedAs(counts, title!, "PIX"),
  );
  return (
    sale && {
      question: `${asked.money()} são o preço de ${sale.title!.descricao}, que o fechamento de caixa tem como Pix.`,
      about: [idOf(sale)],
      agree: () => pay(asked, { ...asExpected([sale]), kept: sale.owed - paid, doubt: 0 }),
    }
  );
};
