/** Tells customers when the staff pays with their credit: anybody can sell in their name, and only they know who has bought. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayText } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { tellCustomer, type News } from "../../people/shared/customerNews.ts";
import { type Bought, tellUnseenCredit } from "./firstCredit.ts";

/** Nobody is told what he does himself. */
const tell = (context: Context, personId: string, newsOf: (company: string) => News, days?: number): boolean =>
  Boolean(context.caller.user) && tellCustomer(context, personId, newsOf, { days });

/** Answers whether he has an address. `credit` as he reads it: "do seu cashback". */
export function tellCreditUsed(
  context: Context,
  personId: string,
  credit: string,
  amount: Cents,
  left: unknown,
): boolean {
  const used = formataDinheiro(fromCents(amount));
  const news = (company: string) => ({
    subject: `Seu crédito em ${company} foi usado`,
    text: `Um pagamento em ${company} usou ${used} ${credit}. Restam ${formataDinheiro(Number(left ?? 0))}.`,
  });
  return tell(context, personId, news, Infinity);
}

export const tellLetterCancelled = (context: Context, personId: string, amount: Cents): void =>
  void tell(context, personId, (company) => ({
    subject: `Sua carta de crédito em ${company} foi cancelada`,
    text: `${company} cancelou a devolução que deu a você ${formataDinheiro(fromCents(amount))} em crédito.`,
  }));

/** `hasBill`: he reads what he owes in a collected invoice. */
export function tellBoughtOnCredit(
  context: Context,
  personId: string,
  bought: Bought,
  firstDue: Day,
  hasBill: boolean,
): void {
  const person = context.records(PersonSchema).find(personId);
  if (!person) return;
  const price = formataDinheiro(fromCents(bought.amount));
  const news = (company: string) => ({
    subject: `Compra a prazo em ${company}`,
    text: `${company} registrou no seu nome uma compra a prazo de ${price}, a pagar a partir de ${dayText(firstDue)}.`,
  });
  tellUnseenCredit(context, person, bought, hasBill || tell(context, personId, news));
}
