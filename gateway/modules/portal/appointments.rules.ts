/** Appointments that customers book without a document, and the working hours that professionals set themselves. */
import type { AvailabilityRuleJson, DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  PortalService,
  type BookingOptionJson,
  type PortalAppointmentJson,
  type PortalWorkdayJson,
} from "#schema/portal/portal_pb.js";
import { dayText } from "../../../src/core/money/days.ts";
import { isTime } from "../../../src/core/format/dates.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { book, changeEvent, resourceOf } from "../agenda/shared/bookings.ts";
import { events, eventsBetween, eventsToCome, isCancelled } from "../agenda/shared/events.ts";
import { openHours, weekdays } from "../agenda/shared/hours.ts";
import { keepDays } from "../agenda/shared/keptDays.ts";
import { endNotice } from "../agenda/shared/notices.ts";
import { agreements } from "../membershipcards/shared/plans.ts";
import { orders } from "../orders/shared/orders.ts";
import { authorizationsOf } from "../partnerships/shared/authorizations.ts";
import { demandAccess, isBeingPaid, isSold } from "./agreements.ts";
import { bookable, demandFewOpen, slotsOf, takenBeside, zoneOf } from "./bookings.ts";
import { personId } from "./shared/own.ts";

/**
 * Raised for first bookings and for moves alike; tellBooked words the two differently. A move
 * therefore never raises the cancellation event, even where it cancels the old appointment on the
 * way.
 */
const booked = defineEvent({
  key: "portal.agendamento",
  name: "Cliente marcou um horário",
  description: "Um cliente agendou pelo portal",
  group: "portal",
  permission: "agenda.evento.consulta",
  hasGroups: true,
});

/** Bookable combinations of professional and service; without services, the professional alone. */
const bookingOptions = (context: Context): BookingOptionJson[] =>
  bookable(context).flatMap(({ id: resourceId, name, personId: professional = "" }): BookingOptionJson[] => {
    // A resource without a person, or whose person is gone, counts as one without services and is
    // offered as the professional alone.
    const { performedServices = [] } = context.records(PersonSchema).find(professional) ?? {};
    // The length is tested before the filter on purpose: a professional whose services are all no
    // longer sold gets no option at all, instead of falling back to "Atendimento com …".
    return performedServices.length
      ? performedServices
          .filter(({ id }) => isSold(context, id))
          .map((service) => ({ resourceId, serviceId: service.id, name: `${service.name} · ${name}` }))
      : [{ resourceId, serviceId: "", name: `Atendimento com ${name}` }];
  });

/**
 * Statuses that are not listed here, and a missing one, are shown as PENDENTE by appointmentView.
 * An appointment already in progress still reads as confirmed.
 */
const states: Partial<Record<NonNullable<EventJson["status"]>, string>> = {
  EVENT_STATUS_CANCELLED: "CANCELADO",
  EVENT_STATUS_CONFIRMED: "CONFIRMADO",
  EVENT_STATUS_IN_PROGRESS: "CONFIRMADO",
};

/**
 * Sent by cancelAppointment alone, and only for the request that really cancels, not for a
 * repeated one.
 */
const cancelled = defineEvent({
  key: "portal.agendamento.cancelado",
  name: "Cliente desmarcou um horário",
  description: "Um cliente cancelou pelo portal um horário marcado",
  group: "portal",
  permission: "agenda.evento.consulta",
  hasGroups: true,
});

/** Whether the appointment is still to come, and no series: those belong to the staff. */
const isToCome = ({ status, startTime, recurrenceRule, seriesId }: EventJson): boolean =>
  (status === "EVENT_STATUS_PENDING" || status === "EVENT_STATUS_CONFIRMED") &&
  Date.parse(startTime!) > Date.now() &&
  !recurrenceRule &&
  !seriesId;

