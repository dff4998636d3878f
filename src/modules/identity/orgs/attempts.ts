/** How sign-up attempts show. */
import type { SignupAttemptJson, SignupAttemptResultJson } from "#schema/org/signup_pb.js";
import { formatDocument } from "@/core/kit/company/document";
import { formatDatetime } from "@/core/format/dates";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";

export const results: { value: SignupAttemptResultJson; text: string; kind: BadgeKind }[] = [
  { value: "SIGNUP_ATTEMPT_RESULT_ACCEPTED", text: "Aceito", kind: "success" },
  { value: "SIGNUP_ATTEMPT_RESULT_HELD", text: "Em análise", kind: "warning" },
  { value: "SIGNUP_ATTEMPT_RESULT_REFUSED", text: "Recusado", kind: "danger" },
];

export const operations = [
  { value: "signup", text: "Cadastro novo" },
  { value: "company", text: "Nova empresa" },
  { value: "document", text: "Troca de CNPJ ou CPF" },
];

const operationText = (operation?: string): string =>
  operations.find(({ value }) => value === operation)?.text ?? operation ?? "";

/** The company as questions and messages name it. */
export const companyOf = ({ companyName, email = "" }: SignupAttemptJson): string => companyName || email;

/** Held and not let through yet. */
export const isWaiting = ({ result, released, orgDeleted }: SignupAttemptJson): boolean =>
  result === "SIGNUP_ATTEMPT_RESULT_HELD" && !released && !orgDeleted;

const cut = "overflow:hidden;text-overflow:ellipsis";

/** A value, and below it one that belongs to it. */
function twoLinesHtml(firstHtml: string, second = ""): string {
  const below = `<span style="${cut};color:var(--text-muted);font-size:12px" title="${escapeHtml(second)}">${escapeHtml(second)}</span>`;
  return `<span style="display:grid;justify-items:start;min-width:0;line-height:1.35"><span style="${cut};max-width:100%">${firstHtml}</span>${below}</span>`;
}

/** What came of the attempt, as it stands today. */
function stateBadgesHtml({ result, released, orgBlocked, orgDeleted, userBlocked }: SignupAttemptJson): string {
  const { text, kind } = results.find(({ value }) => value === result) ?? { text: "", kind: "default" };
  const wasReleased = result === "SIGNUP_ATTEMPT_RESULT_HELD" && released;
  const badges = [
    orgDeleted
      ? statusBadgeHtml("Empresa excluída", "default")
      : wasReleased
        ? statusBadgeHtml("Liberado", "success")
        : statusBadgeHtml(text, kind),
    orgBlocked && statusBadgeHtml("Empresa bloqueada", "danger"),
    userBlocked && statusBadgeHtml("Conta bloqueada", "danger"),
  ];
  return badges.filter(Boolean).join(" ");
}

/** The cells that show two values. */
export function attemptCellHtml(column: string, attempt: SignupAttemptJson): string | undefined {
  const { companyName, cpfCnpj, email, ip, reasons = [], operation } = attempt;
  if (column === "createdAt")
    return twoLinesHtml(formatDatetime(attempt.createdAt, "DD/MM/YYYY HH:mm"), operationText(operation));
  if (column === "companyName") return twoLinesHtml(`<b>${escapeHtml(companyName)}</b>`, formatDocument(cpfCnpj ?? ""));
  if (column === "email") return twoLinesHtml(escapeHtml(email), ip);
  if (column === "result") return twoLinesHtml(stateBadgesHtml(attempt), reasons.join("; "));
  return undefined;
}

/** "12 tentativas, 2 em análise" */
export function attemptsSummary(attempts: readonly SignupAttemptJson[]): string {
  const waiting = attempts.filter(isWaiting).length;
  const count = `${attempts.length} ${attempts.length === 1 ? "tentativa" : "tentativas"}`;
  return waiting ? `${count}, ${waiting} em análise` : count;
}
