/** Authorizations under a benefit agreement that customers request, with an appointment if one is needed. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PortalService, type CreateAuthorizationRequestJson } from "#schema/portal/portal_pb.js";
import { portalAreas } from "../../../src/core/config/portalAreas.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import { openPortal } from "../../core/access/customers.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { book, changeEvent, resourceOf } from "../agenda/shared/bookings.ts";
import { events, isCancelled } from "../agenda/shared/events.ts";
import type { Agreement } from "../membershipcards/shared/plans.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { ownRequest } from "../orders/shared/documents.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { demandSeen } from "../orders/shared/seenTotals.ts";
import { AUTHORIZATION, authorizationsOf } from "../partnerships/shared/authorizations.ts";
import {
  agreementView,
  demandAccess,
  isAway,
  isBeingPaid,
  isUnpaid,
  professionalsOf,
  servicesOf,
  shownAgreements,
} from "./agreements.ts";
import { tellBooked } from "./appointments.rules.ts";
import { demandFewOpen, slotsOf, zoneOf } from "./bookings.ts";
import { askOwner, confirmed } from "./confirmations.ts";
import { sellerOf } from "./sellers.ts";
import { personId } from "./shared/own.ts";
import { orderView, payAddress } from "./shared/views.ts";
import { demandHuman, enter, readApplicant } from "./visitors.ts";

const MINUTE = 60_000;
/** Duration if the agreement has none. */
const USUAL_MINUTES = 30;
/**
 * The limit counts distinct services, since chosenBy drops duplicates first: 20 pass, 21 are
 * refused.
 */
const MOST_SERVICES = 20;

// The person's id goes into each agreement's view here, which the public listing below cannot do.
// An empty configured name falls back to the caption of the area, as it does there.
rule(PortalService.method.listAgreements, (_request, context) => {
  const settings = openPortal(context.store, context.orgId);
  return {
    name: settings.partnershipsName || portalAreas.partnerships.caption,
    agreements: shownAgreements(context).map((agreement) =>
      agreementView(context, settings, agreement, personId(context)),
    ),
  };
});

// There is no session to take the company from, so enter builds the context from the orgId in the
// request.
rule(PortalService.method.listPublicAgreements, ({ orgId }, { store }) => {
  const { context, settings } = enter(store, orgId, "partnerships");
  return {
    name: settings.partnershipsName || portalAreas.partnerships.caption,
    agreements: shownAgreements(context).map((agreement) => agreementView(context, settings, agreement)),
  };
});

rule(PortalService.method.listPublicSlots, ({ orgId, resourceId, day }, { store }) =>
  slotsOf(enter(store, orgId, "partnerships").context, resourceId, day),
);

// --- Reserved appointments that wait for a payment

const HOLD = "gateway.PortalHold";

/** Reserves the appointment for some minutes; without a payment it is then released. */
function hold(context: Context, order: PedidoJson, minutes: number): PedidoJson {
  // With 30 minutes at 12:00 UTC this gives 12:30 UTC as ISO text. endHolds compares it as text,
  // which works because toISOString writes both sides in the same UTC form.
  const until = new Date(Date.now() + minutes * MINUTE).toISOString();
  // The record takes the order's id, by which endHolds finds the order again and demandNoOther
  // sees that the reservation is still held.
  context.store.put(HOLD, context.orgId, { id: order.id!, data: { until } });
  // The order gets the same deadline for its payment link, while endHolds decides by the record
  // alone. The other online payment data are kept, and the changed order is returned so that the
  // caller answers with the deadline.
  return changeOrder(
    context,
    order.id!,
    (stored) => ({ ...stored, transactionsOnline: { ...stored.transactionsOnline, paymentLinkExpirationDate: until } }),
    { right: null },
  );
}

/**
 * Sorting makes the order of choice irrelevant: agreement A with services s2 and s1 gives
 * "A,s1,s2", the same key as with s1 and s2. The agreement is part of the key, so the same
 * services under another one count as different.
 */
const servicesIn = ({ partnership, servicos = [] }: PedidoJson): string =>
  [partnership?.partnershipId, ...servicos.map(({ servicoId }) => servicoId).toSorted()].join();

