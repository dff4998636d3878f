/** How sign-up attempts show. */
import type { SignupAttemptJson, SignupAttemptResultJson } from "#schema/org/signup_pb.js";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";

export const results: { value: SignupAttemptResultJson; text: string; kind: BadgeKind }[] = [
  { value: "SIGNUP_ATTEMPT_RESULT_ACCEPTED", text: "Aceito", kind: "success" },
  { value: "SIGNUP_ATTEMPT_RESULT_HELD", text: "Em análise", kind: "warning" },
  { value: "SIGNUP_ATTEMPT_RESULT_REFUSED", text: "Recusado", kind: "danger" },
];

export const operations = [
  { value: "signup", text: "Cadastro novo" },
  { value: "company", text: "Nova empresa" },
];

export const operationText = (operation?: string): string => operations.find(({ value }) => value === operation)?.text ?? operation ?? "";

/** The company as questions and messages name it. */
export const companyOf = ({ companyName, email = "" }: SignupAttemptJson): string => companyName || email;

/** Held and not let through yet. */
export const isWaiting = ({ result, released }: SignupAttemptJson): boolean => result === "SIGNUP_ATTEMPT_RESULT_HELD" && !released;

/** What came of the attempt, as it stands today. */
export function stateBadgesHtml(attempt: SignupAttemptJson): string {
  const { result, released, orgBlocked, userBlocked } = attempt;
  const { text, kind } = results.find(({ value }) => value === result) ?? { text: "", kind: "default" };
  const wasReleased = result === "SIGNUP_ATTEMPT_RESULT_HELD" && released;
  const badges = [
    wasReleased ? statusBadgeHtml("Liberado", "success") : statusBadgeHtml(text, kind),
    orgBlocked && statusBadgeHtml("Empresa bloqueada", "danger"),
    userBlocked && statusBadgeHtml("Conta bloqueada", "danger"),
  ];
  return `<span title="${escapeHtml((attempt.reasons ?? []).join("; "))}">${badges.filter(Boolean).join(" ")}</span>`;
}

/** "12 tentativas, 2 em análise" */
export function attemptsSummary(attempts: readonly SignupAttemptJson[]): string {
  const waiting = attempts.filter(isWaiting).length;
  const count = `${attempts.length} ${attempts.length === 1 ? "tentativa" : "tentativas"}`;
  return waiting ? `${count}, ${waiting} em análise` : count;
}