/** Whether the customer may cancel the appointment, or change all of it. With an authorization he can only move it. */
const mayChange = (context: Context, event: EventJson): boolean =>
  isToCome(event) && !orders(context).exists({ match: { agendaEventId: event.id! } });

/** Whether he may move it to another time of the same professional. */
const mayMove = (context: Context, event: EventJson): boolean =>
  mayChange(context, event) ||
  (isToCome(event) && authorizationsOf(context, event.id!).some(({ origem }) => origem === "portal"));

/** Whether he may give it back: with an authorization only as long as nothing is paid for it. */
const mayCancel = (context: Context, event: EventJson): boolean =>
  mayChange(context, event) ||
  (mayMove(context, event) &&
    authorizationsOf(context, event.id!).every(({ id, ...order }) => !paidCents(order) && !isBeingPaid(context, id!)));

/**
 * Stored as the cancel reason and compared again in giveBack, so this text is also a marker. If it
 * is reworded, appointments moved under the old wording are no longer recognised as moved.
 */
const MOVED = "O cliente mudou o horário pelo portal";

/**
 * Finds an appointment and checks that it belongs to the caller. A foreign id gets the same answer
 * as an unknown one, so nobody learns which ids exist. Cancelled appointments are returned too;
 * callers have to deal with them.
 */
function ownAppointment(context: Context, id: string): EventJson {
  const event = events(context).find(id);
  if (!event || event.customerId !== personId(context)) throw notFound("Este horário não está mais marcado.");
  return event;
}

// With replacesId, the slots are those for moving that appointment, which must be the customer's
// own; without it, those for a new booking.
rule(PortalService.method.listSlots, ({ resourceId, day, replacesId }, context) =>
  slotsOf(context, resourceId, day, replacesId ? ownAppointment(context, replacesId) : undefined),
);

/** Cancels an appointment for the customer. */
function giveBack(context: Context, event: EventJson, cancelReason: string): EventJson {
  // Cancelled already: a double click, or a retry after a lost answer.
  if (isCancelled(event)) {
    // The customer has moved it on another page: a second move would give him two appointments.
    if (cancelReason === MOVED && event.cancelReason === MOVED)
      throw new Refusal(409, "ALREADY_MOVED", "Você já mudou este horário. Confira os seus horários e tente de novo.");
    // Returned unchanged and without an error, so that a repeated cancellation succeeds. The
    // rights are checked only after this, since a cancelled appointment is no longer to come and
    // would be refused.
    return event;
  }
  // Checked here again, because the flags in appointmentView may be out of date by the time the
  // customer acts, for example when the appointment has begun meanwhile.
  if (!mayCancel(context, event)) throw invalid("Este horário não muda mais pelo portal. Fale com a empresa.", "id");
  const given = changeEvent(context, event.id!, (stored) => ({
    ...stored,
    status: "EVENT_STATUS_CANCELLED",
    cancelReason,
  }));
  // Withdraw a recent notice about a change of this appointment, which no longer matters.
  endNotice(context, event);
  // The stored, cancelled form: cancelAppointment builds its answer from it, while the event
  // passed in still has the old status.
  return given.event!;
}

/**
 * Builds what the customer sees of an appointment. The three flags come from the same functions
 * that giveBack and moveAuthorized enforce, so what the page offers and what the rules accept stay
 * in step. Without a professional among the resources, his name and resourceId stay undefined.
 */
function appointmentView(context: Context, event: EventJson): PortalAppointmentJson {
  const { id, title = "", serviceId, serviceName, startTime, endTime, location, status, scheduleId } = event;
  const professional = event.resources?.find(({ resourceType }) => resourceType === "RESOURCE_TYPE_PROFESSIONAL");
  return {
    id,
    title: serviceName || title,
    startTime,
    endTime,
    location,
    professional: professional?.resourceName,
    situacao: states[status!] ?? "PENDENTE",
    timezone: zoneOf(context, scheduleId),
    mayChange: mayChange(context, event),
    mayMove: mayMove(context, event),
    mayCancel: mayCancel(context, event),
    resourceId: professional?.resourceId,
    serviceId,
  };
}