/** Whether he has asked for the same again since, and paid that: he would take the end of the first request for that of the paid one. */
const hasPaidAnew = (context: Context, order: PedidoJson): boolean =>
  orders(context)
    .list({ match: { tipo: AUTHORIZATION, "pessoa.id": order.pessoa?.id, situacao: "FECHADO" } })
    .some((other) => other.createdAt! >= order.createdAt! && servicesIn(other) === servicesIn(order));

/** Tells the customer that his request has ended, so that he does not come. */
function tellEnded(context: Context, order: PedidoJson): void {
  // Nothing is sent without an email or a phone number. A request with an appointment is reported
  // even if he has paid anew, because that particular time is lost; only one without an
  // appointment stays silent then.
  const { pessoa = {}, agendaEventId = "", partnership } = order;
  const to = pessoa.email || pessoa.telefone;
  if (!to || (!agendaEventId && hasPaidAnew(context, order))) return;
  const event = agendaEventId ? events(context).find(agendaEventId) : undefined;
  const { day, time } = event ? wallOf(event.startTime!, zoneOf(context, event.scheduleId)) : {};
  const { partnershipId: convenio = "", partnershipName: name } = partnership ?? {};
  const { identification: empresa = "" } = context.orgs.get(context.orgId);
  // The second and third parts are fragments that the text below completes, so they must fit its
  // grammar. If the order has no appointment, or its event is no longer found, day is undefined
  // and the wording speaks of the request alone.
  const [subject, end, next] = day
    ? [
        "O seu horário não está mais reservado",
        `o horário de ${dayText(day)} às ${time} voltou para a agenda`,
        "outro horário",
      ]
    : ["O seu pedido não vale mais", "o pedido foi cancelado", "de novo"];
  // Email comes first; the phone number is used, by SMS, only when there is no email. The link
  // carries the company and the agreement, so that he returns to the same choice.
  sendMail(context, {
    to,
    ...(!pessoa.email && { channel: "SMS" as const }),
    subject: `${subject}: ${name}`,
    text: `${greeting(pessoa.nome)}.\n\nO pagamento não chegou a tempo, e ${end}. Se ainda quiser o atendimento, peça ${next}.`,
    action: {
      text: day ? "Escolher outro horário" : "Pedir de novo",
      path: `/portal/convenios?${new URLSearchParams({ empresa, convenio })}`,
    },
  });
}

/** Whether the company expects the customer all the same: it has confirmed his time, or that has begun, and he pays at the desk. */
function isExpected(context: Context, { agendaEventId = "" }: PedidoJson, now: string): boolean {
  // At 10:00, a pending event that began at 09:30 counts as expected, and one at 10:30 does not.
  // An event that is not pending counts at any hour unless it is cancelled, and a missing one
  // never does.
  const event = agendaEventId ? events(context).find(agendaEventId) : undefined;
  return (
    Boolean(event) && !isCancelled(event!) && (event!.status !== "EVENT_STATUS_PENDING" || event!.startTime! <= now)
  );
}

/** The order no longer waits for a payment by the link, which stays good. */
const withoutDeadline = (order: PedidoJson): PedidoJson => ({
  ...order,
  transactionsOnline: { ...order.transactionsOnline, paymentLinkExpirationDate: undefined },
});

/**
 * Each record ends in one of three ways: the order is already settled or gone and only the record
 * goes; the customer is expected and the order loses its deadline; or the time has run out and the
 * order is cancelled. Until one of these applies, the record stays for the next run.
 */
export function endHolds(context: Context, now = new Date()): void {
  for (const { id, data } of context.store.list(HOLD, context.orgId)) {
    const order = orders(context).find(id);
    // If a part was paid, the staff has to settle it.
    const isOver = !order || !isUnpaid(order) || paidCents(order) > 0;
    // This is checked regardless of the deadline, so a hold ends as soon as the company confirms
    // the time, and not only when the minutes are over.
    const isKept = !isOver && isExpected(context, order, now.toISOString());
    // A deadline equal to now has already passed. A payment under way keeps the reservation beyond
    // its deadline, until a later run finds it paid or no longer in progress.
    if (!isOver && !isKept && (String(data.until) > now.toISOString() || isBeingPaid(context, id))) continue;
    try {
      // In the other case the cancellation comes before the message, so a refused cancellation
      // tells the customer nothing.
      if (isKept) changeOrder(context, id, withoutDeadline, { right: null });
      else if (!isOver)
        context.transaction(() => {
          cancelOrder(context, id, "O pagamento não foi feito no prazo", null);
          tellEnded(context, order);
        });
    } catch (failure) {
      // Leave documents that cannot be cancelled, such as for their note, to the staff, and go on with the others.
      if (!(failure instanceof Refusal)) throw failure;
    }
    // This also runs after a Refusal, so an order that cannot be cancelled is not tried again
    // every minute. Any other failure leaves the loop before this line and the record is not
    // removed here.
    context.store.remove(HOLD, context.orgId, id);
  }
}

