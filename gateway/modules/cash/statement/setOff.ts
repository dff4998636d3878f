/** What two owe each other, and settle by one payment. */
import { listed, openIn, type Recogniser } from "./asked.ts";
import { comingTo } from "./groups.ts";
import { idOf, invoicesOf, owedIn, owedOf } from "./invoices.ts";
import { matchWithRest, payWhole } from "./paying.ts";

/** The sender has kept what is owed to him, such as an agency its commission. */
export const lessOtherWay: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  const person = invoices[0]?.person;
  const otherWay = person ? invoicesOf(context, { ...line, valor: -line.valor! }, person) : [];
  if (!otherWay.length) return undefined;
  for (const place of invoices.keys()) {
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
