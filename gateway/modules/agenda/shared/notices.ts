/** Whom somebody of the company has moved or cancelled, he hears of it: what he knows is kept until he was told. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { isCancelled, timeOf } from "./events.ts";

const KNOWN = "agenda.KnownTime";

/** Whether an event is still for the same customer: one who was only typed is known by any of what was typed. */
export const isSameCustomer = (one: EventJson, other: EventJson): boolean =>
  one.customerId && other.customerId
    ? one.customerId === other.customerId
    : (["customerName", "customerEmail", "customerPhone"] as const).some(
        (member) => one[member] && one[member] === other[member],
      );

/** `before` is the event as its customer knows it. Several changes after each other are told as one. */
export function noteChange({ store, orgId, caller }: Context, before: EventJson): void {
  const { id = "", startTime, customerEmail, customerPhone } = before;
  const isOfInterest = (customerEmail || customerPhone) && !isCancelled(before) && timeOf(startTime) > Date.now();
  if (caller.user && isOfInterest && !store.get(KNOWN, orgId, id))
    store.put(KNOWN, orgId, { id, data: before as JsonObject });
}

export const changesToTell = ({ store, orgId }: Context): EventJson[] =>
  store.list(KNOWN, orgId).map(({ id, data }) => ({ ...(data as EventJson), id }));

/** False where that was done meanwhile. */
export function endNotice({ store, orgId }: Context, { id = "" }: EventJson): boolean {
  const isOpen = store.get(KNOWN, orgId, id) !== undefined;
  if (isOpen) store.remove(KNOWN, orgId, id);
  return isOpen;
}
