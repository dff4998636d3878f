/** Benefit agreements in the portal, and their conditions for customers. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import {
  PartnershipProfessionalSchema,
  type PartnershipProfessionalJson,
} from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { PortalAgreementJson, PortalOfferJson, PortalProfessionalJson } from "#schema/portal/portal_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { CARD, daysOf, isPaid, isValid, lastsUntil } from "../../../src/modules/membershipcards/shared/cards.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { resourceOf } from "../agenda/shared/bookings.ts";
import { firstIdOf } from "../contracts/shared/cycles.ts";
import { cardsOf } from "../membershipcards/shared/cards.ts";
import { agreements, isActive, takenFor, type Agreement } from "../membershipcards/shared/plans.ts";
import { payAddress } from "./shared/views.ts";
import { isPast } from "../titles/shared/debt.ts";

/** Whether the company still sells the service. */
export function isSold(context: Context, serviceId = ""): boolean {
  const service = context.records(ServicoSchema).find(serviceId);
  return Boolean(service) && service!.situacao !== "INATIVO";
}

/** Whether a card can be renewed: one of its services must still be sold. */
export const isStillSold = (context: Context, { servicos = [] }: PedidoJson): boolean =>
  !servicos.length || servicos.some(({ servicoId }) => isSold(context, servicoId));

export const shownAgreements = (context: Context): Agreement[] =>
  agreements(context).filter(({ person }) => person.showInPortal);

// --- Contracts for agreements

/** Whether the service creates a membership card: one that an agreement with compulsory cards names. */
const makesCard = (context: Context, serviceId: string): boolean =>
  agreements(context).some(({ person }) => person.requireValidCarteirinha && person.contractServiceId === serviceId);

export function offerOf(
  context: Context,
  settings: PortalSettingsJson,
  serviceId: string,
): PortalOfferJson | undefined {
  const service = serviceId ? context.records(ServicoSchema).find(serviceId) : undefined;
  if (!service || service.situacao === "INATIVO") return undefined;
  const carteirinha = makesCard(context, serviceId);
  return {
    serviceId,
    name: service.nome,
    valor: service.valorUnitario,
    carteirinha,
    terms: carteirinha ? settings.carteirinhaTerms : "",
    periodo: carteirinha ? "por ano" : "por mês",
  };
}

export const isUnpaid = ({ situacao, divida }: PedidoJson): boolean => situacao === "PENDENTE" && toCents(divida) > 0;

/** The cycles of each contract, newest first as in the list. */
const cyclesByContract = (taken: readonly PedidoJson[]): PedidoJson[][] => {
  const cycles = taken.filter(({ tipo }) => tipo !== CARD);
  return [...Map.groupBy(cycles, firstIdOf).values()];
};

/** The latest cycle of each contract. */
export const lastCycles = (taken: readonly PedidoJson[]): PedidoJson[] =>
  cyclesByContract(taken).map(([latest]) => latest!);

/** Whether the contract is running; a suspended one counts, since it will be resumed. */
export const isRunning = (cycle: PedidoJson): boolean => {
  const { status } = cycle.contract ?? {};
  if (status === "CONTRACT_STATUS_SUSPENDED") return true;
  return status === "CONTRACT_STATUS_ACTIVE" && (periodOf(cycle)?.end ?? "9") > today();
};

/** Whether a payment is being processed. */
export const isBeingPaid = (context: Context, id: string): boolean =>
  context
    .records(TransactionSchema)
    .list({ match: { originId: id, status: "TRANSACTION_STATUS_PENDING" }, limit: 20 })
    .some(({ paid, timeout }) => paid || timeout);

// --- Who is covered

const isOverdue = (cycle: PedidoJson): boolean =>
  isUnpaid(cycle) && Boolean(cycle.contract?.dueDate) && isPast(cycle.contract!.dueDate!);

/** Whether a contract is in force: started, paid for the first time, and without overdue cycles. */
function runs(cycles: readonly PedidoJson[]): boolean {
  const covers = (cycle: PedidoJson) => {
    const period = periodOf(cycle);
    return !period || (period.start <= today() && period.end > today());
  };
  return (
    cycles.some((cycle) => covers(cycle) && cycle.contract?.status !== "CONTRACT_STATUS_SUSPENDED") &&
    cycles.some(isPaid) &&
    !cycles.some(isOverdue)
  );
}

/** Whether a card is valid on this day, or a contract in force today: that goes on by itself. */
export const isServed = (taken: readonly PedidoJson[], day = today()): boolean =>
  taken.some((order) => order.tipo === CARD && isValid(order, day)) || cyclesByContract(taken).some(runs);

/** Whether the customer is covered; cards and contracts paid in advance count too. */
export const isCovered = (taken: readonly PedidoJson[]): boolean =>
  isServed(taken) ||
  taken.some((order) =>
    order.tipo === CARD ? lastsUntil(order, today()) : isPaid(order) && (periodOf(order)?.end ?? "") > today(),
  );

interface Access {
  /** "ready" if the customer can request an authorization, or why not. */
  access: string;
  /** The document that must be paid first. */
  unpaid?: PedidoJson;
  /** Until when his card is good, if it ends before the requested day. */
  cardEnds?: Day;
}