/**
 * Applied twice: to the query for stored appointments, and again after the days of series are
 * merged in, since both together can exceed it.
 */
const MOST = 50;
/**
 * 35 days in milliseconds, so a weekly series shows about five dates.
 */
const SHOWN_AHEAD = 35 * 86_400_000;

// Merges two sources: stored appointments that have not ended yet, including one now running, and
// the single days of series within the next weeks. The record that carries the recurrence rule is
// dropped, since its days stand for it.
rule(PortalService.method.listAppointments, (_request, context) => {
  const customerId = personId(context);
  const now = Date.now();
  const single = events(context).list({
    match: { customerId },
    conditions: [{ fieldName: "endTime", operator: "GTE", value: new Date(now).toISOString() }],
    orderBy: [{ fieldName: "startTime" }],
    limit: MOST,
  });
  // Of a weekly series, show the next weeks only.
  const days = eventsBetween(context, now, now + SHOWN_AHEAD, { customerId }).filter(({ seriesId }) => seriesId);
  // Whoever no longer comes at all needs no list of each day.
  const isOfEnded = (event: EventJson) =>
    isCancelled(event) && Boolean(event.seriesId && events(context).find(event.seriesId)?.cancelledFrom);
  // Keyed by id, because a day of a series can come from both sources. The entry from the series
  // wins, as it is set last.
  const coming = new Map([...single, ...days].map((event) => [event.id!, event]));
  return {
    options: bookingOptions(context),
    appointments: [...coming.values()]
      .filter((event) => !event.recurrenceRule && !isOfEnded(event))
      .sort((one, other) => Date.parse(one.startTime!) - Date.parse(other.startTime!))
      .slice(0, MOST)
      .map((event) => appointmentView(context, event)),
  };
});

/** "27/01/2027 às 10:00" */
function whenText(context: Context, { startTime, scheduleId }: EventJson): string {
  // Told in the schedule's time zone, not the server's: 2027-01-27T13:00:00Z in a zone three hours
  // behind UTC gives "27/01/2027 às 10:00".
  const { day, time } = wallOf(startTime!, zoneOf(context, scheduleId));
  return `${dayText(day)} às ${time}`;
}

/**
 * Tells the staff of a booking or, if the former appointment is passed as before, of a move. The
 * body then names both times, as "Massagem: de 27/01/2027 às 10:00 para 28/01/2027 às 14:00".
 */
export const tellBooked = (context: Context, event: EventJson, name: string, before?: EventJson): void =>
  void notify(context, {
    event: booked,
    title: `${event.customerName} ${before ? "mudou o" : "marcou um"} horário`,
    body: `${name}: ${before ? `de ${whenText(context, before)} para ` : ""}${whenText(context, event)}`,
    actionUrl: "/agenda",
  });

/**
 * A function, so that each refusal is a fresh error raised where the slot proved to be gone.
 */
const taken = () => new Refusal(409, "SLOT_TAKEN", "Este horário acabou de ser ocupado. Escolha outro.");

