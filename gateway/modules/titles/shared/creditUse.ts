/** Tells customers when the staff pays with their credit: anybody can sell in their name, and only they know who has bought. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { sendMail, shortGreeting } from "../../../core/outbox.ts";
import { greetingName, provenAddress } from "../../people/shared/contacts.ts";

/** `credit` as he reads it: "do seu cashback". */
export function tellCreditUsed(context: Context, personId: string, credit: string, amount: Cents, left: unknown): void {
  const person = context.caller.user ? context.records(PersonSchema).find(personId) : undefined;
  const to = person && provenAddress(context, person, "email");
  if (!to) return;
  const company = companyName(context.orgs.get(context.orgId));
  const used = formataDinheiro(fromCents(amount));
  const text = `${shortGreeting(greetingName(person))}. Um pagamento em ${company} usou ${used} ${credit}. Restam ${formataDinheiro(Number(left ?? 0))}. Se não foi você, avise a empresa agora.`;
  context.afterwards(() => sendMail(context, { to, subject: `Seu crédito em ${company} foi usado`, text }));
}