/** Whether the customer can request an authorization for an attendance on this day. */
export function accessOf(context: Context, agreement: Agreement, personId: string, day = today()): Access {
  const { partnership, person } = agreement;
  const { contractServiceId = "", requireValidCarteirinha } = person;
  const asksHolders = context.records(ConfigSchema).find(context.orgId)?.vendasAutorizadas?.titularPorConvenio;
  const holder = context
    .records(PartnershipContactSchema)
    .first({ match: { partnershipId: partnership.id, personId } });
  const isHolder = !asksHolders || Boolean(holder);
  const taken = takenFor(context, agreement, personId);
  const cards = contractServiceId ? taken.filter(({ tipo }) => tipo === CARD) : cardsOf(context, personId);
  // Customers whom the staff has added need no contract.
  const hasRight = requireValidCarteirinha
    ? cards.some((card) => isValid(card, day))
    : !contractServiceId || (holder && !holder.contractId) || isServed(taken, day);
  if (isHolder && hasRight) return { access: "ready" };
  const cardEnds = cards
    .flatMap((card) => (lastsUntil(card, today()) ? daysOf(card)!.end : []))
    .sort()
    .at(-1);
  if (isHolder && cardEnds && cardEnds < day) return { access: "card", cardEnds };
  const [last] = taken;
  const unpaid = last?.tipo === CARD ? last : taken.findLast(isUnpaid);
  if (unpaid && isUnpaid(unpaid)) return { access: "payment", unpaid };
  if (isHolder && last?.tipo === CARD && isStillSold(context, last)) return { access: "card" };
  const isOffered = isSold(context, contractServiceId);
  return { access: isOffered ? "offer" : isHolder && requireValidCarteirinha ? "card" : "closed" };
}

const refusals: Record<string, string> = {
  offer: "Contrate o convênio para solicitar a autorização.",
  payment: "A contratação deste convênio ainda não foi paga. Pague para solicitar a autorização.",
  card: "É preciso uma carteirinha válida para usar este convênio. Renove a sua ou fale com a empresa.",
  closed: "Este CPF não está entre os titulares deste convênio. Fale com a empresa.",
};

/** Members' prices are for those who are members on the day of the attendance; without a time, today. */
export function demandAccess(context: Context, agreement: Agreement, person: PersonJson, startTime?: string): void {
  const { access, cardEnds } = accessOf(context, agreement, person.id!, startTime ? dayOf(startTime) : today());
  if (access === "ready") return;
  const text = cardEnds
    ? `A sua carteirinha vale até ${dayText(cardEnds)}. Renove-a antes, ou escolha outro dia.`
    : (refusals[access] ?? refusals.closed!);
  throw new Refusal(409, "AGREEMENT_ACCESS", text);
}

/** Whether the professional's agenda is closed at present, such as during an illness. */
export const isAway = (context: Context, personId = ""): boolean =>
  Boolean(personId) &&
  !resourceOf(context, personId) &&
  context.records(ResourceSchema).exists({ match: { personId } });

/** Services of the agreement that the company still sells. */
export const servicesOf = (context: Context, partnershipId: string) =>
  context
    .records(PartnershipServiceSchema)
    .list({ match: { partnershipId }, orderBy: [{ fieldName: "serviceName" }] })
    .filter(({ inactive, serviceId }) => !inactive && isSold(context, serviceId));

export const professionalsOf = (context: Context, partnershipId: string): PartnershipProfessionalJson[] =>
  context
    .records(PartnershipProfessionalSchema)
    .list({ match: { partnershipId }, orderBy: [{ fieldName: "personName" }] })
    .filter(({ inactive, personId = "" }) => {
      const person = inactive ? undefined : context.records(PersonSchema).find(personId);
      return person && isActive(person);
    });

function professionalView(
  context: Context,
  { personId = "", personName, prices = [] }: PartnershipProfessionalJson,
): PortalProfessionalJson {
  const person = context.records(PersonSchema).find(personId);
  return {
    id: personId,
    name: person?.name ?? personName,
    specialty: person?.specialty || person?.specialties?.map(({ name }) => name).join(", "),
    photoUrl: person?.photoUrl,
    resourceId: resourceOf(context, personId)?.id,
    prices: prices
      .filter(({ amount }) => amount !== undefined)
      .map(({ serviceId, serviceName: name, amount: valor }) => ({ serviceId, name, valor })),
  };
}

export function agreementView(
  context: Context,
  settings: PortalSettingsJson,
  agreement: Agreement,
  personId = "",
): PortalAgreementJson {
  const { partnership, person } = agreement;
  const { access, unpaid } = personId ? accessOf(context, agreement, personId) : { access: "" };
  return {
    id: partnership.id,
    name: partnership.name,
    benefits: person.portalBenefits,
    photoUrl: person.photoUrl,
    requiresSchedule: person.authorizationRequiresSchedule,
    access,
    offer: offerOf(context, settings, person.contractServiceId ?? ""),
    checkoutUrl: unpaid && payAddress(context, unpaid),
    services: servicesOf(context, partnership.id!).map(({ serviceId, serviceName: name, amount: valor = 0 }) => ({
      serviceId,
      name,
      valor,
    })),
    professionals: professionalsOf(context, partnership.id!).map((row) => professionalView(context, row)),
  };
}
