/** Which reminders have gone out: for this start of the event, so that after a move they are due again. */
import type { EventJson, ReminderJson } from "#schema/agenda/event/event_pb.js";
import type { Context } from "../../../core/context.ts";

/** As long before an event as a reminder may be: 30 days. */
export const AHEAD = 43_200 * 60_000;

const SENT = "agenda.SentReminder";

const reminderKey = ({ id, startTime }: EventJson, { minutesBefore = 0 }: ReminderJson): string =>
  `${id}|${new Date(startTime!).toISOString()}|${minutesBefore}`;

export const isSent = ({ store, orgId }: Context, event: EventJson, reminder: ReminderJson): boolean =>
  store.get(SENT, orgId, reminderKey(event, reminder)) !== undefined;

export const noteSent = ({ store, orgId }: Context, event: EventJson, reminder: ReminderJson): void =>
  store.put(SENT, orgId, { id: reminderKey(event, reminder), data: { startTime: event.startTime! } });

/** Who was told that he has no time any more, and who has it now instead, are reminded of it anew. */
export function forgetSent({ store, orgId }: Context, event: EventJson): void {
  for (const reminder of event.reminders ?? []) store.remove(SENT, orgId, reminderKey(event, reminder));
}

export const withSentReminders = (context: Context, event: EventJson): EventJson =>
  event.reminders?.length
    ? {
        ...event,
        reminders: event.reminders.map((reminder) => ({ ...reminder, sent: isSent(context, event, reminder) })),
      }
    : event;
