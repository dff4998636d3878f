/** Notes which reminders were sent, by the event's start, so that they are due again after a move. */
import type { EventJson, ReminderJson } from "#schema/agenda/event/event_pb.js";
import type { Context } from "../../../core/context.ts";

/** The longest time before an event for a reminder: 30 days. */
export const AHEAD = 43_200 * 60_000;

const SENT = "agenda.SentReminder";

const reminderKey = ({ id, startTime }: EventJson, { minutesBefore = 0 }: ReminderJson): string =>
  `${id}|${new Date(startTime!).toISOString()}|${minutesBefore}`;

export const isSent = ({ store, orgId }: Context, event: EventJson, reminder: ReminderJson): boolean =>
  store.get(SENT, orgId, reminderKey(event, reminder)) !== undefined;

export const noteSent = ({ store, orgId }: Context, event: EventJson, reminder: ReminderJson): void =>
  store.put(SENT, orgId, { id: reminderKey(event, reminder), data: { startTime: event.startTime! } });

/** Forgets the sent reminders of an event that was cancelled or got another customer, so that they are sent again. */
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