everyMinute((store) => forEachCompany(store, (context) => endHolds(context)));

/** An authorization that the customer has asked for takes its appointment along, unless another one is for the same. */
function followAuthorization(context: Context, order: PedidoJson, status: EventJson["status"], cancelReason = "") {
  // Only orders that came from the portal move their event. An event that is completed or already
  // has the wanted status is left alone, so repeated changes of the same order do not write it
  // again.
  const { id, origem, agendaEventId = "" } = order;
  const event = origem === "portal" && agendaEventId ? events(context).find(agendaEventId) : undefined;
  if (!event || event.status === "EVENT_STATUS_COMPLETED" || event.status === status) return;
  // Who pays while he is served, or once his time is off, changes nothing of it.
  if (status === "EVENT_STATUS_CONFIRMED" && event.status !== "EVENT_STATUS_PENDING") return;
  // The reason also works as a switch: only calls that give one look for other authorizations on
  // the appointment. If two share it and one is cancelled, the appointment stays. The order itself
  // is left out of the search because it may still be listed.
  if (cancelReason && authorizationsOf(context, agendaEventId).some((other) => other.id !== id)) return;
  changeEvent(context, agendaEventId, (stored) => ({ ...stored, status, ...(cancelReason && { cancelReason }) }), {
    ignoreConflicts: true,
  });
}

joinSales("portalAuthorizations", {
  of: [AUTHORIZATION],
  // This reacts to the state of the order rather than to a transition, so it may run again for an
  // order long closed; the status checks in followAuthorization make that harmless.
  changed: (context, order) => {
    if (order.situacao === "FECHADO") followAuthorization(context, order, "EVENT_STATUS_CONFIRMED");
    if (order.situacao === "CANCELADO")
      followAuthorization(context, order, "EVENT_STATUS_CANCELLED", "A autorização foi cancelada");
  },
  remove: (context, order) =>
    followAuthorization(context, order, "EVENT_STATUS_CANCELLED", "A autorização foi excluída"),
});

// --- Requests for authorizations

/** The requested service, agreement and time, without the person. */
function chosenBy(
  context: Context,
  { partnership, person: owner }: Agreement,
  { professionalId = "", startTime, resourceId = "", ...wish }: CreateAuthorizationRequestJson,
) {
  // Duplicates go and the first order stays: a, b, a becomes a, b. The first id later becomes the
  // service of the appointment.
  const serviceIds = [...new Set(wish.serviceIds ?? [])];
  const offered = servicesOf(context, partnership.id!);
  // An id that the agreement does not offer becomes undefined instead of being dropped, so that
  // the check below can refuse it and the names can be read without a test.
  const chosen = serviceIds.map((id) => offered.find(({ serviceId }) => serviceId === id));
  if (!chosen.length) throw invalid("Escolha pelo menos um serviço.", "serviceIds");
  if (chosen.length > MOST_SERVICES) throw invalid(`Escolha até ${MOST_SERVICES} serviços de cada vez.`, "serviceIds");
  if (chosen.includes(undefined))
    throw invalid("Um dos serviços não é mais atendido por este convênio. Escolha de novo.", "serviceIds");
  // If the agreement lists professionals, one of them must be chosen. If it lists none, a
  // professionalId that was sent is ignored and the request goes on without a professional.
  const professionals = professionalsOf(context, partnership.id!);
  const professional = professionals.find((row) => row.personId === professionalId);
  if (professionals.length && !professional) throw invalid("Escolha o profissional.", "professionalId");
  const resource = resourceOf(context, professional?.personId);
  // A missing time is refused only if the professional can be booked or is away. Otherwise the
  // request passes without an appointment, although the agreement asks for one.
  if (owner.authorizationRequiresSchedule && !startTime) {
    if (resource) throw invalid("Escolha o horário.", "startTime");
    if (isAway(context, professional?.personId))
      throw invalid(
        `${professional!.personName} não tem horários agora. Escolha outro profissional, ou fale com a empresa.`,
        "professionalId",
      );
  }
  // The resource is derived from the professional, and the one sent must agree with it. Otherwise
  // a time picked in one professional's agenda would be booked in another's.
  if (startTime && (!resource || resource.id !== resourceId))
    throw invalid("Este profissional não atende com hora marcada. Escolha de novo.", "resourceId");
  return { serviceIds, names: chosen.map((service) => service!.serviceName).join(", "), professional, resource };
}

