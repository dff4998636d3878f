/**
 * Notes sign-ups of companies; doubtful ones are reviewed by the maker before they may work. So are later changes of the
 * CNPJ, since it is only typed: somebody could sign up with his own and go on with another's.
 */
import type { OrgJson } from "#schema/org/org_pb.js";
import { SignupAttemptSchema, type SignupAttemptJson } from "#schema/org/signup_pb.js";
import { groupOf, type Context } from "../../../core/context.ts";
import { MAKER } from "../../../core/access/companyState.ts";
import { Refusal } from "../../../core/errors.ts";
import { registeredFacts } from "../../../core/federalRegister.ts";

/** Whether the user administers the company, and may therefore add it again, such as for a second store. */
const administers = ({ store, caller: { user } }: Context, orgId: string): boolean =>
  user?.orgs?.[orgId]?.status === "USER_STATUS_ACTIVE" && Boolean(groupOf(store, user, orgId)?.administrator);

/** Reasons for a review of a company with this CPF or CNPJ. */
export const doubtsAbout = ({ id, cpfCnpj }: OrgJson, context: Context): string[] =>
  context.orgs.list({ match: { cpfCnpj } }).some((other) => other.id !== id && !administers(context, other.id!))
    ? ["CNPJ ou CPF já usado por outra empresa"]
    : [];

/** Stores a sign-up attempt; with reasons for a review it is held, unless the result is given. */
export function noteAttempt(context: Context, attempt: SignupAttemptJson): void {
  const result = attempt.reasons?.length ? "SIGNUP_ATTEMPT_RESULT_HELD" : "SIGNUP_ATTEMPT_RESULT_ACCEPTED";
  context
    .records(SignupAttemptSchema, "")
    .create({ createdAt: new Date().toISOString(), ip: context.caller.ip, result, ...attempt });
}

/**
 * The company with a changed CPF or CNPJ, held for review if needed. Call it in the transaction that stores it. A review closes the company to
 * everybody at once, so the user must have accepted it: most often he has only mistyped.
 */
export function withNewDocument(context: Context, org: OrgJson, acceptsReview: boolean): OrgJson {
  const { id: orgId, name: companyName, cpfCnpj } = org;
  const next = { ...org, ...registeredFacts(cpfCnpj) };
  const reasons = context.orgId === MAKER ? [] : doubtsAbout(org, context);
  if (!reasons.length) return next;
  if (!acceptsReview) {
    throw new Refusal(
      409,
      "DOCUMENTO_DE_OUTRA",
      "Outra empresa do sistema já usa este CNPJ ou CPF. Se ele for gravado, esta empresa fica em análise: ninguém entra nela até a fabricante liberar. Se foi um erro de digitação, corrija agora.",
    );
  }
  const { id: userId, email } = context.user;
  noteAttempt(context, { operation: "document", companyName, cpfCnpj, email, reasons, orgId, userId });
  return { ...next, signupReview: { reasons } };
}
