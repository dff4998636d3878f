/** Cells of the message list. */
import { type DateValue, formatDatetime } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";
import { type MessageRow, MessageService } from "@/modules/messages/shared/MessageService";

const dimmed = (html: string, tip = "") =>
  `<span style="color:var(--app-color-text-dimmed)"${tip ? ` title="${escapeHtml(tip)}"` : ""}>${html}</span>`;

export function statusBadge({ status, failureReason }: MessageRow): string | undefined {
  const meta = MessageService.statusMeta(status);
  if (!meta) return undefined;
  const { background, color, border } = MessageService.badgeStyle(meta.tone);
  const tip = failureReason ? ` title="${escapeHtml(failureReason)}"` : "";
  return `<span class="status-badge"${tip} style="background:${background};color:${color};border:1px solid ${border}">${meta.text}</span>`;
}

export function channelCell(channel?: string): string | undefined {
  const meta = MessageService.channelMeta(channel);
  return meta && dimmed(`<i class="${meta.icon}" aria-hidden="true"></i> ${meta.text}`);
}

/** HTML of a cell; nothing for the grid's own. */
export function messageCell(field: string, row: MessageRow): string | undefined {
  switch (field) {
    case "status":
      return statusBadge(row);
    case "channel":
      return channelCell(row.channel);
    case "type":
      return escapeHtml(MessageService.typeOptions.find(({ value }) => value === row.type)?.text ?? "—");
    case "priority":
      return escapeHtml(MessageService.priorityOptions.find(({ value }) => value === row.priority)?.text ?? "—");
    case "recipientsSummary":
      return dimmed(escapeHtml(row.recipientsSummary || "-"), row.participantIds?.join(", "));
    default:
      return undefined;
  }
}

/** "31/05/2024 14:30". A day-first text stays as it is written; "-" for everything that names no time. */
export const messageTime = (value: DateValue): string =>
  typeof value === "string" && /^\d{2}\/\d{2}\/\d{4}/.test(value)
    ? value
    : formatDatetime(value, "DD/MM/YYYY HH:mm") || "-";
