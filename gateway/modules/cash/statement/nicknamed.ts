/** Sellers whom the company calls otherwise than their bank: "Beto Ramos" is Roberto there. */
import { dayOf } from "../../../../src/core/money/days.ts";
import { COMMISSION } from "../../orders/shared/commissions.ts";
import { paysAll, paysMore, type Recogniser } from "./asked.ts";
import { earnedOn, ofMonthsOver } from "./bills.ts";
import { byPerson, openInvoices, owedIn } from "./invoices.ts";
import { isFamilyNamedIn } from "./names.ts";

/** Commissions are due within so many days of the payment. */
const DUE_DAYS = 62;

/** Commissions that were paid alone or with a round wage: with these, the amount comes out to the cent, and the family's name is right. */
export const ofNicknamed: Recogniser = (asked) => {
  const { context, line, accounts, paid, pessoaId } = asked;
  if (pessoaId || accounts.length) return undefined;
  const open = openInvoices(context, line, { tipo: "pag", origem: COMMISSION }, [DUE_DAYS, DUE_DAYS]).filter(
    (one) => isFamilyNamedIn(line.descricao, one.name) && earnedOn(context, one) <= dayOf(line.data!),
  );
  return byPerson(open).flatMap((own) => {
    const fitting = [ofMonthsOver(asked, own), own].find((some) => {
      const owed = owedIn(some);
      return owed % 10_00 !== 0 && owed <= paid && (paid - owed) % 10_00 === 0;
    });
    return (fitting && (owedIn(fitting) === paid ? paysAll(asked, fitting) : paysMore(asked, fitting))) ?? [];
  });
};
