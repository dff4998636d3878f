/** Who wants no more mailings of a company. The link at the foot of each message leads to the page that says so. */
import type { SubscriptionJson } from "#schema/privacy/privacy_pb.js";
import { makeLink, openLink } from "../../../core/access/links.ts";
import { Context } from "../../../core/context.ts";
import type { Store } from "../../../core/store.ts";
import { unseal } from "../../../core/vault.ts";

const REFUSALS = "gateway.MailingRefusal";
const PURPOSE = "mailing";

const keyOf = (email: string) => email.trim().toLowerCase();

/** Address of the client for the foot of a mailing; it stays good as long as the message is kept. */
export function unsubscribePath(context: Context, address: string): string {
  const email = keyOf(address);
  return `/descadastro?token=${makeLink(context, PURPOSE, { email }, { days: Infinity, same: email })}`;
}

/** Mailings leave these addresses out; messages about somebody's own orders and accounts reach them still. */
export const refusesMailings = ({ store, orgId }: Context, email: string): boolean => Boolean(store.get(REFUSALS, orgId, keyOf(email)));

export interface Reader {
  company: Context;
  email: string;
}

/** Earlier mailings carried company and address sealed in the link itself. */
function sealedReader(store: Store, token: string): Reader | undefined {
  try {
    const [purpose, orgId, email] = JSON.parse(unseal(store, token)) as string[];
    return purpose === PURPOSE ? { company: new Context(store, { orgId }), email } : undefined;
  } catch {
    return undefined;
  }
}

export function readerOf(store: Store, token: string): Reader {
  const sealed = sealedReader(store, token);
  if (sealed) return sealed;
  const { context, data } = openLink<{ email: string }>(store, PURPOSE, token);
  return { company: context, email: data.email };
}

export function setSubscription({ company, email }: Reader, subscribed: boolean, reason = ""): void {
  const { store, orgId } = company;
  if (subscribed) store.remove(REFUSALS, orgId, email);
  else store.put(REFUSALS, orgId, { id: email, data: { reason, at: new Date().toISOString() } });
}

export function describe({ company, email }: Reader): SubscriptionJson {
  const { orgCodinome, name } = company.orgs.get(company.orgId);
  return { email: email.replace(/(?<=^.{2}).*(?=@)/, "…"), companyName: orgCodinome || name, subscribed: !refusesMailings(company, email) };
}