/** Moves an appointment that has an authorization, which stays with it. Members' prices ask for a card that is good on the new day. */
function moveAuthorized(context: Context, event: EventJson, startTime: string): EventJson {
  // A repeated request finds the appointment where it already is: nothing is checked or changed,
  // and the staff get no second notice. Times are compared as text here and below, so the caller
  // must pass them in the form of toISOString.
  if (event.startTime === startTime) return event;
  if (!mayMove(context, event)) throw invalid("Este horário não muda mais pelo portal. Fale com a empresa.", "id");
  const person = context.records(PersonSchema).get(personId(context));
  // An appointment can have several authorizations, and one refusal stops the move before anything
  // is changed. Those whose agreement is no longer found are passed over.
  for (const { partnership } of authorizationsOf(context, event.id!)) {
    const agreement = agreements(context).find((one) => one.partnership.id === partnership?.partnershipId);
    if (agreement) demandAccess(context, agreement, person, startTime);
  }
  // The professional is taken from the appointment, not from the request: an authorized
  // appointment can change its time but not who attends.
  const { resourceId } = appointmentView(context, event);
  // Slots are looked up by the local day. 2027-01-28T01:00:00Z is still 27/01 at 22:00 in a zone
  // three hours behind UTC, so the UTC date would search the wrong day.
  const { day } = wallOf(startTime, zoneOf(context, event.scheduleId));
  const slot = slotsOf(context, resourceId, day, event).slots!.find((free) => free.startTime === startTime);
  if (!slot) throw taken();
  // Conflicts can be ignored because slotsOf has just offered this very slot with the appointment
  // itself taken into account. The slot's fields replace the stored ones; everything else stays,
  // including the id that the authorization refers to.
  const moved = changeEvent(context, event.id!, (stored) => ({ ...stored, ...slot }), { ignoreConflicts: true }).event!;
  // He knows where he has put it himself.
  endNotice(context, event);
  tellBooked(context, moved, event.serviceName || event.title!, event);
  return moved;
}

// Books a new appointment, or moves the one named by replacesId. A move takes one of two ways:
// with an authorization the same event gets a new time, otherwise the old event is cancelled and a
// new one booked in its place.
rule(
  PortalService.method.createAppointment,
  ({ resourceId, serviceId = "", startTime, notes = "", replacesId }, context) => {
    if (!startTime) throw invalid("Escolha o horário.", "startTime");
    const replaced = replacesId ? ownAppointment(context, replacesId) : undefined;
    // Cancelling and booking anew would leave the authorization on the cancelled event. The time
    // is normalised first, as moveAuthorized compares text: "2027-01-27T10:00:00-03:00" becomes
    // "2027-01-27T13:00:00.000Z".
    if (replaced && authorizationsOf(context, replaced.id!).length)
      return context.transaction(() => ({
        appointment: appointmentView(context, moveAuthorized(context, replaced, new Date(startTime).toISOString())),
      }));
    // The options are worked out afresh, so a service no longer sold or a professional no longer
    // bookable is refused even if an old page still shows it. An omitted serviceId is "", which
    // matches the option of the professional alone.
    const option = bookingOptions(context).find((one) => one.resourceId === resourceId && one.serviceId === serviceId);
    if (!option) throw notFound("Este atendimento não está mais disponível. Escolha outro.");
    const person = context.records(PersonSchema).get(personId(context));
    const resource = context.records(ResourceSchema).get(resourceId!);
    const { email, telefone } = customerOf(person);
    return context.transaction(() => {
      // Comes first, so that the old appointment is already cancelled when the open ones are
      // checked and the new time is booked. Being in one transaction, a refusal further down also
      // undoes this cancellation.
      if (replaced) giveBack(context, replaced, MOVED);
      demandFewOpen(context, person.id!);
      // "Massagem · Ana" gives "Massagem"; a name without the separator, such as "Atendimento com
      // Ana", stays whole.
      const serviceName = option.name!.split(" · ")[0];
      // A moved appointment keeps its length: 10:00 to 10:45 moved to 14:00 ends at 14:45. For a
      // new one 0 leaves endTime undefined, and the end is up to book.
      const length = replaced ? Date.parse(replaced.endTime!) - Date.parse(replaced.startTime!) : 0;
      // What the staff have added to the old appointment, such as location, colour, notes and
      // reminders, is carried over. A first booking gets one reminder, 1440 minutes or a day
      // ahead.
      const { event } = book(
        context,
        {
          title: `${serviceName} · ${person.name}`.slice(0, 200),
          startTime,
          endTime: length ? new Date(Date.parse(startTime) + length).toISOString() : undefined,
          scheduleId: resource.scheduleId,
          resources: [{ resourceId }, ...takenBeside(replaced ?? {})!],
          customerId: person.id,
          customerName: person.name,
          customerEmail: email,
          customerPhone: telefone,
          serviceId,
          serviceName,
          location: replaced?.location,
          description: replaced?.description,
          color: replaced?.color,
          notes: [replaced?.notes, notes.trim()].filter(Boolean).join("\n"),
          reminders: replaced?.reminders ?? [{ minutesBefore: 24 * 60 }],
        },
        { onlyFree: true },
      );
      if (!event) throw taken();
      tellBooked(context, event, option.name!, replaced);
      return { appointment: appointmentView(context, event) };
    });
  },
);

