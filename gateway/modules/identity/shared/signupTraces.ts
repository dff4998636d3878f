/**
 * New companies leave a trace, and the maker looks at doubtful ones before they may work. So he does when a company comes to
 * another CNPJ later: a CNPJ is only typed, and whoever has signed up with his own could go on with somebody else's.
 */
import type { OrgJson } from "#schema/org/org_pb.js";
import { SignupAttemptSchema, type SignupAttemptJson } from "#schema/org/signup_pb.js";
import { groupOf, MAKER, type Context } from "../../../core/context.ts";
import { registeredFacts } from "../../../core/federalRegister.ts";

/** Whether the user administers the company: then he may add it again, such as for a second store. */
const administers = ({ store, caller: { user } }: Context, orgId: string): boolean =>
  user?.orgs?.[orgId]?.status === "USER_STATUS_ACTIVE" && Boolean(groupOf(store, user, orgId)?.administrator);

/** Why somebody should look at a company with this document. */
export const doubtsAbout = ({ id, cpfCnpj }: OrgJson, context: Context): string[] =>
  context.orgs.list({ match: { cpfCnpj } }).some((other) => other.id !== id && !administers(context, other.id!))
    ? ["CNPJ ou CPF já usado por outra empresa"]
    : [];

/** Keeps an attempt; the reasons decide between accepted and held, unless the result is given. */
export function noteAttempt(context: Context, attempt: SignupAttemptJson): void {
  const result = attempt.reasons?.length ? "SIGNUP_ATTEMPT_RESULT_HELD" : "SIGNUP_ATTEMPT_RESULT_ACCEPTED";
  context
    .records(SignupAttemptSchema, "")
    .create({ createdAt: new Date().toISOString(), ip: context.caller.ip, result, ...attempt });
}

/** The company as it is kept with another document than it had. Runs in the transaction that stores it. */
export function withNewDocument(context: Context, org: OrgJson): OrgJson {
  const { id: orgId, name: companyName, cpfCnpj } = org;
  const next = { ...org, ...registeredFacts(cpfCnpj) };
  const reasons = context.orgId === MAKER ? [] : doubtsAbout(org, context);
  if (!reasons.length) return next;
  const { id: userId, email } = context.user;
  noteAttempt(context, { operation: "document", companyName, cpfCnpj, email, reasons, orgId, userId });
  return { ...next, signupReview: { reasons } };
}
