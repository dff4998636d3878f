/** Tells customers what was done in their name, at the address that is surely theirs: only they know whether it was them. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import type { Context } from "../../../core/context.ts";
import { greeting, sendMail } from "../../../core/outbox.ts";
import { addressKey } from "../../messages/shared/lastWord.ts";
import { addressesOf, authorOf, greetingName } from "./contacts.ts";

export interface News {
  subject: string;
  text: string;
}

interface Ways {
  /** As in `addressesOf`. */
  days?: number;
  /** What a guest of the online store has typed for himself. */
  guestMail?: string;
}

/**
 * Answers whether there is an address that is surely the customer's: one that the user himself has typed may be his own, so it is
 * told, and proves nothing.
 */
export function tellCustomer(
  context: Context,
  personId = "",
  newsOf: (company: string) => News,
  { days, guestMail }: Ways = {},
): boolean {
  const person = personId ? context.records(PersonSchema).find(personId) : undefined;
  const proven = person ? addressesOf(context, person, days) : [];
  const addresses =
    guestMail && !proven.some(({ to }) => addressKey(to) === addressKey(guestMail))
      ? [...proven, { to: guestMail }]
      : proven;
  const { subject, text } = newsOf(companyName(context.orgs.get(context.orgId)));
  const whole = `${greeting(greetingName(person ?? {}))}. ${text} Se não foi você, avise a empresa agora.`;
  for (const address of addresses) context.afterwards(() => sendMail(context, { ...address, subject, text: whole }));
  return addresses.some(
    ({ to, channel }) =>
      to === guestMail ||
      authorOf(context, person!, channel === "SMS" ? "phone" : "email", to) !== context.caller.user?.id,
  );
}
