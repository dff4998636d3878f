/** Whoever pays himself, though his reseller or his employer has been asked for it: the money comes off that invoice. */
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, toCents } from "../../../../src/core/money/money.ts";
import { INVOICE } from "../../titles/shared/gather.ts";
import { replacedBy } from "../../titles/shared/successors.ts";
import { titles } from "../../titles/shared/titles.ts";
import type { Recogniser } from "./asked.ts";
import { invoiceOf } from "./invoices.ts";
import { payTogether } from "./paying.ts";
import { ofSender } from "./people.ts";

/**
 * Money going out gets no proposal. For income, the first invoice that fits is proposed and later
 * ones are not looked at.
 */
export const inOthersInvoice: Recogniser = (asked) => {
  const { context, told, line, isIncome, paid } = asked;
  const value = String(fromCents(paid));
  // An invoice with less open than the line's amount could not take all of it off, so it is not
  // even fetched.
  const open = isIncome
    ? titles(context).list({
        match: { tipo: "rec", situacao: "PENDENTE", origem: INVOICE },
        conditions: [{ fieldName: "valorAberto", operator: "GTE", value }],
      })
    : [];
  for (const invoice of open) {
    const theirs = replacedBy(context, invoice).filter((part) => part.pessoaReferenciaNome);
    const own = ofSender(context, told, theirs, ({ pessoaReferenciaNome }) => pessoaReferenciaNome);
    const amounts = own.map(({ valor }) => toCents(valor));
    // The amount has to be all of the sender's parts or exactly one: with parts of 120, 80 and 50,
    // a line of 250 or 80 fits, but 200 for two of them does not.
    if (!own.length || ![addCents(amounts), ...amounts].includes(paid)) continue;
    const due = invoiceOf(invoice, dayOf(line.data!));
    return {
      question: `${own[0]!.pessoaReferenciaNome} deve ${asked.money()} pela ${due.label}, que reúne contas em nome de ${invoice.pessoaNome}. O valor é abatido dela.`,
      about: [invoice.id],
      // The parts only serve to recognise the sender; what is paid is the invoice that replaced
      // them.
      agree: () => payTogether(context, line, [due]),
    };
  }
  return undefined;
};
