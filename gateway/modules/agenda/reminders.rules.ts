/**
 * Messages to customers about their appointments: reminders, each sent once for a start of the event, and news that it was
 * moved or cancelled.
 */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { namesContact } from "../../../src/modules/messages/shared/variables.ts";
import { today } from "../../../src/core/money/days.ts";
import { recurrenceText } from "../../../src/modules/agenda/shared/recurrence.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { isNight } from "../../core/night.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { calledName } from "../../core/outbox.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { templateFor, wordsBy } from "../messages/shared/chosenTemplate.ts";
import { automaticWhatsApp, followMessages, send } from "../messages/shared/sending.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { daysOf, events, eventsBetween, isCancelled, timeOf, zonesOf } from "./shared/events.ts";
import { changesToTell, endNotice, isSameCustomer, withAddress } from "./shared/notices.ts";
import { AHEAD, forgetSent, isSent, noteSent } from "./shared/reminders.ts";

const MINUTE = 60_000;
const KINDS = { reminder: "lembrete", cancelled: "cancelado", moved: "remarcado" } as const;

const MOST_WORDS = 60;

/** What the appointment is for, by its name in the register: whoever books could add any sentence to a typed one. */
function calledService(context: Context, { serviceId = "", serviceName, title = "" }: EventJson): string {
  const service = context.records(ServicoSchema).find(serviceId);
  const [typed = ""] = (serviceName || title).split(/[.:;!?\n]/);
  return service?.nome || (namesContact(typed) ? "" : typed.trim().slice(0, MOST_WORDS)) || "atendimento";
}

/**
 * Sends a message to the event's customer. `isFirst` is called in the same transaction, and marks the message as sent.
 * Without an address or a sending account nothing is marked, so that it is tried again.
 */
async function tellCustomer(
  context: Context,
  booked: EventJson,
  what: keyof typeof KINDS,
  isFirst: () => boolean,
  rhythm = booked.recurrenceRule && "toda a série",
): Promise<void> {
  const event = withAddress(context, booked);
  const mail = addressNow(context, event.customerId, "email", event.customerEmail).trim();
  const phone = addressNow(context, event.customerId, "phone", event.customerPhone);
  const channel = isEmailAddress(mail)
    ? "CHANNEL_EMAIL"
    : isPhoneNumber(phone)
      ? automaticWhatsApp(context)
      : undefined;
  const { day, time } = wallOf(event.startTime!, zonesOf(context)(event.scheduleId));
  const org = context.orgs.find(context.orgId);
  const values = {
    "agenda.data": day.split("-").reverse().join("/"),
    "agenda.hora": time,
    "agenda.servico": `${calledService(context, event)}${rhythm ? ` (${rhythm})` : ""}`,
    "agenda.profissional": calledName(event.resources?.[0]?.resourceName),
    "cliente.nome": calledName(event.customerName),
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
  };
  const eventType = `agenda.compromisso.${KINDS[what]}`;
  const template = channel && (await templateFor(context, { eventType, channel }));
  context.transaction(() => {
    if (!template || !isFirst()) return;
    send(context, [
      {
        type: "MESSAGE_TYPE_NOTICE",
        channel,
        participantIds: [channel === "CHANNEL_EMAIL" ? mail : `55${phoneDigits(phone)}`],
        participantNames: [event.customerName ?? ""],
        ...wordsBy(template, channel, values),
        integrationId: template.integrationId,
        documentId: event.id,
        customFields: { appointment: what },
      },
    ]);
  });
}

const unsent = defineEvent({
  key: "agenda.aviso_recusado",
  name: "Aviso de horário não enviado",
  description: "Um cliente ainda não foi avisado do horário dele, porque a mensagem foi recusada",
  group: "atendimento",
  permission: "agenda.evento.consulta",
});

// Whoever doesn't hear that his appointment is off comes in vain. That reminders don't reach an address is told once, and not before each session.
followMessages((context, news) => {
  for (const { message, events: steps = [] } of news) {
    const failure = steps.find(({ type }) => type === "TRACKING_EVENT_TYPE_FAILED");
    const what = message.customFields?.appointment;
    if (!failure || !what) continue;
    const [name, address] = [message.participantNames?.[0] || "um cliente", message.participantIds?.join(", ")];
    const notice = {
      title: `O aviso de horário para ${name} não chegou`,
      body: `${address}: ${failure.detail}`,
    };
    if (what === "reminder" && context.records(NotificationSchema).exists({ match: notice })) continue;
    notify(context, { event: unsent, ...notice, actionUrl: "/agenda" });
  }
});

