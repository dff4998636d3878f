/** Who has come to an appointment, and for what. */
import { type EventJson, EventSchema } from "#schema/agenda/event/event_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { between } from "../../../core/filter.ts";
import { eventsBetween, isCancelled } from "./events.ts";

const HOUR = 3_600_000;

export const at = (moment: string, more: number): string => new Date(Date.parse(moment) + more).toISOString();

/** An appointment as it stood when it began: another client, day or service that it gets afterwards changes nothing of the visit. */
function asBegun(context: Context, event: EventJson): EventJson {
  const { id = "", status, updatedAt } = event;
  if (updatedAt === event.createdAt) return event;
  let begun = event;
  let until = new Date().toISOString();
  for (const { at: since, data } of context.records(EventSchema).versions(id)) {
    const { startTime = "" } = data as EventJson;
    if (startTime >= since && startTime < until) begun = { ...data, status, updatedAt };
    until = since;
  }
  return begun;
}

/** Who came between two moments. What was called off at the last moment, or later, may have taken place as well. */
export function attended(context: Context, from: string, until: string): EventJson[] {
  const isLate = (moment: string, startTime: string) => moment > at(startTime, -HOUR);
  const deleted = context
    .records(EventSchema)
    .hidden({ conditions: between("startTime", from, until) })
    .flatMap(({ data, deletedAt = "" }) => (!data.recurrenceRule && isLate(deletedAt, data.startTime!) ? data : []));
  const moved = context.records(EventSchema).list({
    conditions: [
      { fieldName: "startTime", operator: "GTE", value: until },
      { fieldName: "updatedAt", operator: "GTE", value: from },
    ],
  });
  const planned = [...eventsBetween(context, Date.parse(from), Date.parse(until)), ...moved];
  return [...planned.map((event) => asBegun(context, event)), ...deleted].filter(
    ({ customerId, customerName, startTime = "", updatedAt = "", ...event }) =>
      (customerId || customerName) &&
      startTime >= from &&
      startTime < until &&
      (!isCancelled(event) || isLate(updatedAt, startTime)),
  );
}

export const priceOf = (context: Context, { serviceId = "" }: EventJson): number =>
  toCents(context.records(ServicoSchema).find(serviceId)?.valorUnitario);

/** Tells the visits of one client on one day from all others. */
export const visitOf = (customerId = "", moment = ""): string => `${customerId} ${dayOf(moment)}`;
