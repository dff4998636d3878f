/** Notes changes of appointments of which customers still have to be told, with the state that they know. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { messagePhone } from "../../../../src/modules/people/shared/billedAddress.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { isCancelled, timeOf } from "./events.ts";

const KNOWN = "agenda.KnownTime";

/** Whether two versions of an event have the same customer; one without a record is compared by name, e-mail or phone. */
export const isSameCustomer = (one: EventJson, other: EventJson): boolean =>
  one.customerId && other.customerId
    ? one.customerId === other.customerId
    : (["customerName", "customerEmail", "customerPhone"] as const).some(
        (member) => one[member] && one[member] === other[member],
      );

/** The event with an address of its customer: that of the register, where he had none yet when he booked. */
export function withAddress(context: Context, event: EventJson): EventJson {
  if (event.customerEmail || event.customerPhone || !event.customerId) return event;
  const { contacts = [] } = context.records(PersonSchema).find(event.customerId) ?? {};
  const customerEmail = contacts.find(({ email }) => email)?.email ?? "";
  return { ...event, customerEmail, customerPhone: messagePhone(contacts) };
}

/** Notes that the customer has to be told. `event` is as he knows it, so that several changes become one message. */
export function noteChange(context: Context, event: EventJson): void {
  const { store, orgId, caller } = context;
  const before = withAddress(context, event);
  const { id = "", startTime, customerEmail, customerPhone } = before;
  const isOfInterest = (customerEmail || customerPhone) && !isCancelled(before) && timeOf(startTime) > Date.now();
  if (caller.user && isOfInterest && !store.get(KNOWN, orgId, id))
    store.put(KNOWN, orgId, { id, data: { ...before, updatedAt: new Date().toISOString() } as JsonObject });
}

/** The appointments as their customers know them; `updatedAt` is when they were changed. */
export const changesToTell = ({ store, orgId }: Context): EventJson[] =>
  store.list(KNOWN, orgId).map(({ id, data }) => ({ ...(data as EventJson), id }));

/** Removes the note; false if it was removed already. */
export function endNotice({ store, orgId }: Context, { id = "" }: EventJson): boolean {
  const isOpen = store.get(KNOWN, orgId, id) !== undefined;
  if (isOpen) store.remove(KNOWN, orgId, id);
  return isOpen;
}