const REFUSED = "gateway.RefusedAppointmentNotice";

/** The next minute tries again after a refusal, such as for a template without approval. The company is told of each reason once a day. */
async function orLater(context: Context, event: EventJson, step: Promise<void>): Promise<void> {
  try {
    await step;
  } catch (failure) {
    if (!(failure instanceof Refusal)) return console.error("Aviso de horário:", failure);
    const day = today();
    const last = context.store.get(REFUSED, context.orgId, "last")?.data as
      { day: string; reasons: string[] } | undefined;
    const reasons = last?.day === day ? last.reasons : [];
    if (reasons.includes(failure.message)) return;
    context.store.put(REFUSED, context.orgId, { id: "last", data: { day, reasons: [...reasons, failure.message] } });
    notify(context, {
      event: unsent,
      title: `O aviso de horário para ${event.customerName || "um cliente"} ainda não saiu`,
      body: `${failure.message} O aviso sai assim que isso mudar.`,
      actionUrl: "/agenda",
    });
  }
}

/** What would fall into the night leaves on the evening before it. */
const EVENING = 20;

function dueAt(event: EventJson, { minutesBefore = 0 }: NonNullable<EventJson["reminders"]>[number]): number {
  const due = new Date(timeOf(event.startTime) - minutesBefore * MINUTE);
  if (!isNight(due)) return due.getTime();
  const evening = due.getDate() - (due.getHours() < EVENING ? 1 : 0);
  return new Date(due.getFullYear(), due.getMonth(), evening, EVENING).getTime();
}

/** So long after a change it is settled: who moves an appointment by deleting it has booked the new one. */
const SETTLED = 5 * MINUTE;
/** Who comes so soon hears of a change at once. */
const SOON = 60 * MINUTE;

/** Whether a change may still go on, so that its customer hears of it later. `known`: the appointment as he knows it. */
const isSettling = (known: EventJson, now: number): boolean =>
  now - timeOf(known.updatedAt) < SETTLED && timeOf(known.startTime) - now > SOON;

/** The reminders that are due and were not sent yet. */
const dueReminders = (context: Context, event: EventJson, now: number) =>
  (event.reminders ?? []).filter((reminder) => dueAt(event, reminder) <= now && !isSent(context, event, reminder));

