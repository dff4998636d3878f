/** Tells customers when the staff pays with their credit: anybody can sell in their name, and only they know who has bought. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayText } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { sendMail, shortGreeting } from "../../../core/outbox.ts";
import { greetingName, provenAddress } from "../../people/shared/contacts.ts";
import { tellUnseenCredit } from "./firstCredit.ts";

interface News {
  subject: string;
  text: string;
}

/** Writes to a customer what the staff has done in his name, and answers whether it could. Nobody is told what he does himself. */
function tell(context: Context, person: PersonJson | undefined, newsOf: (company: string) => News): boolean {
  const email = person && provenAddress(context, person, "email");
  const to = email || (person && provenAddress(context, person, "phone"));
  if (!context.caller.user || !to) return false;
  const { subject, text } = newsOf(companyName(context.orgs.get(context.orgId)));
  const whole = `${shortGreeting(greetingName(person))}. ${text} Se não foi você, avise a empresa agora.`;
  context.afterwards(() => sendMail(context, { ...(!email && { channel: "SMS" }), to, subject, text: whole }));
  return true;
}

const personOf = (context: Context, id: string) => context.records(PersonSchema).find(id);

/** `credit` as he reads it: "do seu cashback". */
export function tellCreditUsed(context: Context, personId: string, credit: string, amount: Cents, left: unknown): void {
  const used = formataDinheiro(fromCents(amount));
  tell(context, personOf(context, personId), (company) => ({
    subject: `Seu crédito em ${company} foi usado`,
    text: `Um pagamento em ${company} usou ${used} ${credit}. Restam ${formataDinheiro(Number(left ?? 0))}.`,
  }));
}

export const tellLetterCancelled = (context: Context, personId: string, amount: Cents): void =>
  void tell(context, personOf(context, personId), (company) => ({
    subject: `Sua carta de crédito em ${company} foi cancelada`,
    text: `${company} cancelou a devolução que deu a você ${formataDinheiro(fromCents(amount))} em crédito.`,
  }));

/** `hasBill`: he reads what he owes in a collected invoice. */
export function tellBoughtOnCredit(
  context: Context,
  personId: string,
  amount: Cents,
  firstDue: Day,
  hasBill: boolean,
): void {
  const person = personOf(context, personId);
  if (!person) return;
  const price = formataDinheiro(fromCents(amount));
  const news = (company: string) => ({
    subject: `Compra a prazo em ${company}`,
    text: `${company} registrou no seu nome uma compra a prazo de ${price}, a pagar a partir de ${dayText(firstDue)}.`,
  });
  tellUnseenCredit(context, person, amount, hasBill || tell(context, person, news));
}
