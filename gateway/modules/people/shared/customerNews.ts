/** Tells customers what was done in their name, at the address that is surely theirs: only they know whether it was them. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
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
 * Whether an address is somebody else's than the user's: he may have typed his own into the record, or have made it from home as a
 * visitor, before the customer ever came. Who has bought by himself is real.
 */
function isOthers(context: Context, person: PersonJson, { to, channel }: { to: string; channel?: "SMS" }): boolean {
  const author = authorOf(context, person, channel ? "phone" : "email", to);
  const ownPurchase = { match: { "pessoa.id": person.id, userId: "" } };
  return author ? author !== context.caller.user?.id : context.records(PedidoSchema).exists(ownPurchase);
}

/** Answers whether there is an address that is surely the customer's. Others are told as well, and prove nothing. */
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
  const { subject, text } = newsOf(companyName(context.orgs.find(context.orgId)));
  const whole = `${greeting(greetingName(person ?? {}))}. ${text} Se não foi você, avise a empresa agora.`;
  for (const address of addresses) context.afterwards(() => sendMail(context, { ...address, subject, text: whole }));
  return addresses.some((address) => address.to === guestMail || isOthers(context, person!, address));
}