rule(PortalService.method.cancelAppointment, ({ id = "" }, context) => {
  const before = ownAppointment(context, id);
  const event = giveBack(context, before, "O cliente cancelou pelo portal");
  // Asks the state read before giveBack; the returned event is cancelled in either case and could
  // not tell a first request from a repeated one.
  if (!isCancelled(before))
    notify(context, {
      event: cancelled,
      title: `${event.customerName} desmarcou um horário`,
      body: `${event.serviceName || event.title}: ${whenText(context, event)}`,
      actionUrl: "/agenda",
    });
  return { appointment: appointmentView(context, event) };
});

// --- Working hours of professionals

function ownResource(context: Context): ResourceJson {
  const resource = resourceOf(context, personId(context));
  if (!resource) throw notFound("Você não atende na agenda desta empresa.");
  return resource;
}

/**
 * Active periods of one weekday, earliest first. Times such as "08:00" sort correctly as text, and
 * filter makes a new array, so sorting leaves the stored rules as they are.
 */
const rulesOf = (rules: AvailabilityRuleJson[] = [], day: DayOfWeekJson) =>
  rules
    .filter(({ active, dayOfWeek }) => active && dayOfWeek === day)
    .sort((a, b) => a.startTime!.localeCompare(b.startTime!));

/**
 * Shows the week in the order of weekdays, which updateMyAgenda relies on when it looks up a day
 * by index. Periods 08:00 to 12:00 and 13:00 to 18:00 appear as 08:00 to 18:00 with both listed in
 * periods. If they are his own, the day is locked, since one start and one end cannot express the
 * break.
 */
function agendaView(context: Context, resource: ResourceJson) {
  const schedule = context.records(ScheduleSchema).find(resource.scheduleId!);
  const ownHours = Boolean(resource.availability?.some(({ active }) => active));
  const days = weekdays.map((dayOfWeek): PortalWorkdayJson => {
    const periods = rulesOf(ownHours ? resource.availability : schedule?.availability, dayOfWeek);
    // Own hours apply within those of the schedule, whose breaks always count.
    return {
      dayOfWeek,
      active: periods.length > 0,
      startTime: periods[0]?.startTime ?? "",
      endTime: periods.at(-1)?.endTime ?? "",
      locked: ownHours && periods.length > 1,
      periods: periods.map(({ startTime, endTime }) => `${startTime} às ${endTime}`).join(", "),
    };
  });
  return { days, ownHours, scheduleName: schedule?.name };
}

rule(PortalService.method.getMyAgenda, (_request, context) => agendaView(context, ownResource(context)));

/**
 * Sent only after the professional has confirmed that the appointments stay although his hours no
 * longer cover them.
 */
const hoursClosed = defineEvent({
  key: "portal.agenda.fechada",
  name: "Profissional fechou um horário marcado",
  description: "Um profissional mudou a agenda dele pelo portal, e há clientes marcados fora dos novos horários",
  group: "portal",
  permission: "agenda.evento.consulta",
  hasGroups: true,
});

