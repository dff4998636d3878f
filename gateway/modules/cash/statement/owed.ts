/** Debts that a bank line may have paid. */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, type Cents } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import { openStates } from "../../billing/shared/validity.ts";
import { oweReturned, returnedOff } from "../../nfe/shared/supplierCredits.ts";
import { COMMISSION } from "../../orders/shared/commissions.ts";
import { titles } from "../../titles/shared/titles.ts";
import { type Asked, listed, onDay, openIn, type Recogniser, type SameMoney } from "./asked.ts";
import { dueFirst } from "./counterparts.ts";
import { comingTo } from "./groups.ts";
import {
  earliestOf,
  idOf,
  inFull,
  type Invoice,
  invoiceOf,
  invoicesOf,
  lateBills,
  owedIn,
  owedOf,
  withoutFine,
} from "./invoices.ts";
import { letterFor, matchWithRest, payTogether, payWhole } from "./paying.ts";
import { owedByNamedCards } from "./payouts.ts";
import { isFamilyNamedIn, sendersAmong } from "./names.ts";
import { knownPeople, namesSomebody, ofSender } from "./people.ts";
import type { Counterpart } from "./singles.ts";
import { WIDE } from "./reach.ts";

const paysTitle = (asked: Asked, proposal: SugestaoJson): SameMoney => ({
  question: `${asked.money()} estão em aberto na ${proposal.descricao?.replace(/^C/, "c")} (vence em ${onDay(proposal.data)}).`,
  about: [proposal.contaId],
  agree: () => asked.match(proposal),
});

/** Some pay months late: then the line has to name them, and nobody else who shares their first name. */
function farTitle(asked: Asked): Counterpart[] {
  const { context, told, sender } = asked;
  const named = ofSender(context, told, knownPeople(context, [sender]), (name) => name);
  return named.length ? asked.dueWithin(WIDE.title, named).slice(0, 1) : [];
}

/** A title of this amount that the line's sender may owe. */
export const ownTitle: Recogniser = (asked) => {
  const { context, told, due, payers } = asked;
  const isSender = sendersAmong([...due.map(({ person }) => person), ...payers])(asked.sender);
  const near = due.filter(({ person }) => isSender(person));
  return [...Map.groupBy(near.length ? near : farTitle(asked), ({ person }) => person).values()].map(([title]) =>
    paysTitle(asked, dueFirst(context, title!.proposal, told)),
  );
};

/** The day of the sale that brought a commission, which may be due weeks later. */
const earnedOn = ({ title, due }: Invoice): Day => [dayOf(title!.createdAt ?? due!), dayOf(due!)].toSorted()[0]!;

/** What comes to an amount: all commissions until some day, perhaps with other debts, such as a wage; or else any of these. */
function settledBy(paid: Cents, open: readonly Invoice[]): readonly Invoice[] | undefined {
  const isCommission = ({ title }: Invoice) => title?.origem === COMMISSION;
  const others = open.filter((one) => !isCommission(one));
  const byDay = Map.groupBy(open.filter(isCommission), earnedOn);
  const days = [...byDay.keys()].toSorted().map((day) => byDay.get(day)!);
  for (const place of days.keys()) {
    const earned = days.slice(0, place + 1).flat();
    const left = paid - owedIn(earned);
    const rest = left >= 0 && comingTo(left, others, owedOf);
    if (rest) return [...earned, ...rest];
  }
  return comingTo(paid, open, owedOf);
}

/** Who pays late often leaves out fine and interest. */
const without = (asked: Asked, fine: Cents): string =>
  fine > 0 ? `, sem ${asked.money(fine)} de multa e juros, que deixam de ser cobrados` : "";

/** Debts and sales of the line's sender that come to this amount. */
export const ownSum: Recogniser = (asked) => {
  const { invoices, paid } = asked;
  const ways = [invoices, invoices.map(inFull), invoices.map((one) => (one.sale ? withoutFine(one) : one))];
  const fitting = ways.reduce<readonly Invoice[] | undefined>((found, way) => found ?? settledBy(paid, way), undefined);
  if (!fitting) return undefined;
  const whole = earliestOf(fitting, invoices);
  const sold = whole.filter(({ sale }) => sale);
  const forgiven = owedIn(invoices.filter(({ sale }) => sold.some((one) => one.sale === sale))) - owedIn(sold);
  const sum = {
    question: `${asked.money()} faltam em ${listed(whole.map(({ label }) => label))}, de ${whole[0]!.name}${without(asked, forgiven)}.`,
    about: whole.map(idOf),
    agree: () => payTogether(asked.context, asked.line, whole),
  };
  // People pay in order. Among many small debts, such as commissions, others come to any amount by chance.
  const isInOrder = whole.every((one) => invoices.slice(0, whole.length).some((first) => idOf(first) === idOf(one)));
  return isInOrder ? sum : [lessOtherWay(asked) ?? [], sum].flat();
};

/** The sender has kept what is owed to him, such as an agency its commission. */
export const lessOtherWay: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  const person = invoices[0]?.person;
  const otherWay = person ? invoicesOf(context, { ...line, valor: -line.valor! }, person) : [];
  for (const place of otherWay.length ? invoices.keys() : []) {
    const owing = invoices.slice(0, place + 1);
    const kept = owedIn(owing) - paid;
    const settled = kept > 0 && comingTo(kept, otherWay, owedOf);
    if (!settled) continue;
    const labels = listed(settled.map(({ label }) => label));
    const what = isIncome ? "não vieram são o que tem a receber" : "não saíram são o que deve";
    return {
      question: `${openIn(asked, owing)} Os ${asked.money(kept)} que ${what}: ${labels}.`,
      about: [...owing, ...settled].map(idOf),
      agree: () => matchWithRest(context, line, payWhole(context, line, [...owing, ...settled]), []),
    };
  }
  return undefined;
};

