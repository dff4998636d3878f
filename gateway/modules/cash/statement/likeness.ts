/**
 * How well an open bill fits money that leaves by a bank line. The less the line tells of what the bill is for and whose it is, the nearer must its
 * amount and its day be.
 */
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { addCents, type Cents, toCents } from "../../../../src/core/money/money.ts";
import { fold } from "../../../core/filter.ts";
import { isRecurring } from "../../../../src/modules/titles/shared/recurring.ts";
import { WAGES } from "../../titles/shared/advances.ts";
import { titles } from "../../titles/shared/titles.ts";
import { isBoleto } from "../shared/statementLines.ts";
import { usualPlaces } from "../shared/usualPlaces.ts";
import type { Asked } from "./asked.ts";
import { idOf, type Invoice, owedIn } from "./invoices.ts";
import { billsIn, isNoBill, namesNobody, PAYS_BILLS } from "./names.ts";
import { knownIn, usuallyFor } from "./people.ts";
import { AGAIN_DAYS, dayNumber } from "./reach.ts";

/** What the bill is for. Its account of the chart is often missing. */
function kindsOf({ title, name }: Invoice): RegExp[] {
  const told = billsIn(`${title!.descricao} ${name}`);
  return told.length ? told : billsIn(title!.planoContaNome);
}

/** Whether it is for wages, which are paid in parts, and not for what they cost in taxes. */
export const isOfWages = (bill: Invoice): boolean => kindsOf(bill).join() === String(WAGES);

/** Whether nothing tells what it is for. */
export const isOfAnything = (bill: Invoice): boolean => !kindsOf(bill).length;

/** Whether the bill is for one of these, such as taxes. */
export const isFor = (kinds: readonly RegExp[], bill: Invoice): boolean =>
  kindsOf(bill).some((kind) => kinds.includes(kind));

/** What the line tells of its bill, with the account of the chart that the user has chosen, or its words had before. */
export function toldBy(asked: Asked) {
  const { context, line, accounts, sender } = asked;
  const usual = usualPlaces(context, false).planoContaId;
  const [last] = usuallyFor(context, line);
  const planoContaId = asked.planoContaId || last?.planoContaId;
  const account = planoContaId ? context.records(PlanoContaSchema).find(planoContaId) : undefined;
  const [own, chosen] = [billsIn(line.descricao), billsIn(account?.nome)];
  const both = own.filter((kind) => chosen.includes(kind));
  return {
    asked,
    kinds: [both, chosen, own].find(({ length }) => length) ?? [],
    /** What these words have paid before, such as the rent. */
    before: titles(context).find((last?.source === "TITULO" && last.sourceId) || ""),
    /** Whatever has no account of its own stands in the usual one, which tells nothing. */
    account: account?.id === usual ? undefined : account,
    usual,
    people: knownIn(context, [sender])[0]!,
    /** The bills of whom it names, or of all who share what it tells of a name. */
    own: new Set(accounts.flat().map(idOf)),
    paysBills: PAYS_BILLS.test(fold(line.descricao ?? "")),
  };
}
export type Told = ReturnType<typeof toldBy>;

/** So strange is a bill of which the line tells something else. */
export const STRANGE = 40;

/** How little the line tells of the bill, in percent by which their amounts may differ less. */
export function strangeness(told: Told, bill: Invoice): number {
  const { asked, kinds, account, usual, people, own, paysBills, before } = told;
  const isSameAgain =
    before?.descricao === bill.title!.descricao && (before?.pessoaNome || "") === (bill.title!.pessoaNome || "");
  if (own.has(idOf(bill)) || isSameAgain) return 0;
  const isSame = isFor(kinds, bill);
  if (isNoBill(asked.line.descricao) || (people.length && (bill.name || !isSame))) return STRANGE;
  if (isSame) return 0;
  if (namesNobody(asked.line.descricao ?? "") && !asked.planoContaId && !paysBills) return 25;
  const { planoContaId } = bill.title!;
  if (account && account.id === planoContaId) return bill.name ? 20 : 15;
  if (account && (account.tipo !== "D" || planoContaId !== usual)) return STRANGE;
  if (isOfAnything(bill) && !(bill.name && kinds.length)) return kinds.length ? 30 : 20;
  // Such as the rent, of which nobody has said whose it is.
  const isEachMonths = !bill.name && isRecurring(bill.title!);
  return (paysBills || isEachMonths) && !kinds.length ? 30 : STRANGE;
}

