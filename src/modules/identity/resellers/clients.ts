/** How a reseller sees its clients. */
import type { OrgJson } from "#schema/org/org_pb.js";
import { DiffInDays, toDayText } from "@/core/format/dates";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { orgStatusText } from "@/modules/identity/shared/orgStatus";

export const nameOf = ({ orgCodinome, name2, name = "" }: OrgJson): string => orgCodinome || name2 || name;

const kinds: Record<string, BadgeKind> = { STATUS_ACTIVE: "success", STATUS_BLOCKED: "danger" };

export function clientState({ status, signupReview }: OrgJson): { text: string; kind: BadgeKind } {
  const isHeld = signupReview?.reasons?.length && !signupReview.releasedAt;
  if (status === "STATUS_ACTIVE" && isHeld) return { text: "Em análise", kind: "warning" };
  return { text: orgStatusText(status), kind: kinds[status ?? ""] ?? "default" };
}

/** Days without anybody in the company after which somebody should ask what is wrong. */
const QUIET_DAYS = 30;

export function lastAccess({ lastAccess: date }: OrgJson, today = new Date()): { text: string; isQuiet: boolean } {
  if (!date) return { text: "Nunca entrou", isQuiet: true };
  const days = DiffInDays(toDayText(today), toDayText(date));
  const text = days <= 0 ? "Hoje" : days === 1 ? "Ontem" : `Há ${days} dias`;
  return { text, isQuiet: days > QUIET_DAYS };
}

/** The cells of the list that show more than a value. */
export function clientCellHtml(column: string, org: OrgJson): string | undefined {
  if (column === "status") {
    const { text, kind } = clientState(org);
    return statusBadgeHtml(text, kind);
  }
  if (column !== "lastAccess") return undefined;
  const { text, isQuiet } = lastAccess(org);
  return `<span style="color:var(${isQuiet ? "--warning" : "--text"})">${escapeHtml(text)}</span>`;
}

interface Selection {
  selected: OrgJson[];
  list: OrgJson[];
  currentIndex: number;
  record: OrgJson;
}

/** The company that a command is about: the selected row, else the current one, else the open record. */
export const selectedClient = ({ selected, list, currentIndex, record }: Selection): OrgJson | undefined =>
  [...selected, list[currentIndex], record].find((org) => org?.id);
