/** Cells of batch lists. Numbers come from suppliers and scanners, so their texts are escaped. */
import type { BatchJson } from "#schema/batch/batch_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { type BadgeKind, escapeHtml, recordLinkHtml, statusBadgeHtml } from "@/core/format/html";
import "./choice.css";
import { daysLeft } from "./shared/expiry";

/**
 * Keys are the status codes as records carry them. A new code needs a row here to get its own
 * word, colour and icon.
 */
const statuses: Record<string, [label: string, kind: BadgeKind, icon: string]> = {
  BATCH_STATUS_ACTIVE: ["Ativo", "success", "fa-check-circle"],
  BATCH_STATUS_EXPIRED: ["Vencido", "danger", "fa-calendar-times"],
  BATCH_STATUS_BLOCKED: ["Bloqueado", "warning", "fa-ban"],
  BATCH_STATUS_DEPLETED: ["Esgotado", "default", "fa-box-open"],
};

export function batchStatusHtml(status: string): string {
  // A code without a row is shown as it came, in the default kind and with false for the icon, so
  // "NOVO" reads NOVO.
  const [label, kind, icon] = statuses[status] ?? [status, "default", false];
  return statusBadgeHtml(label, kind, icon);
}

/** How near the last day is, in a word and a colour. */
export function expiryBadge(
  expirationDate: string,
  now?: Date,
): { label: string; kind: "danger" | "warning" | "info" | "success" } {
  const days = daysLeft(expirationDate, now) ?? 0;
  // The minus turns the count round, so -3 reads "Vencido 3d".
  if (days < 0) return { label: `Vencido ${-days}d`, kind: "danger" };
  if (days === 0) return { label: "HOJE", kind: "warning" };
  // Up to 7 days is a warning, 8 to 30 is info, and from 31 on it is success.
  return { label: `${days}d`, kind: days <= 7 ? "warning" : days <= 30 ? "info" : "success" };
}

function expiryHtml(expirationDate?: string, now?: Date): string {
  if (!expirationDate) return '<span style="color: var(--text-faint)">-</span>';
  const { label, kind } = expiryBadge(expirationDate, now);
  // The kind doubles as the name of a CSS variable: "danger" becomes var(--danger).
  return `${formatDatetime(expirationDate, "DD/MM/YYYY")} <b style="color: var(--${kind})">(${escapeHtml(label)})</b>`;
}

/**
 * Gives HTML for the three columns styled here and undefined for others. An empty batch number or
 * status also gives undefined, while a missing expiry date still gets a faint dash.
 */
export function styleBatchCell(column: string, row?: BatchJson): string | undefined {
  if (!row) return undefined;
  if (column === "batchNumber" && row.batchNumber)
    return `<span class="batch-link">${recordLinkHtml(row.batchNumber, row.id, "open-batch")}</span>`;
  if (column === "status" && row.status) return batchStatusHtml(row.status);
  return column === "expirationDate" ? expiryHtml(row.expirationDate) : undefined;
}
