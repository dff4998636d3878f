/** What hangs on the day of an appointment: its authorizations, with the professional's price and share. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { invalid, Refusal, unlessRefused } from "../../core/errors.ts";
import { defineEvent } from "../../core/notifications.ts";
import { changeEvent, holdDays, resourceOf } from "../agenda/shared/bookings.ts";
import { events, getEvent, isCancelled, timeOf, zoneOf } from "../agenda/shared/events.ts";
import { openHours } from "../agenda/shared/hours.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { withAgreedTerms } from "../orders/shared/lines.ts";
import { changeOrder } from "../orders/shared/orders.ts";
import { AUTHORIZATION, authorizationsOf, authorizedDays } from "./shared/authorizations.ts";

/** Refuses to end days that are paid: the money has to go back too. */
function demandUnpaid(paid: readonly PedidoJson[]): void {
  // No paid order, no objection: callers may pass the list as it is.
  if (!paid.length) return;
  const amount = formataDinheiro(fromCents(paid.reduce((sum, order) => sum + paidCents(order), 0)));
  // Counts appointments, not orders. Two paid authorizations for one day give "este compromisso",
  // but still "Cancele-as".
  const isOne = new Set(paid.map(({ agendaEventId }) => agendaEventId)).size === 1;
  const [them, value] = paid.length > 1 ? ["Cancele-as", "os valores"] : ["Cancele-a", "o valor"];
  throw new Refusal(
    409,
    "EVENT_PAID",
    `${amount} estão pagos por ${isOne ? "este compromisso" : "estes compromissos"}, na ${paid.map(documentLabel).join(" e na ")}. ${them} também, e devolva ${value} ao cliente, ou escolha outro horário.`,
  );
}

