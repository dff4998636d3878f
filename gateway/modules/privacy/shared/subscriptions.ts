/** Unsubscribed e-mail addresses and numbers. A link at the end of each mailing leads to the page for it. */
import type { SubscriptionJson } from "#schema/privacy/privacy_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { makeLink, openLink } from "../../../core/access/links.ts";
import { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import type { Store } from "../../../core/store.ts";
import { addressKey } from "../../messages/shared/lastWord.ts";

const REFUSALS = "gateway.MailingRefusal";
const PURPOSE = "mailing";

const keyOf = addressKey;

/** Path of the unsubscribe page, valid as long as the message is kept. It includes the mailing, to show which one made people leave. */
export function unsubscribePath(context: Context, address: string, campaignId = ""): string {
  const email = keyOf(address);
  const data = campaignId ? { email, campaignId } : { email };
  return `/descadastro?token=${makeLink(context, PURPOSE, data, { days: Infinity, same: [email, campaignId].filter(Boolean).join(" ") })}`;
}

interface MailingRefusal {
  reason: string;
  at: string;
  /** Earlier times at which the address was unsubscribed. */
  earlier?: string[];
  campaignId?: string;
  /** Unsubscribed by the staff, who can undo it. */
  byStaff?: boolean;
}

export const refusalOf = ({ store, orgId }: Context, email: string): MailingRefusal | undefined =>
  store.get(REFUSALS, orgId, keyOf(email))?.data as unknown as MailingRefusal | undefined;

/** Whether an address has unsubscribed from mailings; messages on the customer's own orders and accounts are still sent. */
export const refusesMailings = (context: Context, email: string): boolean => Boolean(refusalOf(context, email));

/** All unsubscribed addresses, with the mailing that led to it. */
export const refusals = ({ store, orgId }: Context): (MailingRefusal & { email: string })[] =>
  store.list(REFUSALS, orgId).map(({ id, data }) => ({ ...(data as unknown as MailingRefusal), email: id }));

type Follower = (company: Context, email: string, change: { before?: MailingRefusal; now?: MailingRefusal }) => void;
const followers: Follower[] = [];
export const followRefusals = (follower: Follower): void => void followers.push(follower);

export interface Reader {
  company: Context;
  /** E-mail address or phone number. */
  email: string;
  campaignId?: string;
  byStaff?: boolean;
}

export function readerOf(store: Store, token: string): Reader {
  const { context, data } = openLink<{ email: string; campaignId?: string }>(store, PURPOSE, token);
  return { company: context, ...data };
}

export function setSubscription(
  { company, email: address, campaignId, byStaff }: Reader,
  subscribed: boolean,
  reason = "",
): void {
  const { store, orgId } = company;
  const email = keyOf(address);
  store.transaction(() => {
    const before = refusalOf(company, email);
    const now = subscribed
      ? undefined
      : {
          reason,
          at: new Date().toISOString(),
          earlier: before && [...(before.earlier ?? []), before.at].slice(-10),
          campaignId: campaignId ?? before?.campaignId,
          byStaff,
        };
    if (now) store.put(REFUSALS, orgId, { id: email, data: now as unknown as JsonObject });
    else store.remove(REFUSALS, orgId, email);
    followers.forEach((follow) => follow(company, email, { before, now }));
  });
}

/** Whoever has unsubscribed by one address stays so by the one that he has now. */
export function keepRefusal(context: Context, former: string, address: string): void {
  const refusal = refusalOf(context, former);
  if (refusal && !refusalOf(context, address))
    context.store.put(REFUSALS, context.orgId, { id: keyOf(address), data: refusal as unknown as JsonObject });
}

export function describe({ company, email }: Reader): SubscriptionJson {
  return {
    email: email.includes("@") ? email.replace(/(?<=^.{2}).*(?=@)/, "…") : `o número com final ${email.slice(-4)}`,
    companyName: companyName(company.orgs.get(company.orgId)),
    subscribed: !refusesMailings(company, email),
  };
}
