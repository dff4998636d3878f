/** What two owe each other, and settle by one payment. */
import { type Asked, fineLeft, listed, openIn, type Recogniser, type SameMoney } from "./asked.ts";
import { comingTo } from "../shared/sums.ts";
import { byPerson, idOf, type Invoice, invoicesOf, openInvoices, owedIn, owedOf, withoutFine } from "./invoices.ts";
import { matchWithRest, payWhole } from "./paying.ts";
import { NEAR } from "./reach.ts";

function settledWith(asked: Asked, invoices: readonly Invoice[]): SameMoney | undefined {
  const { context, line, isIncome, paid } = asked;
  const person = invoices[0]?.person;
  const otherWay = person ? invoicesOf(context, { ...line, valor: -line.valor! }, person) : [];
  if (!otherWay.length) return undefined;
  // Those that are due first; or one alone, such as a boleto whose line is read before that of the one before it.
  const together = invoices.map((_, place) => invoices.slice(0, place + 1));
  const likely = [...together, ...invoices.slice(1).map((one) => [one])];
  // Who settles late leaves out the fine, as everybody does.
  for (const owing of [...likely, ...likely.map((own) => own.map(withoutFine))]) {
    const kept = owedIn(owing) - paid;
    const settled = kept > 0 && comingTo(kept, otherWay, owedOf);
    if (!settled) continue;
    const labels = listed(settled.map(({ label }) => label));
    const what = isIncome ? "não vieram são o que tem a receber" : "não saíram são o que deve";
    return {
      question: `${openIn(asked, owing)} Os ${asked.money(kept)} que ${what}: ${labels}.${fineLeft(asked, owing)}`,
      about: [...owing, ...settled].map(idOf),
      agree: () => matchWithRest(context, line, payWhole(context, line, [...owing, ...settled]), []),
    };
  }
  return undefined;
}

/** Few banks name the supplier of a boleto, from which he has taken what he owes for goods that went back. */
const nearBills = ({ context, line, isIncome, paid }: Asked): readonly Invoice[][] =>
  isIncome
    ? []
    : byPerson(openInvoices(context, line, { tipo: "pag" }, [NEAR.title, NEAR.title])).map((bills) =>
        bills.filter(({ person, owed }) => person && owed > paid),
      );

/** The sender has kept what is owed to him, such as an agency its commission. */
export const lessOtherWay: Recogniser = (asked) => {
  const accounts = asked.invoices.length ? [asked.invoices] : nearBills(asked);
  for (const account of accounts) {
    const settled = settledWith(asked, account);
    if (settled) return settled;
  }
  return undefined;
};