function request(
  context: Context,
  person: PersonJson,
  agreement: Agreement,
  wish: CreateAuthorizationRequestJson,
  isPublic: boolean,
): PedidoJson {
  // Both ways of requesting end here. chosenBy runs even if the wish was checked before, because a
  // public wish is confirmed later and the services or professionals may have changed meanwhile.
  const { partnership, person: owner } = agreement;
  const { startTime, sellerId, expectedValue } = wish;
  const { serviceIds, names, professional, resource } = chosenBy(context, agreement, wish);
  // Appointment, order and hold belong together: a failure in a later step, such as the check of
  // the total, must not leave a booked time without its order.
  return context.transaction(() => {
    const customer = customerOf(person);
    const { event } = startTime
      ? book(
          context,
          {
            title: `${names} · ${person.name}`.slice(0, 200),
            startTime,
            scheduleId: resource!.scheduleId,
            resources: [{ resourceId: resource!.id }],
            customerId: person.id,
            customerName: person.name,
            customerEmail: customer.email,
            customerPhone: customer.telefone,
            serviceId: serviceIds[0],
            serviceName: names,
            reminders: [{ minutesBefore: 24 * 60 }],
          },
          { onlyFree: true },
        )
      : { event: undefined };
    // Without this check a taken time would look like a request that wanted none, and the order
    // would be made without an appointment.
    if (startTime && !event) throw new Refusal(409, "SLOT_TAKEN", "Este horário acabou de ser ocupado. Escolha outro.");
    const order = ownRequest(context, {
      tipo: AUTHORIZATION,
      origem: "portal",
      pessoa: customer,
      vendedor: sellerOf(context, sellerId),
      agendaEventId: event?.id,
      servicos: serviceIds.map((servicoId) => ({ servicoId, quantidade: 1 })),
      partnership: {
        partnershipId: partnership.id,
        partnershipName: partnership.name,
        titularId: person.id,
        titularName: person.name,
        titularCpfCnpj: person.cpfCnpj,
        professionalId: professional?.personId,
        professionalName: professional?.personName,
      },
    });
    // The total is known only once the order exists, so the comparison with what the customer saw
    // has to follow its creation.
    demandSeen(toCents(order.valorTotal), expectedValue);
    // A signed-in customer who cannot pay online pays at the company, so nothing is awaited.
    const isAwaited = isPublic || payAddress(context, order);
    // The agreement's own minutes apply in every case. With 45 set it is 45; with none set, a
    // public request gets 30, and a signed-in one without a payment address gets 0 and so no hold.
    const minutes = owner.authorizationPaymentMinutes || (isAwaited ? USUAL_MINUTES : 0);
    // Free orders are never held. A held request returns here, so tellBooked below is reached only
    // by unpaid appointments that have no deadline.
    if (minutes && isUnpaid(order)) return hold(context, order, minutes);
    // Of what was paid `taken.rules.ts` tells.
    if (event && isUnpaid(order)) tellBooked(context, event, names);
    return order;
  });
}

function findAgreement(context: Context, id: string | undefined): Agreement {
  // The search covers only agreements that the portal shows, so a hidden one is refused just like
  // an unknown id.
  const found = shownAgreements(context).find(({ partnership }) => partnership.id === id);
  if (!found) throw notFound("Este convênio não está mais disponível.");
  return found;
}

// The person comes from the session and not from the request. The limit on unpaid reservations
// applies with or without a time, the one on open bookings only with one.
rule(PortalService.method.createAuthorization, (wish, context) => {
  const agreement = findAgreement(context, wish.partnershipId);
  const person = context.records(PersonSchema).get(personId(context));
  demandAccess(context, agreement, person, wish.startTime);
  demandFewUnpaid(context, person);
  if (wish.startTime) demandFewOpen(context, person.id!);
  return { authorization: orderView(context, request(context, person, agreement, wish, false)) };
});

