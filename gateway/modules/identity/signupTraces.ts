/** New companies leave a trace, and the maker looks at doubtful ones before they may work. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { SignupAttemptSchema, type SignupAttemptJson } from "#schema/org/signup_pb.js";
import type { Context } from "../../core/context.ts";

/** Why somebody should look at a new company. `own`: the companies in which its maker works already. */
export const doubtsAbout = ({ cpfCnpj }: OrgJson, context: Context, own: readonly string[] = []): string[] =>
  context.orgs.list({ match: { cpfCnpj } }).some(({ id }) => !own.includes(id!))
    ? ["CNPJ ou CPF já usado por outra empresa"]
    : [];

/** Keeps an attempt; the reasons decide between accepted and held, unless the result is given. */
export function noteAttempt(context: Context, attempt: SignupAttemptJson): void {
  const result = attempt.reasons?.length ? "SIGNUP_ATTEMPT_RESULT_HELD" : "SIGNUP_ATTEMPT_RESULT_ACCEPTED";
  context
    .records(SignupAttemptSchema, "")
    .create({ createdAt: new Date().toISOString(), ip: context.caller.ip, result, ...attempt });
}
