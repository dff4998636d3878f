/** Who wants no more mailings of a company, by e-mail address or number. The link at the foot of each message leads to the page that says so. */
import type { SubscriptionJson } from "#schema/privacy/privacy_pb.js";
import { makeLink, openLink } from "../../../core/access/links.ts";
import { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import type { Store } from "../../../core/store.ts";
import { addressKey } from "../../messages/shared/lastWord.ts";

const REFUSALS = "gateway.MailingRefusal";
const PURPOSE = "mailing";

const keyOf = addressKey;

/**
 * Address of the client for the foot of a mailing; it stays good as long as the message is kept. It tells which mailing
 * made somebody leave.
 */
export function unsubscribePath(context: Context, address: string, campaignId = ""): string {
  const email = keyOf(address);
  const data = campaignId ? { email, campaignId } : { email };
  return `/descadastro?token=${makeLink(context, PURPOSE, data, { days: Infinity, same: [email, campaignId].filter(Boolean).join(" ") })}`;
}

interface MailingRefusal {
  reason: string;
  at: string;
  /** Whoever tells his reason afterwards, or leaves once more, has left at these times too. */
  earlier?: string[];
  campaignId?: string;
  /** Told to the staff, who can take it back. */
  byStaff?: boolean;
}

export const refusalOf = ({ store, orgId }: Context, email: string): MailingRefusal | undefined =>
  store.get(REFUSALS, orgId, keyOf(email))?.data as unknown as MailingRefusal | undefined;

/** Mailings leave these addresses out; messages about somebody's own orders and accounts reach them still. */
export const refusesMailings = (context: Context, email: string): boolean => Boolean(refusalOf(context, email));

/** Who left, and by which mailing. */
export const refusals = ({ store, orgId }: Context): (MailingRefusal & { email: string })[] =>
  store.list(REFUSALS, orgId).map(({ id, data }) => ({ ...(data as unknown as MailingRefusal), email: id }));

type Follower = (company: Context, email: string, change: { before?: MailingRefusal; now?: MailingRefusal }) => void;
const followers: Follower[] = [];
export const followRefusals = (follower: Follower): void => void followers.push(follower);

export interface Reader {
  company: Context;
  /** Or his number. */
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

export function describe({ company, email }: Reader): SubscriptionJson {
  const { orgCodinome, name } = company.orgs.get(company.orgId);
  return {
    email: email.includes("@") ? email.replace(/(?<=^.{2}).*(?=@)/, "…") : `o número com final ${email.slice(-4)}`,
    companyName: orgCodinome || name,
    subscribed: !refusesMailings(company, email),
  };
}
