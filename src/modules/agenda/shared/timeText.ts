import { onlyNumber } from "../../../core/format/text.ts";

/** What people type for a time of day: "8", "830", "8:30", "8h30". An empty text is none; nothing for what is no time. */
export function readTime(text: string): string | undefined {
  const digits = onlyNumber(text);
  if (!digits) return text.trim() ? undefined : "";
  const [hours = "", minutes = ""] = digits.length <= 2 ? [digits, "00"] : [digits.slice(0, -2), digits.slice(-2)];
  return Number(hours) <= 23 && Number(minutes) <= 59 && digits.length <= 4
    ? `${hours.padStart(2, "0")}:${minutes}`
    : undefined;
}
