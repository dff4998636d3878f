/** Tells customers what was done in their name, at the address that is surely theirs: only they know whether it was them. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import type { Context } from "../../../core/context.ts";
import { sendMail, shortGreeting } from "../../../core/outbox.ts";
import { greetingName, provenAddress } from "./contacts.ts";

export interface News {
  subject: string;
  text: string;
}

/** Answers whether there is an address that proves him. */
export function tellCustomer(context: Context, personId = "", newsOf: (company: string) => News): boolean {
  const person = personId ? context.records(PersonSchema).find(personId) : undefined;
  const email = person && provenAddress(context, person, "email");
  const to = email || (person && provenAddress(context, person, "phone"));
  if (!to) return false;
  const { subject, text } = newsOf(companyName(context.orgs.get(context.orgId)));
  const whole = `${shortGreeting(greetingName(person))}. ${text} Se não foi você, avise a empresa agora.`;
  context.afterwards(() => sendMail(context, { ...(!email && { channel: "SMS" }), to, subject, text: whole }));
  return true;
}
