/** Tells customers what was done in their name, at the address that is surely theirs: only they know whether it was them. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import type { Context } from "../../../core/context.ts";
import { sendMail, shortGreeting } from "../../../core/outbox.ts";
import { addressesOf, greetingName } from "./contacts.ts";

export interface News {
  subject: string;
  text: string;
}

/** Answers whether there is an address that proves him. `days` as in `addressesOf`. */
export function tellCustomer(
  context: Context,
  personId = "",
  newsOf: (company: string) => News,
  days?: number,
): boolean {
  const person = personId ? context.records(PersonSchema).find(personId) : undefined;
  const addresses = person ? addressesOf(context, person, days) : [];
  const { subject, text } = newsOf(companyName(context.orgs.get(context.orgId)));
  const whole = `${shortGreeting(greetingName(person ?? {}))}. ${text} Se não foi você, avise a empresa agora.`;
  for (const address of addresses) context.afterwards(() => sendMail(context, { ...address, subject, text: whole }));
  return addresses.length > 0;
}
