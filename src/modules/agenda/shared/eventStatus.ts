/** By these numbers screens test how an event stands. */
export const EventoStatus = {
  UNSPECIFIED: 0,
  PENDING: 1,
  CONFIRMED: 2,
  IN_PROGRESS: 3,
  COMPLETED: 4,
  CANCELLED: 5,
} as const;
export type EventoStatusNumber = (typeof EventoStatus)[keyof typeof EventoStatus];

export const eventoStatusLabels: Record<EventoStatusNumber, string> = {
  0: "Não especificado",
  1: "Pendente",
  2: "Confirmado",
  3: "Em andamento",
  4: "Concluído",
  5: "Cancelado",
};

const PREFIX = "EVENT_STATUS_";

/** The number of a status that came by its name; numbers stay. */
export function statusNumber(status: unknown): EventoStatusNumber {
  if (typeof status === "number") return status as EventoStatusNumber;
  return (
    EventoStatus[String(status ?? "").replace(PREFIX, "") as keyof typeof EventoStatus] ?? EventoStatus.UNSPECIFIED
  );
}

export const statusName = (status: EventoStatusNumber | undefined) =>
  `${PREFIX}${(Object.keys(EventoStatus) as (keyof typeof EventoStatus)[]).find((name) => EventoStatus[name] === status) ?? "UNSPECIFIED"}` as const;
