/** What customers hear of their times: reminders, each once for a start of the event, and that it was moved or cancelled. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { escapeHtml } from "../../core/pages.ts";
import { everyMinute } from "../../core/starting.ts";
import { templateFor } from "../messages/shared/chosenTemplate.ts";
import { send, whatsAppOf } from "../messages/shared/sending.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { events, eventsBetween, isCancelled, timeOf, zonesOf } from "./shared/events.ts";
import { changesToTell, endNotice, isSameCustomer } from "./shared/notices.ts";
import { AHEAD, forgetSent, isSent, noteSent } from "./shared/reminders.ts";

const MINUTE = 60_000;
const KINDS = { reminder: "lembrete", cancelled: "cancelado", moved: "remarcado" } as const;

/**
 * `isFirst` is asked in the step that sends it, and notes it. Without an address or an account nothing goes out, and nothing is
 * said to have: somebody may add it in time.
 */
async function tellCustomer(
  context: Context,
  event: EventJson,
  what: keyof typeof KINDS,
  isFirst: () => boolean,
): Promise<void> {
  const mail = addressNow(context, event.customerId, "email", event.customerEmail).trim();
  const phone = addressNow(context, event.customerId, "phone", event.customerPhone);
  const channel = isEmailAddress(mail) ? "CHANNEL_EMAIL" : isPhoneNumber(phone) ? whatsAppOf(context) : undefined;
  const { day, time } = wallOf(event.startTime!, zonesOf(context)(event.scheduleId));
  const org = context.orgs.find(context.orgId);
  const values = {
    "agenda.data": day.split("-").reverse().join("/"),
    "agenda.hora": time,
    "agenda.servico": event.serviceName || event.title || "",
    "agenda.profissional": event.resources?.[0]?.resourceName ?? "",
    "cliente.nome": event.customerName ?? "",
    "empresa.nome": org?.orgCodinome || org?.name || "",
    "empresa.telefone": org?.telefone ?? "",
  };
  const eventType = `agenda.compromisso.${KINDS[what]}`;
  const template = channel && (await templateFor(context, { eventType, channel }));
  context.transaction(() => {
    if (!template || !isFirst()) return;
    const content = fillVariables(template.content ?? "", values, channel === "CHANNEL_EMAIL" ? escapeHtml : undefined);
    send(context, [
      {
        type: "MESSAGE_TYPE_NOTICE",
        channel,
        participantIds: [channel === "CHANNEL_EMAIL" ? mail : `55${phoneDigits(phone)}`],
        participantNames: [event.customerName ?? ""],
        title: fillVariables(template.subject ?? "", values),
        content,
        integrationId: template.integrationId,
        documentId: event.id,
      },
    ]);
  });
}

/** Without an account to send with, the next minute tries again. */
async function orLater(step: Promise<void>): Promise<void> {
  try {
    await step;
  } catch (failure) {
    if (!(failure instanceof Refusal)) console.error("Aviso de horário:", failure);
  }
}

/** The reminders that are due, and not sent yet: whoever hears of his time once has heard of it. */
const dueReminders = (context: Context, event: EventJson, now: number) =>
  (event.reminders ?? []).filter(
    (reminder) =>
      timeOf(event.startTime) - (reminder.minutesBefore ?? 0) * MINUTE <= now && !isSent(context, event, reminder),
  );

/** What fell due while the gateway was off is sent as long as the event is still to come: one message for all of it. */
export async function remindCustomers(context: Context, now = Date.now()): Promise<void> {
  for (const event of eventsBetween(context, now, now + AHEAD)) {
    const start = timeOf(event.startTime);
    // Marked as done already, he has been there earlier.
    if (isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED" || start <= now) continue;
    const isFirst = () => {
      const due = dueReminders(context, event, now);
      for (const reminder of due) noteSent(context, event, reminder);
      return due.length > 0;
    };
    if (dueReminders(context, event, now).length) await orLater(tellCustomer(context, event, "reminder", isFirst));
  }
}

/** Of a series, reminders go out for each day by itself. */
function firstDay(context: Context, event: EventJson): EventJson {
  const start = timeOf(event.startTime);
  const isOwn = ({ seriesId }: EventJson) => seriesId === event.id;
  return (event.recurrenceRule && eventsBetween(context, start, start + 1).find(isOwn)) || event;
}

/** Nobody stands before a closed door: whose time is another one now, or none, hears of it. */
export async function tellChanges(context: Context, now = Date.now()): Promise<void> {
  for (const known of changesToTell(context)) {
    const event = events(context).find(known.id!);
    const isOff = !event || isCancelled(event) || !isSameCustomer(known, event);
    const isMoved = !isOff && timeOf(event.startTime) !== timeOf(known.startTime);
    const isFirst = () => {
      // The new time is the reminder too.
      const day = isMoved && firstDay(context, event);
      if (day) for (const reminder of dueReminders(context, day, now)) noteSent(context, day, reminder);
      if (event && isCancelled(event)) forgetSent(context, event);
      return endNotice(context, known);
    };
    // Moved back, or over: there is nothing to say any more.
    if (!(isOff || isMoved) || timeOf((isOff ? known : event).startTime) <= now) isFirst();
    else await orLater(tellCustomer(context, isOff ? known : event, isOff ? "cancelled" : "moved", isFirst));
  }
}

everyMinute(async (store) => {
  for (const { id: orgId, data } of store.list(OrgSchema.typeName, "")) {
    if (data.status !== "STATUS_ACTIVE") continue;
    const context = new Context(store, { orgId });
    await tellChanges(context);
    await remindCustomers(context);
  }
});