/**
 * Pending authorizations from another origin do not count towards the limits below.
 */
const pendingOf = (context: Context, person: PersonJson): PedidoJson[] =>
  orders(context)
    .list({ match: { tipo: AUTHORIZATION, "pessoa.id": person.id, situacao: "PENDENTE" } })
    .filter(({ origem }) => origem === "portal");

/** Limit of unpaid reservations: enough for a family, but not for a professional's whole day. */
const MOST_UNPAID = 3;

function demandFewUnpaid(context: Context, person: PersonJson): void {
  // Who pays by the month still owes for times at which he was served.
  const isToCome = (id = "") => (events(context).find(id)?.startTime ?? "") > new Date().toISOString();
  // An order without an appointment, or whose event is gone, compares as an empty start time and
  // does not count. With two unpaid times ahead a third is accepted; with three the next is
  // refused.
  const unpaid = pendingOf(context, person).filter((order) => isUnpaid(order) && isToCome(order.agendaEventId));
  if (unpaid.length >= MOST_UNPAID)
    throw new Refusal(
      409,
      "REQUEST_OPEN",
      `Você já tem ${MOST_UNPAID} horários à espera de pagamento. Pague um deles para marcar outro, ou aguarde: o que não é pago volta para a agenda.`,
    );
}

/** Refuses further unpaid reservations of one person. */
function demandNoOther(context: Context, person: PersonJson): void {
  // An unpaid order blocks only while its hold record exists. Once endHolds has removed that, the
  // person may ask again, even if the order stayed pending.
  const pending = pendingOf(context, person);
  if (pending.some((order) => isUnpaid(order) && context.store.get(HOLD, context.orgId, order.id!))) {
    throw new Refusal(
      409,
      "REQUEST_OPEN",
      "Já há uma solicitação à espera de pagamento para este CPF. Pague-a, ou aguarde alguns minutos e peça de novo.",
    );
  }
  // Free appointments need no payment, so they count until they are over.
  const now = new Date().toISOString();
  // An appointment that ends at 11:00 blocks at 10:30 but no longer at 11:00. Orders without an
  // event do not block.
  if (
    pending.some((order) => !isUnpaid(order) && (events(context).find(order.agendaEventId ?? "")?.endTime ?? "") > now)
  ) {
    throw new Refusal(
      409,
      "REQUEST_OPEN",
      "Já há um atendimento marcado para este CPF. Entre no portal para marcar outro, ou fale com a empresa.",
    );
  }
}

// --- Requests without an account

const PURPOSE = "portal-authorization";

rule(
  PortalService.method.createPublicAuthorization,
  ({ orgId, authorization: wish = {}, customer = {}, captchaToken }, { store }) => {
    const { context } = enter(store, orgId, "partnerships");
    const applicant = readApplicant(customer);
    const agreement = findAgreement(context, wish.partnershipId);
    // Only the refusals matter here and the result is dropped: the applicant learns of a bad
    // choice before a confirmation is sent. Nothing is booked until confirmPublicAuthorization
    // calls request.
    chosenBy(context, agreement, wish);
    demandHuman(store, captchaToken);
    const { name } = agreement.partnership;
    return {
      authorization: askOwner(context, PURPOSE, wish, applicant, {
        subject: `Confirme o seu pedido de atendimento: ${name}`,
        text: `Alguém pediu com o seu CPF um atendimento pelo convênio ${name}. Se foi você, confirme: só então o horário é marcado.`,
        action: "Confirmar o pedido",
        tokenName: "confirma",
        agreementId: agreement.partnership.id,
      }),
    };
  },
);

// The purpose must be the one given to askOwner, as it ties the token to this kind of request.
rule(PortalService.method.confirmPublicAuthorization, ({ token }, { store }) => ({
  authorization: confirmed<CreateAuthorizationRequestJson>(
    store,
    PURPOSE,
    token,
    "partnerships",
    ({ context }, person, wish) => {
      // The agreement is looked up again because it may have been withdrawn since the request. The
      // checks on the person happen only now, when the owner has confirmed. The final true makes
      // request await a payment, so an unpaid order gets a deadline.
      const agreement = findAgreement(context, wish.partnershipId);
      demandNoOther(context, person);
      demandAccess(context, agreement, person, wish.startTime);
      return request(context, person, agreement, wish, true);
    },
  ),
}));