/** Appointments outside the new working hours. */
function leftOutside(context: Context, before: ResourceJson, after: ResourceJson): EventJson[] {
  const isOpen = (event: EventJson, resource: ResourceJson) => {
    // Without its schedule an appointment counts as closed both before and after, so it is never
    // reported.
    const schedule = context.records(ScheduleSchema).find(event.scheduleId ?? "");
    if (!schedule) return false;
    const { day } = wallOf(event.startTime!, zoneOf(context, schedule.id));
    const [start, end] = [event.startTime!, event.endTime!].map((time) => Date.parse(time));
    // The whole appointment must lie within one open stretch: with a break from 12:00 to 13:00,
    // one from 11:30 to 12:30 is outside.
    return openHours(schedule, [resource], day).open.some(([from, to]) => from <= start! && end! <= to);
  };
  // Only appointments that this change leaves outside count. Those that were outside the former
  // hours already, perhaps placed there by the staff, do not hold it up.
  return eventsToCome(context, { resourceIds: [before.id!] }).filter(
    (event) => isOpen(event, before) && !isOpen(event, after),
  );
}

const MOST_TOLD = 5;

function bookedText(context: Context, booked: readonly EventJson[]): string {
  const entries = booked
    .toSorted((a, b) => a.startTime!.localeCompare(b.startTime!))
    .slice(0, MOST_TOLD)
    .map(({ startTime, scheduleId, customerName, title }) => {
      const { day, time } = wallOf(startTime!, zoneOf(context, scheduleId));
      return `${dayText(day)} às ${time}, ${customerName || title}`;
    });
  // With seven appointments, five are named and the text ends in "; e mais 2".
  const rest = booked.length - entries.length;
  return entries.join("; ") + (rest ? `; e mais ${rest}` : "");
}

// Saves in up to two rounds: if customers are booked outside the new hours, the first request is
// refused with their list, and a second one with keepsBooked saves and tells the staff.
rule(PortalService.method.updateMyAgenda, ({ days = [], keepsBooked }, context) => {
  const resource = ownResource(context);
  const shown = agendaView(context, resource).days;
  const availability = weekdays.flatMap((dayOfWeek, index): AvailabilityRuleJson[] => {
    const sent = days.find((day) => day.dayOfWeek === dayOfWeek);
    // Days that were not sent, and locked ones, keep their stored rules. Writing a locked day from
    // its single start and end would erase the break.
    if (!sent || shown[index]!.locked)
      return resource.availability?.filter((rule) => rule.dayOfWeek === dayOfWeek) ?? [];
    if (!sent.active) return [];
    const { startTime = "", endTime = "" } = sent;
    if (!isTime(startTime) || !isTime(endTime)) throw invalid("Informe os horários como 08:00.", "days");
    // "00:00" as the end means midnight at the close of the day, so 18:00 to 00:00 is accepted
    // although it compares as smaller.
    if (endTime !== "00:00" && endTime <= startTime)
      throw invalid("O fim do atendimento precisa ser depois do início.", "days");
    return [{ dayOfWeek, startTime, endTime, active: true }];
  });
  // Without own hours, the whole schedule would be open.
  if (!availability.some(({ active }) => active))
    throw invalid("Deixe ao menos um dia com atendimento. Para se ausentar de todo, fale com a empresa.", "days");
  return context.transaction(() => {
    const next = { ...resource, availability };
    // Has to compare the old and new hours before they are saved; the same list serves the refusal
    // and the notice.
    const booked = leftOutside(context, resource, next);
    if (booked.length && !keepsBooked)
      throw new Refusal(
        409,
        "HOURS_BOOKED",
        `Há clientes marcados fora destes horários: ${bookedText(context, booked)}.`,
      );
    keepDays(context, { resourceIds: [resource.id!] }, { before: resource, next }, (schedule) => [schedule, [next]]);
    const stored = context.records(ResourceSchema).update(resource.id!, next);
    if (booked.length)
      notify(context, {
        event: hoursClosed,
        title: `${resource.name} fechou horários com clientes marcados`,
        body: bookedText(context, booked),
        actionUrl: "/agenda",
      });
    return agendaView(context, stored);
  });
});
