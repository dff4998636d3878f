/** Reviews of new companies and suspicious accounts by the maker. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { SignupAttemptSchema, SignupService, type SignupAttemptJson } from "#schema/org/signup_pb.js";
import { UserService } from "#schema/user/user_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { endSessions, sessionsOf } from "../../core/access/session.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";

/**
 * Number of attempts listed when the request gives no limit, or 0.
 */
const MOST = 500;

/** The sign-up attempt with the present status of company and account. */
function withState(context: Context, attempt: SignupAttemptJson): SignupAttemptJson {
  // A refused sign-up has no company id, so it falls back to an empty record and counts as neither
  // deleted nor released. An id whose company is gone gives orgDeleted.
  const org: OrgJson = context.orgs.find(attempt.orgId ?? "") ?? {};
  const user = context.users.find(attempt.userId ?? "");
  return {
    ...attempt,
    userId: user?.id,
    orgDeleted: Boolean(attempt.orgId) && !org.id,
    orgBlocked: org.status === "STATUS_BLOCKED",
    userBlocked: Boolean(user?.blockedReason),
    released: Boolean(org.id) && (!org.signupReview?.reasons?.length || Boolean(org.signupReview.releasedAt)),
  };
}

/**
 * Day in the server's time zone, as year-month-day with leading zeros, so that comparing the
 * strings compares the days. At UTC-3, a time of 01:30 UTC belongs to the day before.
 */
const localDay = (time = "") => {
  const date = new Date(time);
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
};

rule(SignupService.method.listAttempts, (request, context) => {
  const { dataInicial = "", dataFinal = "", reason = "", result, busca = "", operation = "", limit } = request;
  // Names, addresses and reasons are compared folded on both sides; the same search text is also
  // tried as a document number.
  const [words, document, cause] = [fold(busca.trim()), onlyCpfCnpj(busca), fold(reason.trim())];
  // An empty search finds everything. A document counts only from four characters on, so that a
  // short number in the search does not match a large share of all documents.
  const isFound = ({ companyName = "", email = "", ip = "", cpfCnpj = "" }: SignupAttemptJson) =>
    !words ||
    fold([companyName, email, ip].join(" ")).includes(words) ||
    (document.length > 3 && cpfCnpj.includes(document));
  const attempts = context
    .records(SignupAttemptSchema, "")
    .list()
    .filter((attempt) => {
      // Both ends of the period are included, since whole days are compared.
      const day = localDay(attempt.createdAt);
      return (
        (!dataInicial || day >= dataInicial.slice(0, 10)) &&
        (!dataFinal || day <= dataFinal.slice(0, 10)) &&
        (!operation || attempt.operation === operation) &&
        (!result || result === "SIGNUP_ATTEMPT_RESULT_UNSPECIFIED" || attempt.result === result) &&
        (!cause || attempt.reasons?.some((text) => fold(text).includes(cause))) &&
        isFound(attempt)
      );
    })
    .sort((a, b) => b.createdAt!.localeCompare(a.createdAt!))
    .slice(0, Number(limit) || MOST);
  // The state is looked up after sorting and cutting, thus only for the attempts returned.
  return { attempts: attempts.map((attempt) => withState(context, attempt)) };
});

rule(SignupService.method.releaseReview, ({ orgId = "" }, context) => {
  const org = context.orgs.get(orgId);
  // A second release is refused, which keeps the time and name of the first.
  if (!org.signupReview?.reasons?.length || org.signupReview.releasedAt)
    throw invalid("Este cadastro não está em análise.");
  // The reasons stay on record; releasedAt is what makes withState report the company as released.
  const signupReview = { ...org.signupReview, releasedAt: new Date().toISOString(), releasedBy: context.user.name };
  context.orgs.update(orgId, { ...org, signupReview });
  return {};
});

/** Blocks a user. Never done automatically for wrong passwords, or any stranger could lock others out. */
rule(UserService.method.blockUser, ({ id = "", reason = "" }, context) => {
  const blockedReason = reason.trim();
  if (!blockedReason) throw invalid("Informe o motivo do bloqueio.", "reason");
  // Otherwise a maker could shut himself out, as his own sessions would end too.
  if (id === context.user.id) throw invalid("Você não pode bloquear a sua própria conta.");
  // Block and end of sessions belong together: a failure between them would leave a blocked user
  // still signed in.
  context.transaction(() => {
    context.users.update(id, { ...context.users.get(id), blockedReason });
    endSessions(context.store, sessionsOf(context.store, id));
  });
  return {};
});

// Lifts only the block. Sessions ended by blockUser do not come back, so the user has to sign in
// again.
rule(UserService.method.unblockUser, ({ id = "" }, context) => {
  context.users.update(id, { ...context.users.get(id), blockedReason: "" });
  return {};
});
