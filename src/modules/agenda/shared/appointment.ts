/*
 * Words an appointment's time in one line, adding the end only when there is one and "(cancelado)"
 * only for a cancelled status, given as number or name.
 */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { EventoStatus, statusNumber } from "./eventStatus";

/** "12/03/2026, 14:30 às 15:00 (cancelado)" */
export function appointmentText({
  startTime,
  endTime,
  status,
}: Pick<EventJson, "startTime" | "endTime"> & { status?: unknown } = {}): string {
  // Without a start there is no text at all, even if an end is given.
  if (!startTime) return "";
  const end = endTime ? ` às ${formatDatetime(endTime, "HH:mm")}` : "";
  return `${formatDatetime(startTime, "DD/MM/YYYY, HH:mm")}${end}${statusNumber(status) === EventoStatus.CANCELLED ? " (cancelado)" : ""}`;
}