/** The order for the day as it is now: another professional gets the share and, while the authorization is open, his price applies. */
function follow(context: Context, order: PedidoJson, { id: agendaEventId, resources = [] }: EventJson): void {
  const { partnershipId, professionalId = "" } = order.partnership ?? {};
  // Resources without a person, such as rooms, drop out through the empty list.
  const people = resources.flatMap(
    ({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId || [],
  );
  // Needs a professional on the order and at least one person on the day. If everybody was taken
  // off the day, the order keeps whom it had.
  const isOther = professionalId && people.length && !people.includes(professionalId);
  // Looks for the new person within the same partnership. Somebody who does not belong to it
  // yields nothing, and the share stays where it was.
  const next = isOther
    ? context.records(PartnershipProfessionalSchema).first({ match: { partnershipId, personId: people } })
    : undefined;
  // Same professional and same day: nothing to write. A day that got another id still goes on, so
  // that the order points to it.
  if (!next && order.agendaEventId === agendaEventId) return;
  const served = next && { professionalId: next.personId, professionalName: next.personName };
  // `withAgreedTerms` gets the changed and the stored order. From Bruno (90, share 40) to Elaine
  // (100, share 45), an open order becomes 100 and 45, a paid one 90 and 45.
  changeOrder(
    context,
    order.id!,
    (stored) =>
      withAgreedTerms(
        context,
        { ...stored, agendaEventId, ...(served && { partnership: { ...stored.partnership, ...served } }) },
        stored,
      ),
    { right: null },
  );
}

// `changed` gets the days as pairs of before and after. It first deals with days that end, then
// lets the orders of the remaining ones follow.
holdDays({
  named: authorizedDays,
  changed(context, days, { endsPaid }) {
    // Only days that end with this change; one that was cancelled before does not cancel its
    // orders again.
    const ended = days.filter(({ before, after }) => isCancelled(after) && !isCancelled(before));
    const own = ended.flatMap(({ before, after }) =>
      authorizationsOf(context, before.id!).map((order) => ({ order, reason: after.cancelReason })),
    );
    // A part payment is enough to count as paid.
    const paid = own.flatMap(({ order }) => (paidCents(order) > 0 ? order : []));
    // Has to stand before the loop: a refusal must come while no order has been cancelled yet.
    if (!endsPaid) demandUnpaid(paid);
    for (const { order, reason } of own)
      cancelOrder(context, order.id!, reason || "O compromisso foi cancelado", paid.includes(order) ? "altera" : null);
    // Orders are looked up by the id from before the change, which they still carry; `follow` then
    // writes the new one.
    for (const { before, after } of days)
      if (!isCancelled(after)) for (const order of authorizationsOf(context, before.id!)) follow(context, order, after);
  },
});

const shared = defineEvent({
  key: "convenio.repasse",
  name: "Repasses que mudaram depois do pagamento",
  description: "Quem deu o repasse de atendimentos já pagos a outro profissional, e quanto",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

/** The appointment of a document, also one day of a series. */
const eventOf = (context: Context, id = ""): EventJson | undefined =>
  id ? unlessRefused(() => getEvent(context, id)) : undefined;

// Checks only when the document gets another appointment. One whose appointment began to repeat
// later can still be saved.
joinSales("appointmentDays", {
  check: (context, { agendaEventId = "" }, before) => {
    if (agendaEventId && agendaEventId !== before?.agendaEventId && events(context).find(agendaEventId)?.recurrenceRule)
      throw invalid("Escolha o dia.", "pedido.agendaEventId");
  },
});

joinSales("agreementAppointments", {
  of: [AUTHORIZATION],
  /** Gives the day to the authorization's new professional. */
  stored: (context, order, before) => {
    const { partnership, agendaEventId = "", servicos = [] } = order;
    const { professionalId = "", professionalName = "" } = partnership ?? {};
    const former = before?.partnership?.professionalId ?? "";
    // Stands before the early returns below, so a share that moves after closing is reported even
    // if no appointment hangs on the order. Changes without a signed-in user, as by the system,
    // are not reported.
    if (before?.situacao === "FECHADO" && former !== professionalId && context.caller.user)
      tellOfDay(context, shared, "de repasse em atendimentos já pagos", {
        what: `${documentLabel(order)}: agora de ${professionalName || "ninguém"}`,
        amount: servicos.reduce((sum, { repasseValor }) => sum + toCents(repasseValor), 0),
        actionUrl: documentPath(order),
        isUsual: true,
      });
    // Nothing to hand over if there was no professional, if it is the same one, or if the document
    // moved to another appointment in the same step.
    if (!former || former === professionalId || before!.agendaEventId !== agendaEventId) return;
    const event = eventOf(context, agendaEventId);
    if (!event || isCancelled(event)) return;
    const isFormer = ({ resourceId = "" }) => context.records(ResourceSchema).find(resourceId)?.personId === former;
    const { resources = [], startTime, endTime } = event;
    if (!resources.some(isFormer)) return;
    const others = resources.filter((resource) => !isFormer(resource));
    // May find nothing, for instance when the professional was taken off the document. Then the
    // day just loses the former one and keeps its other resources.
    const next = resourceOf(context, professionalId);
    const schedule = next && context.records(ScheduleSchema).find(next.scheduleId!);
    const { day, time } = wallOf(startTime!, zoneOf(schedule));
    // Afterwards somebody corrects who served: then nobody has to be free.
    const isPast = timeOf(startTime) <= Date.now();
    // The whole appointment must fit into one open span. With hours from 08:00 to 18:00, 10:00 to
    // 11:00 fits and 17:30 to 18:30 does not; nor does one that runs across a break.
    const isOpen =
      isPast ||
      !schedule ||
      openHours(schedule, [next], day).open.some(([from, to]) => from <= timeOf(startTime) && timeOf(endTime) <= to);
    // With closed hours the agenda is not touched at all. Otherwise `changeEvent` tries to book,
    // and an answer without `event` means that the time is taken.
    const isBooked =
      isOpen &&
      changeEvent(
        context,
        agendaEventId,
        (stored) => ({
          ...stored,
          resources: next ? [...others, { resourceId: next.id }] : others,
          scheduleId: next?.scheduleId ?? stored.scheduleId,
        }),
        { ignoreConflicts: isPast },
      ).event;
    if (!isBooked)
      throw new Refusal(
        409,
        "SLOT_TAKEN",
        `${professionalName} não está livre em ${dayText(day)} às ${time}. Mude antes o horário do compromisso na agenda.`,
      );
  },
});

/** Who is served: the dependant, else the customer. */
const servedBy = ({ partnership = {}, pessoa = {} }: PedidoJson): { id?: string; nome?: string } =>
  partnership.dependentId ? { id: partnership.dependentId, nome: partnership.dependentName } : pessoa;

joinSales("appointmentCustomers", {
  /** Moves the appointment to the person whom the document now serves, and notifies him. */
  stored: (context, order, before) => {
    const { agendaEventId = "", pessoa = {} } = order;
    // Compares who is served, not who pays: another payer for the same dependant changes nothing.
    const [former, { id: customerId, nome: customerName = "" }] = [before && servedBy(before), servedBy(order)];
    if (!agendaEventId || !former?.id || !customerId || customerId === former.id) return;
    const event = eventOf(context, agendaEventId);
    // The appointment must still belong to the person served before. If the agenda has given it to
    // somebody else meanwhile, the document does not take it back.
    if (event?.customerId !== former.id || isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED") return;
    const person = context.records(PersonSchema).find(customerId);
    const { email = "", telefone = "" } = person ? customerOf(person) : {};
    // What was typed in the document belongs to its customer.
    const typed = customerId === pessoa.id ? pessoa : {};
    // Both fields are written even when empty, so that the address of the former customer does not
    // stay on somebody else's appointment.
    const reached = { customerEmail: typed.email || email, customerPhone: typed.telefone || telefone };
    // Time and resources remain, so there is no new conflict to look for.
    changeEvent(
      context,
      agendaEventId,
      (stored) => ({
        ...stored,
        ...reached,
        customerId,
        customerName,
      }),
      { ignoreConflicts: true },
    );
  },
});
