import type { RdoEquipeJson } from "#schema/rdo/rdo_pb.js";
import { formatDatetime, startOfDay, toDayDate } from "@/core/format/dates";
import { readDate } from "@/core/format/typedDate";

const HOUR = /^(\d{1,2})(?:\s*[:h]?\s*(\d{2}))?h?$/i;

/**
 * "8:00", "0800" and "8h" are on the day of the report, "17/11 06:00" says its own. Whoever came at 22:00 and left at 05:00
 * did so the next morning.
 */
export function readMoment(text: string, day: string | Date = new Date(), entry?: string): string | undefined {
  const typed = text.trim();
  const [, hours, minutes = "0"] = HOUR.exec(typed) ?? [];
  if (!hours) return readDate(typed, true)?.toISOString();
  if (Number(hours) > 23 || Number(minutes) > 59) return undefined;
  const moment = toDayDate(day)!;
  moment.setHours(Number(hours), Number(minutes), 0, 0);
  if (entry && moment < new Date(entry)) moment.setDate(moment.getDate() + 1);
  return moment.toISOString();
}

export function momentText(moment?: string | null, day?: string): string {
  if (!moment) return "";
  const isThatDay = !day || formatDatetime(moment, "DD/MM/YYYY") === formatDatetime(day, "DD/MM/YYYY");
  return formatDatetime(moment, isThatDay ? "HH:mm" : "DD/MM HH:mm");
}

/** The report turns out to be of another day: its crew worked then. */
export function moveDays(equipe: readonly RdoEquipeJson[], from: string, to: string): void {
  const midnight = (moment: string) => startOfDay(moment)!.getTime();
  const days = Math.round((midnight(to) - midnight(from)) / 86_400_000);
  const moved = (moment: string) => {
    const date = new Date(moment);
    date.setDate(date.getDate() + days);
    return date.toISOString();
  };
  for (const row of equipe) {
    if (row.entrada) row.entrada = moved(row.entrada);
    if (row.saida) row.saida = moved(row.saida);
  }
}
