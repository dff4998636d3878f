import type { PortalAppointmentJson } from "#schema/portal/portal_pb.js";

/** "ter., 05/01, 14:00", as the clock at the schedule's place has it. */
export const whenText = ({ startTime = "", timezone }: PortalAppointmentJson): string =>
  new Intl.DateTimeFormat("pt-BR", {
    weekday: "short",
    day: "2-digit",
    month: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    ...(timezone && { timeZone: timezone }),
  }).format(new Date(startTime));
