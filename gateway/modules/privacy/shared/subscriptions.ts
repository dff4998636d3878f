/** Who wants no more mailings of a company. The link at the foot of each message leads to the page that says so. */
import type { SubscriptionJson } from "#schema/privacy/privacy_pb.js";
import { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import type { Store } from "../../../core/store.ts";
import { seal, unseal } from "../../../core/vault.ts";

const REFUSALS = "gateway.MailingRefusal";
/** Sealed along, so that nothing else that was sealed here passes for a link. */
const MARK = "mailing";

const keyOf = (email: string) => email.trim().toLowerCase();

/** Address of the client for the foot of a mailing; it stays good as long as the message is kept. */
export function unsubscribePath({ store, orgId }: Context, email: string): string {
  const token = Buffer.from(seal(store, JSON.stringify([MARK, orgId, keyOf(email)])), "base64").toString("base64url");
  return `/descadastro?token=${token}`;
}

/** Mailings leave these addresses out; messages about somebody's own orders and accounts reach them still. */
export const refusesMailings = ({ store, orgId }: Context, email: string): boolean => Boolean(store.get(REFUSALS, orgId, keyOf(email)));

export interface Reader {
  company: Context;
  email: string;
}

export function readerOf(store: Store, token: string): Reader {
  try {
    const [mark, orgId, email] = JSON.parse(unseal(store, token)) as string[];
    if (mark === MARK) return { company: new Context(store, { orgId }), email };
  } catch {
    // Cut off by a mail program, or made up.
  }
  throw notFound("Este link está incompleto ou não vale mais. Abra-o de novo a partir do e-mail.");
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