/** A bill that was paid late, with a fine and interest. */
export const billWithInterest: Recogniser = (asked) => {
  const { context, line, told, invoices, paid } = asked;
  return lateBills(context, told, invoices).map((bill) => ({
    question:
      `${bill.name || "Alguém"} tem ${asked.money(bill.owed)} a receber pela ${bill.label}.` +
      ` Os outros ${asked.money(paid - bill.owed)} ficam como juros.`,
    about: [idOf(bill)],
    agree: () => payTogether(context, line, [{ ...bill, owed: paid }]),
  }));
};

/** A supplier's boleto that was paid whole, though some of its goods had gone back. */
export const billWithReturned: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  if (isIncome) return undefined;
  const bill = invoices.find(({ title, owed }) => title && paid > owed && paid - owed === returnedOff(context, title));
  return (
    bill && {
      question:
        `${bill.name} tem ${asked.money(bill.owed)} a receber pela ${bill.label}.` +
        ` Os outros ${asked.money(paid - bill.owed)} são de mercadorias devolvidas, e ficam a receber do fornecedor.`,
      about: [idOf(bill)],
      agree: () => payTogether(context, line, [invoiceOf(oweReturned(context, bill.title!), dayOf(line.data!))]),
    }
  );
};

/** These debts, those last that wait for a boleto: until its day, people pay it at their bank, and not by a transfer. */
function boletosLast({ context, line, isIncome }: Asked, invoices: readonly Invoice[]): readonly Invoice[] {
  const titleIds = isIncome ? invoices.flatMap(({ title }) => title?.id ?? []) : [];
  const slips = titleIds.length
    ? context.records(BoletoSchema).list({ match: { contaId: titleIds, situacao: openStates } })
    : [];
  const awaited = new Set(
    slips.filter(({ vencimento }) => dayOf(vencimento!) >= dayOf(line.data!)).map(({ contaId }) => contaId),
  );
  const isAwaited = ({ title }: Invoice) => awaited.has(title?.id);
  return [...invoices.filter((one) => !isAwaited(one)), ...invoices.filter(isAwaited)];
}

/** Who is paid his commissions with something else, such as a wage, gets those of the months that are over. */
export function ofMonthsOver({ data }: ExtratoLancamentoJson, open: readonly Invoice[]): readonly Invoice[] {
  const monthOf = (day = "") => dayOf(day).slice(0, 7);
  const earned = open.filter(({ title }) => title?.origem === COMMISSION);
  const latest = earned.filter((one) => monthOf(earnedOn(one)) >= monthOf(data));
  return latest.length < earned.length ? open.filter((one) => !latest.includes(one)) : open;
}

/** A bill that was typed before it came, such as that for energy, costs so much less at most, in percent. */
const MOST_LESS = 10;

/** Less than the line's sender owes, or more. */
export const otherAmount: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  const all = isIncome && !invoices.length ? owedByNamedCards(context, line) : invoices;
  const owing = paid > owedIn(all) ? ofMonthsOver(line, all) : all;
  const [first] = owing;
  if (!first) return undefined;
  const more = paid - owedIn(owing);
  const about = owing.map(idOf);
  const open = openIn(asked, owing);
  if (more <= 0) {
    const inOrder = boletosLast(asked, owing);
    const aside = inOrder.every((one, place) => one === owing[place]) ? "" : " fora dos boletos a vencer";
    const part = {
      question: `${open} ${asked.money()} pagam ${more ? `o que vence primeiro${aside}, e o resto continua em aberto` : "tudo"}.`,
      about,
      agree: () => payTogether(context, line, inOrder),
    };
    const isLittleLess = more && !isIncome && owing.length === 1 && -more <= percentOf(first.owed, MOST_LESS);
    if (!isLittleLess) return part;
    const whole = {
      question: `${open} ${asked.money()} pagam tudo, e os ${asked.money(-more)} a menos deixam de ser devidos.`,
      about,
      agree: () => payTogether(context, line, [{ ...first, owed: paid, isWhole: true }]),
    };
    return [whole, part];
  }
  const { person, title } = first;
  if (!isIncome || !person || (title && isOperators(title)))
    return {
      question: `${open} Os outros ${asked.money(more)} são lançados como você descreveu.`,
      about,
      agree: (said) => payTogether(context, line, owing, said),
    };
  return {
    question: `${open} ${asked.money(more)} vieram a mais, e ficam como crédito do cliente.`,
    about,
    agree() {
      const letter = titles(context).get(letterFor(context, person, fromCents(more), "Pago a mais"));
      payTogether(context, line, [...owing, invoiceOf(letter, dayOf(line.data!))]);
    },
  };
};

/** A debt of just this amount, of somebody for whom the line's sender may pay. */
const owedBy =
  (isWhose: (asked: Asked, name?: string) => boolean): Recogniser =>
  (asked) =>
    asked.due.filter(({ person }) => isWhose(asked, person)).map(({ proposal }) => paysTitle(asked, proposal));

/** One in the sender's family: that is likelier than a part of what he owes himself. */
export const familysDebt = owedBy(({ sender }, name) => isFamilyNamedIn(sender, name));

/** Whosever it is, if the line names nobody who is known. */
export const strangersDebt: Recogniser = (asked) =>
  namesSomebody(asked.context, asked.sender) ? undefined : anybodysDebt(asked);

/** Whosever it is: friends pay for each other. */
export const anybodysDebt = owedBy(() => true);
