/** Planned bills, such as wages and energy, that the bank's lines pay otherwise than they were entered. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText } from "../../../../src/core/format/numbers.ts";
import { percentOf } from "../../../../src/core/money/money.ts";
import { fold } from "../../../core/filter.ts";
import { isRecurring } from "../../titles/shared/titles.ts";
import { amountOf, GROUP_DAYS, usuallyFor } from "../shared/statementLines.ts";
import { listed, onDay, openIn, type Asked, type Recogniser } from "./asked.ts";
import { comingTo, mostOf } from "./groups.ts";
import { openBeside } from "./groupsAround.ts";
import { idOf, openInvoices, owedIn, owedOf } from "./invoices.ts";
import { ofMonthsOver } from "./owed.ts";
import { payTogether } from "./paying.ts";
import { knownIn, namesSomebody } from "./people.ts";
import { NEAR } from "./reach.ts";

/** So much more or less than planned a bill comes to at most, in percent. */
const MOST_OFF_PLAN = 50;

/** A bill of nobody in particular that lines of one day pay together, such as everybody's wages in one sum. */
export const billInParts: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  const others = isIncome ? [] : openBeside(context, line);
  if (!others.length) return undefined;
  const bills = openInvoices(context, line, { tipo: "pag" }, [NEAR.title, NEAR.title]);
  return bills.flatMap((bill) => {
    const own = bill.person || bill.owed <= paid ? [] : mostOf(bill.owed, [line, ...others], amountOf);
    if (!own.includes(line)) return [];
    const lines = countText(own.length - 1, "outra saída", "outras saídas");
    return {
      question: `${asked.money(bill.owed)} estão em aberto na ${bill.label}: ${bill.title!.descricao}. Esta linha e ${lines} do mesmo dia pagam tudo.`,
      about: [idOf(bill)],
      agree() {
        for (const one of own) payTogether(context, one, [{ ...bill, owed: amountOf(one) }]);
      },
    };
  });
};

/** How the bill for everybody's wages is entered. */
const WAGES = /\b(salarios?|ordenados?|folha)\b/;

const isEmployees = ({ context, sender }: Asked): boolean =>
  context
    .records(PersonSchema)
    .list({ match: { name: knownIn(context, [sender])[0]! } })
    .some(({ tags }) => tags?.some(({ value }) => value === "employee"));

/** Somebody's own wage out of the bill for everybody's, alone or with his commissions. */
export const wageOfOne: Recogniser = (asked) => {
  const { context, line, isIncome, paid, invoices } = asked;
  if (isIncome || invoices.some(({ owed }) => owed === paid)) return undefined;
  const bill = openInvoices(context, line, { tipo: "pag" }, [NEAR.title, NEAR.title]).find(
    ({ person, title }) => !person && WAGES.test(fold(`${title!.descricao} ${title!.planoContaNome}`)),
  );
  if (!bill || !isEmployees(asked)) return undefined;
  // With the commissions of the months that are over, with all until today, or without any.
  const ways = new Map([ofMonthsOver(line, invoices), invoices, []].map((others) => [others.length, others]));
  return [...ways.values()].flatMap((others) => {
    const wage = paid - owedIn(others);
    if (wage <= 0 || wage > bill.owed) return [];
    const what = others.length ? `${openIn(asked, others)} Os outros ${asked.money(wage)}` : asked.money();
    return {
      question: `${what} pagam uma parte da ${bill.label}: ${bill.title!.descricao}.`,
      about: [...others, bill].map(idOf),
      agree: () => payTogether(context, line, [...others, { ...bill, owed: wage }]),
    };
  });
};

/** Several such bills that were paid at once, such as what a month's wages cost in taxes. */
export const billsTogether: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  const due = isIncome ? [] : openInvoices(context, line, { tipo: "pag" }, [GROUP_DAYS, GROUP_DAYS]);
  const bills = comingTo(
    paid,
    due.filter(({ person }) => !person),
    owedOf,
  );
  if (!bills || bills.length < 2) return undefined;
  return {
    question: `${asked.money()} estão em aberto em ${listed(bills.map(({ label, title }) => `${title!.descricao} (${label})`))}.`,
    about: bills.map(idOf),
    agree: () => payTogether(context, line, bills),
  };
};

/** As banks call bills that they take from the account by themselves: most are for what is measured, such as energy. */
const AUTOMATIC = /\bdeb\w* aut/;

/**
 * A bill that was planned with about this amount, such as the energy of each month: in the account of the chart that the user has chosen, or what is
 * due when the bank takes one by itself. It may name its supplier otherwise than the bank.
 */
export const plannedBill: Recogniser = (asked) => {
  const { context, line, isIncome, paid, sender } = asked;
  if (isIncome || namesSomebody(context, sender)) return undefined;
  const planoContaId = asked.planoContaId || usuallyFor(context, line)?.planoContaId;
  const bills = [
    ...(planoContaId ? openInvoices(context, line, { tipo: "pag", planoContaId }, [NEAR.title, NEAR.title]) : []),
    ...(AUTOMATIC.test(fold(line.descricao ?? ""))
      ? openInvoices(context, line, { tipo: "pag" }, [GROUP_DAYS, GROUP_DAYS])
      : []),
  ];
  const bill = bills.find(
    ({ person, title, owed }) =>
      (!person || isRecurring(title!.periodicidade)) &&
      owed !== paid &&
      Math.abs(owed - paid) <= percentOf(owed, MOST_OFF_PLAN),
  );
  if (!bill) return undefined;
  const { owed, label, title, due } = bill;
  const rest =
    paid > owed
      ? ` Os outros ${asked.money(paid - owed)} são lançados como você descreveu.`
      : ` Os ${asked.money(owed - paid)} a menos deixam de ser devidos.`;
  return {
    question: `${asked.money(owed)} estão em aberto na ${label}: ${title!.descricao} (vence em ${onDay(due)}).${rest}`,
    about: [idOf(bill)],
    agree: (said) => payTogether(context, line, [{ ...bill, owed: Math.min(owed, paid), isWhole: true }], said),
  };
};
