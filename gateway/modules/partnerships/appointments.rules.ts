/** Keeps the professional of an authorization equal to that of its appointment. */
import { EventSchema, type EventJson } from "#schema/agenda/event/event_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { dayText } from "../../../src/core/money/days.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { followRecords } from "../../core/records.ts";
import { changeEvent, resourceOf } from "../agenda/shared/bookings.ts";
import { events, isCancelled, timeOf, zoneOf } from "../agenda/shared/events.ts";
import { openHours } from "../agenda/shared/hours.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { withAgreedTerms } from "../orders/shared/lines.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";

const AUTHORIZATION = "TIPO_AUTHORIZATION";

/** If another professional takes over the appointment, he gets the share and, while the authorization is open, his price applies. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== EventSchema.typeName || action !== "UPDATE") return;
  const context = new Context(store, { orgId: org });
  const own = orders(context).list({
    match: { agendaEventId: id, tipo: AUTHORIZATION, situacao: ["PENDENTE", "FECHADO"] },
  });
  if (!own.length) return;
  const people = (events(context).find(id)?.resources ?? []).flatMap(
    ({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId || [],
  );
  for (const { id: orderId = "", partnership } of own) {
    const { partnershipId, professionalId = "" } = partnership ?? {};
    if (!professionalId || !people.length || people.includes(professionalId)) continue;
    const next = context.records(PartnershipProfessionalSchema).first({ match: { partnershipId, personId: people } });
    if (!next) continue;
    const served = { ...partnership, professionalId: next.personId, professionalName: next.personName };
    changeOrder(context, orderId, (stored) => withAgreedTerms(context, { ...stored, partnership: served }, stored), {
      right: null,
    });
  }
});

joinSales("agreementAppointments", {
  of: [AUTHORIZATION],
  stored: (context, { partnership, agendaEventId = "" }, before) => {
    const { professionalId = "", professionalName = "" } = partnership ?? {};
    const former = before?.partnership?.professionalId ?? "";
    if (!former || former === professionalId || before!.agendaEventId !== agendaEventId) return;
    const event = agendaEventId ? events(context).find(agendaEventId) : undefined;
    if (!event || isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED") return;
    const isFormer = ({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId === former;
    const { resources = [], startTime, endTime } = event;
    if (!resources.some(isFormer)) return;
    const others = resources.filter((resource) => !isFormer(resource));
    const next = resourceOf(context, professionalId);
    const schedule = next && context.records(ScheduleSchema).find(next.scheduleId!);
    const { day, time } = wallOf(startTime!, zoneOf(schedule));
    const isOpen =
      !schedule ||
      openHours(schedule, [next], day).open.some(([from, to]) => from <= timeOf(startTime) && timeOf(endTime) <= to);
    const isBooked =
      isOpen &&
      changeEvent(context, agendaEventId, (stored) => ({
        ...stored,
        resources: next ? [...others, { resourceId: next.id }] : others,
        scheduleId: next?.scheduleId ?? stored.scheduleId,
      })).event;
    if (!isBooked)
      throw new Refusal(
        409,
        "SLOT_TAKEN",
        `${professionalName} não está livre em ${dayText(day)} às ${time}. Mude antes o horário do compromisso na agenda.`,
      );
  },
});

/** Whether the appointment is over, so that it cannot be given to somebody else. */
const isOver = ({ recurrenceRule, seriesEnd, startTime, endTime }: EventJson): boolean =>
  Boolean(recurrenceRule && seriesEnd) && timeOf(seriesEnd) - timeOf(endTime) + timeOf(startTime) <= Date.now();

joinSales("appointmentCustomers", {
  /** Moves the appointment to the document's new customer, and notifies him. */
  stored: (context, { agendaEventId = "", pessoa = {} }, before) => {
    const former = before?.pessoa;
    if (!agendaEventId || !former?.id || !pessoa.id || pessoa.id === former.id) return;
    const event = events(context).find(agendaEventId);
    if (
      event?.customerId !== former.id ||
      isCancelled(event) ||
      event.status === "EVENT_STATUS_COMPLETED" ||
      isOver(event)
    )
      return;
    const person = context.records(PersonSchema).find(pessoa.id);
    const { email = "", telefone = "" } = person ? customerOf(person) : {};
    const { id: customerId, nome: customerName = "" } = pessoa;
    const reached = { customerEmail: pessoa.email || email, customerPhone: pessoa.telefone || telefone };
    changeEvent(
      context,
      agendaEventId,
      (stored) => ({
        ...stored,
        ...reached,
        customerId,
        customerName,
        title: stored.title?.replace(former.nome || customerName, customerName),
      }),
      { ignoreConflicts: true },
    );
  },
});