export const daysLate = ({ line }: Asked, { due }: Invoice): number => dayNumber(line.data) - dayNumber(due);

/** Whether the bill is paid to the cent or in parts, and is not measured anew each month. */
const isFixed = (bill: Invoice): boolean => isOfWages(bill) || (Boolean(bill.name) && isOfAnything(bill));

/** So much less, in percent, is a discount, and no part of a bill. */
const MOST_LESS = 5;

/** So much more still pays a bill whose supplier the line names on its very day: he has charged more than was agreed. */
const MOST_OTHERWISE = 10;

/** So much less pays his boleto on that day: some of the goods hadn't come, or were withered. Of a Pix, the rest is still owed. */
const MOST_SPOILT = 20;

/** Boletos that are due on a day without banks are paid on the next one. */
const ON_ITS_DAY = 3;

/** So much more, in percent, costs a bill that isn't late, such as with the fee for its boleto. */
const MOST_MORE = 1;

/** So much of somebody's wage is kept at most, for his insurance, taxes and bus fares. */
const MOST_KEPT = 20;

/** With more doubt than this, a bill is not asked about. */
export const MOST_DOUBT = 55;

/** Bills are paid so many days before they are due at most, such as for a discount. */
export const EARLY = 7;

/** How doubtful it is that these bills are paid with so much more, or less, in percent. */
function doubtOfDifference(
  bills: readonly Invoice[],
  more: number,
  days: number,
  most: { less: number; more: number },
): number {
  if (more === 0) return 0;
  const isAnyFixed = bills.some(isFixed);
  if (isAnyFixed && (more < -most.less || (more > most.more && days <= 0 && !bills.some(isOfWages)))) return 115;
  if (!isAnyFixed || bills.every(isOfWages)) return 15 + Math.abs(more);
  // Who pays late pays interest, and who pays early may have a discount.
  return 15 + Math.abs(more) * (more > 0 === days > 0 ? 2 : 4);
}

/** Whether it is the bill's own amount, of which a part was paid before: a boleto is paid whole, so that part was for something else. */
const isWholeAgain = ([bill, ...others]: readonly Invoice[], paid: Cents): boolean =>
  !others.length && bill!.owed < paid && toCents(bill!.title!.valor) === paid;

/** How doubtful it is that the line pays just these bills. */
export function doubtIn(told: Told, bills: readonly Invoice[]): number {
  const isOnesWage = bills.every((bill) => bill.name && isOfWages(bill));
  const missing = owedIn(bills) - told.asked.paid;
  // That is reckoned by the whole wage, though he may have had a part of it in advance.
  const whole = isOnesWage && missing > 0 ? addCents(bills.map(({ title }) => toCents(title!.valor))) : owedIn(bills);
  const more = isWholeAgain(bills, told.asked.paid) ? 0 : (-missing * 100) / whole;
  // What lacks a whole bill pays one less.
  const isOneLess = bills.length > 1 && bills.some(({ owed }) => missing >= owed);
  if (isOneLess || Math.abs(more) > MOST_DOUBT) return Infinity;
  const days = daysLate(told.asked, bills[0]!);
  const strange = Math.max(...bills.map((bill) => strangeness(told, bill)));
  const isExpected = !strange && days >= 0 && days <= ON_ITS_DAY;
  const mostLess = isExpected && isBoleto(told.asked.line.descricao) ? MOST_SPOILT : MOST_LESS;
  const difference = doubtOfDifference(bills, more, days, {
    less: isOnesWage ? MOST_KEPT : mostLess,
    more: isExpected ? MOST_OTHERWISE : MOST_MORE,
  });
  // Whoever isn't named is hardly paid long before the day.
  const perDay = strange && days < -EARLY ? 3 : 0.5;
  return strange + difference + Math.min(AGAIN_DAYS, Math.abs(days)) * perDay;
}