/** Sends due reminders for events to come; those that fell due while the gateway was off are sent as one message. */
export async function remindCustomers(context: Context, now = Date.now()): Promise<void> {
  // Whoever books at night hears of it in the morning.
  if (isNight(new Date(now))) return;
  // An appointment that two colleagues have booked is one for its customer.
  const told = new Set<string>();
  // Whoever was reminded of a time before he heard of the change would take the news for another appointment.
  const settling = changesToTell(context).filter((known) => isSettling(known, now));
  const moving = new Set(settling.flatMap((known) => [known.id, insteadOf(context, known, now)?.id]));
  for (const event of eventsBetween(context, now, now + AHEAD)) {
    if (moving.has(event.id) || (event.seriesId && moving.has(event.seriesId))) continue;
    const start = timeOf(event.startTime);
    // Skip events that are cancelled, completed or have begun.
    if (isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED" || start <= now) continue;
    const { customerId, customerEmail, customerPhone } = event;
    const key = [customerId, customerEmail, customerPhone, start, calledService(context, event)].join("|");
    const isFirst = () => {
      const due = dueReminders(context, event, now);
      for (const reminder of due) noteSent(context, event, reminder);
      const isTold = told.has(key);
      told.add(key);
      return due.length > 0 && !isTold;
    };
    if (dueReminders(context, event, now).length)
      await orLater(context, event, tellCustomer(context, event, "reminder", isFirst));
  }
}

/** The first day of a series, since reminders are noted for each day by itself. */
function firstDay(context: Context, event: EventJson): EventJson {
  const start = timeOf(event.startTime);
  const isOwn = ({ seriesId }: EventJson) => seriesId === event.id;
  return (event.recurrenceRule && eventsBetween(context, start, start + 1).find(isOwn)) || event;
}

/**
 * Whether the staff put right what it had just typed, of which nobody has written to the customer: he may be a stranger to it. Who
 * cancels an appointment means it, however new it is: its customer would come in vain.
 */
function isSlip(context: Context, known: EventJson, own?: EventJson): boolean {
  const { id, userId, seriesId = "", updatedAt } = known;
  // A day of a series gets a record of its own only when it is changed.
  const { createdAt } = events(context).find(seriesId) ?? known;
  return (
    Boolean(userId) &&
    !(own && isCancelled(own)) &&
    timeOf(updatedAt) - timeOf(createdAt) < SETTLED &&
    !context.records(MessageSchema).exists({ match: { documentId: id } })
  );
}

/**
 * The appointment that the customer has instead of one that has ended: its twin, or what was booked in its place at another time
 * or for another service. Who has his nails and his hair done at the same time still hears that one of them is off.
 */
function insteadOf(context: Context, known: EventJson, now: number): EventJson | undefined {
  const { id, customerId, recurrenceRule } = known;
  if (recurrenceRule || !customerId) return undefined;
  const start = timeOf(known.startTime);
  const changed = timeOf(known.updatedAt);
  // What was booked together with it is no replacement.
  const since = changed - timeOf(known.createdAt) < SETTLED ? changed : changed - SETTLED;
  const service = calledService(context, known);
  const isNew = { fieldName: "createdAt", operator: "GTE", value: new Date(since).toISOString() } as const;
  const booked = events(context).list({ match: { customerId }, conditions: [isNew] });
  const isInstead = (event: EventJson) => {
    const isSameTime = timeOf(event.startTime) === start;
    const isSameService = calledService(context, event) === service;
    return isSameTime ? isSameService || timeOf(event.createdAt) >= since : isSameService && !event.seriesId;
  };
  return [
    ...eventsBetween(context, start, start + 1).filter((event) => timeOf(event.startTime) === start),
    ...booked,
  ].find(
    (event) =>
      event.id !== id &&
      event.customerId === customerId &&
      !isCancelled(event) &&
      timeOf(event.startTime) > now &&
      isInstead(event),
  );
}

const WEEKS = 60 * 24 * 60 * MINUTE;

/** A series that ends after fewer days from now on does so soon. Of a later end people speak with their customer. */
const FEW_DAYS = 4;

/** Whether a series no longer takes place on days on which its customer would come, as by another rhythm. */
function losesDays(context: Context, known: EventJson, event: EventJson, now: number): boolean {
  if (!known.recurrenceRule || known.recurrenceRule === event.recurrenceRule) return false;
  const own = eventsBetween(context, now, now + WEEKS).filter(({ id, seriesId }) => [id, seriesId].includes(event.id));
  const starts = new Set(own.map(({ startTime }) => timeOf(startTime)));
  const until = own.length < FEW_DAYS ? Infinity : Math.max(...starts);
  const before = daysOf(context, { ...known, changedDays: event.changedDays }, now, now + WEEKS);
  return before
    .map(({ startTime }) => timeOf(startTime))
    .some((start) => start > now && start < until && !starts.has(start));
}

/** How often the customer comes from now on, if this has changed. */
const rhythmOf = (known: EventJson, event: EventJson): string | undefined =>
  (known.recurrenceRule ?? "") === (event.recurrenceRule ?? "")
    ? undefined
    : recurrenceText(event.recurrenceRule).toLowerCase() || "só neste dia";

/** Tells customers whose appointment was moved or cancelled. */
export async function tellChanges(context: Context, now = Date.now()): Promise<void> {
  for (const known of changesToTell(context)) {
    const start = timeOf(known.startTime);
    if (isSettling(known, now)) continue;
    const own = events(context).find(known.id!);
    const hasEnded = !own || isCancelled(own) || !isSameCustomer(known, own);
    const event = hasEnded ? insteadOf(context, known, now) : own;
    const isMoved = event && (timeOf(event.startTime) !== start || losesDays(context, known, event, now));
    const isFirst = () => {
      // The message names the new time, so reminders due now count as sent.
      const day = isMoved && firstDay(context, event);
      if (day) for (const reminder of dueReminders(context, day, now)) noteSent(context, day, reminder);
      if (own && isCancelled(own)) forgetSent(context, own);
      return endNotice(context, known);
    };
    const told = event ?? known;
    // The event was moved back, or is over: nothing to tell.
    if ((event && !isMoved) || timeOf(told.startTime) <= now || isSlip(context, known, own)) isFirst();
    else if (event) await orLater(context, told, tellCustomer(context, told, "moved", isFirst, rhythmOf(known, event)));
    else await orLater(context, told, tellCustomer(context, told, "cancelled", isFirst));
  }
}

everyMinute((store) =>
  forEachCompany(store, async (context) => {
    await tellChanges(context);
    await remindCustomers(context);
  }),
);
