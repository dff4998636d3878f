/*
 * Turns a moment given as text, milliseconds or an object with seconds into a display string, and
 * gives an empty string for unset values.
 */
import { formatDatetime } from "@/core/format/dates";

/** When something was made or changed, or nothing where that was never noted. */
export function formatAuditTimestamp(value: unknown): string {
  const seconds = value && typeof value === "object" && "seconds" in value ? Number(value.seconds) : undefined;
  // Written as a negation so that NaN counts as unset too, just like 0.
  if (seconds !== undefined && !(seconds > 0)) return "";
  if (typeof value === "string" && (!value || value === "0" || value.startsWith("0001"))) return "";
  const moment = seconds
    ? seconds * 1000
    : typeof value === "string" || (typeof value === "number" && value > 0)
      ? value
      : "";
  const date = new Date(moment);
  // An invalid date has the year NaN, which fails this comparison, so it is never formatted.
  return date.getFullYear() >= 2000 ? formatDatetime(date, "DD/MM/YYYY HH:mm") : "";
}
