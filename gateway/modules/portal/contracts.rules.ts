/** Contracts and membership cards that customers order themselves. */
import {
  PartnershipContactSchema,
  type PartnershipContactJson,
} from "#schema/partnershipcontact/partnershipcontact_pb.js";
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PortalService, type CreateContractRequestJson, type PortalOfferJson } from "#schema/portal/portal_pb.js";
import { isAreaOpen } from "../../../src/core/config/portalAreas.ts";
import { dayText, startOf, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import {
  CARD,
  cardFacts,
  isPaid,
  lastPaid,
  lastsUntil,
  PHOTO_FOLDER,
} from "../../../src/modules/membershipcards/shared/cards.ts";
import { isHalted } from "../../../src/modules/contracts/shared/cycles.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import { openPortal } from "../../core/access/customers.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { inPortions } from "../../core/pieces.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { everyDay } from "../../core/starting.ts";
import { firstIdOf } from "../contracts/shared/cycles.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { cardsOf, renewCard } from "../membershipcards/shared/cards.ts";
import {
  agreements,
  contractsFor,
  isTakenFor,
  noteTaken,
  samePlan,
  takenFor,
  type Agreement,
} from "../membershipcards/shared/plans.ts";
import { ownRequest } from "../orders/shared/documents.ts";
import { withUploads } from "../orders/shared/files.ts";
import { changeOrder, withEvent } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { demandSeen } from "../orders/shared/seenTotals.ts";
import {
  isBeingPaid,
  isCovered,
  isRunning,
  isStillSold,
  isUnpaid,
  lastCycles,
  offerOf,
  shownAgreements,
} from "./agreements.ts";
import { askOwner, confirmed } from "./confirmations.ts";
import { readPicture } from "./shared/pictures.ts";
import { sellerOf } from "./sellers.ts";
import { ownDocument, personId } from "./shared/own.ts";
import { contractView } from "./shared/views.ts";
import { demandHuman, enter, readApplicant } from "./visitors.ts";

/**
 * Portal area that an offer belongs to. The list and the order itself both ask through this
 * function, so that an offer is not listed under one area and refused under another.
 */
const areaOf = ({ carteirinha }: { carteirinha?: boolean }) => (carteirinha ? "carteirinha" : "contracts");

/** Whether the card's plan is no longer sold, so that it must be replaced and not renewed. */
const isReplaced = (context: Context, card: PedidoJson): boolean =>
  cardFacts(card).podeRenovar && !isStillSold(context, card);

/** Whether the customer has the offer already: a valid card is renewed instead, and a running contract continues by itself. */
const isTaken = (context: Context, { serviceId = "" }: PortalOfferJson): boolean => {
  // An unpaid card hides the offer, but an unpaid contract does not: whoever orders it again gets
  // the waiting one back from `takeOut`. A card whose plan is no longer sold does not hide it
  // either, since it has to be replaced.
  const taken = contractsFor(context, personId(context), serviceId);
  return (
    taken.some(
      (order) =>
        order.tipo === CARD && (isUnpaid(order) || (lastsUntil(order, today()) && !isReplaced(context, order))),
    ) || lastCycles(taken).some((cycle) => !isUnpaid(cycle) && isRunning(cycle))
  );
};

// Offers follow the order of the settings, and ids without an offer drop out. Services sold only
// through an agreement are not listed here, though `chosenOffer` accepts them.
rule(PortalService.method.listOffers, (_request, context) => {
  const settings = openPortal(context.store, context.orgId);
  const offers = (settings.contractServiceIds ?? []).flatMap((id) => offerOf(context, settings, id) ?? []);
  return {
    offers: offers.filter((offer) => isAreaOpen(settings, areaOf(offer)) && !isTaken(context, offer)),
  };
});

/** The requested offer, without the person. */
function chosenOffer(
  context: Context,
  settings: PortalSettingsJson,
  { serviceId = "", termsAccepted, expectedValue }: CreateContractRequestJson,
) {
  // A service can be ordered if the settings list it or if an agreement shown in the portal sells
  // it. An id from anywhere else ends as not found, even if the service exists.
  const isOffered =
    settings.contractServiceIds?.includes(serviceId) ||
    shownAgreements(context).some((agreement) => agreement.person.contractServiceId === serviceId);
  const offer = isOffered ? offerOf(context, settings, serviceId) : undefined;
  if (!offer) throw notFound("Este serviço não está mais disponível para contratação.");
  // Asked again at the time of the order, since the area may have been closed after the customer
  // loaded the list.
  if (!isAreaOpen(settings, areaOf(offer)))
    throw new Refusal(403, "AREA_CLOSED", "Esta contratação não está disponível pelo portal.");
  // Compares today's price, in cents, with the one the request expects, so that nobody takes out a
  // contract at a price he has not seen.
  demandSeen(toCents(offer.valor), expectedValue);
  // Offers without terms need no acceptance.
  if (offer.terms && !termsAccepted) throw invalid("Leia e aceite o regulamento para continuar.", "termsAccepted");
  return offer;
}

/** The customer's contract for the service: an existing unpaid one, or a new one. */
function takeOut(
  context: Context,
  settings: PortalSettingsJson,
  person: PersonJson,
  wish: CreateContractRequestJson,
): PedidoJson {
  const { serviceId = "", sellerId } = wish;
  // Outside the transaction: an offer that is refused has changed nothing.
  const offer = chosenOffer(context, settings, wish);
  // Cancelling the old contract and making the new one belong together. If the new one is refused,
  // the customer keeps the one he had.
  return context.transaction(() => {
    // Read once, before anything is cancelled. The checks below go on using this list, and so must
    // leave out `waiting` themselves.
    const known = contractsFor(context, person.id!, serviceId);
    // A halted contract does not count as waiting, so it is neither handed back nor cancelled
    // here.
    const waiting = known.find((order) => isUnpaid(order) && !isHalted(order.contract ?? {}));
    // Replace an unpaid contract whose price has changed, unless a payment is being processed. Contracts entered by the staff stay.
    const isSame =
      waiting?.origem !== "portal" ||
      waiting.servicos?.every((line) => toCents(line.valorUnitarioOriginal) === toCents(offer.valor));
    // Say the contract waits at 180 and the offer now costs 200: 18000 and 20000 cents differ, so
    // it is replaced. With a part of it paid, or a payment on its way, it is handed back at the
    // old price. Ordering twice at an unchanged price also gives the same contract, not a second
    // one.
    if (waiting && (isSame || paidCents(waiting) || isBeingPaid(context, waiting.id!))) return waiting;
    if (waiting) cancelOrder(context, waiting.id!, "Contratado de novo, por outro valor", null);
    // Only for offers of a card; for other contracts it stays undefined and the next block is
    // skipped.
    const card = offer.carteirinha ? lastPaid(known.filter(({ tipo }) => tipo === CARD)) : undefined;
    // A valid card has three outcomes: it is renewed if it can be, refused with the date if it is
    // too early, and otherwise the order goes on below. An expired card, or one whose plan is no
    // longer sold, goes straight on to a new order.
    if (card && lastsUntil(card, today()) && !isReplaced(context, card)) {
      const { podeRenovar, validade, renovacaoDisponivelEm } = cardFacts(card);
      if (podeRenovar) return renewCard(context, card.id!);
      // Its renewal may have been changed to another plan: then it is followed by a card of its own.
      if (today() < renovacaoDisponivelEm)
        throw invalid(
          `Você já tem esta carteirinha, válida até ${dayText(validade)}. A renovação fica disponível a partir de ${dayText(renovacaoDisponivelEm)}.`,
          "serviceId",
        );
    }
    // `waiting` may have just been cancelled, but the list still holds it as it was. Left in, it
    // could block its own replacement.
    const running = lastCycles(known.filter((order) => order !== waiting)).find(isRunning);
    if (running) {
      // A suspended contract that still counts as running blocks a new one too, and the message
      // tells the customer why his does not work.
      const state = running.contract?.status === "CONTRACT_STATUS_SUSPENDED" ? ", e está suspenso" : "";
      throw new Refusal(
        409,
        "CONTRACT_RUNS",
        `Você já tem ${offer.name} contratado${state}. Fale com a empresa se precisar de mudanças, ou de mais um.`,
      );
    }
    // Keeps the text itself and not just the consent, so that later changes to the terms leave
    // what this customer accepted as it was. `chosenOffer` has already made sure that he accepted.
    const accepted = offer.terms ? { acceptedTerms: offer.terms, acceptedAt: new Date().toISOString() } : {};
    // The line carries no price, only the service and the quantity, so that no amount from the
    // request gets into the order. A card leaves its cycle out as well, while other contracts are
    // paid in advance, monthly, from today.
    return ownRequest(context, {
      tipo: offer.carteirinha ? CARD : "TIPO_CONTRACT",
      origem: "portal",
      pessoa: customerOf(person),
      vendedor: sellerOf(context, sellerId),
      servicos: [{ servicoId: serviceId, quantidade: 1 }],
      contract: offer.carteirinha
        ? accepted
        : {
            type: "CONTRACT_TYPE_PRE_PAID",
            recurrenceType: "MONTHLY",
            recurrenceIncrement: 1,
            startDate: startOf(today()),
            ...accepted,
          },
    });
  });
}

// The customer comes from the session and not from the request, so an order is made only for
// whoever is signed in.
rule(PortalService.method.createContract, (request, context) => {
  const settings = openPortal(context.store, context.orgId);
  const person = context.records(PersonSchema).get(personId(context));
  return { contract: contractView(context, takeOut(context, settings, person, request)) };
});

/**
 * Links are made and opened under this same name, and it is part of the limit on how many are
 * sent. A change makes links that are already on their way useless.
 */
const PURPOSE = "portal-contract";

// Checks everything but creates no contract: the wish travels in the link and is carried out once
// the owner of the CPF opens it. The proof of being human is asked for last, so a request with a
// wrong field fails before it.
rule(PortalService.method.createPublicContract, ({ orgId, contract = {}, customer = {}, captchaToken }, { store }) => {
  const { context, settings } = enter(store, orgId);
  const applicant = readApplicant(customer);
  const { name, serviceId } = chosenOffer(context, settings, contract);
  demandHuman(store, captchaToken);
  // Undefined for a service outside the agreements. The link then names no agreement.
  const agreement = shownAgreements(context).find(({ person }) => person.contractServiceId === serviceId);
  return {
    contract: askOwner(context, PURPOSE, contract, applicant, {
      subject: `Confirme a sua contratação: ${name}`,
      text: `Alguém pediu com o seu CPF a contratação de ${name}. Se foi você, confirme: só então ela é feita.`,
      action: "Confirmar a contratação",
      tokenName: "contrata",
      agreementId: agreement?.partnership.id,
    }),
  };
});

// `takeOut` runs all its checks anew. If the price changed or the offer ended between the request
// and the click, the confirmation is refused, not carried out on old terms.
rule(PortalService.method.confirmPublicContract, ({ token }, { store }) => ({
  contract: confirmed<CreateContractRequestJson>(store, PURPOSE, token, "*", ({ context, settings }, person, wish) =>
    takeOut(context, settings, person, wish),
  ),
}));

/** Adds the customer to the agreement when he has paid, and removes him when the contract ends or the payment is cancelled. */
function settleHolder(context: Context, order: PedidoJson): void {
  // Orders without a contract or without a customer cannot make anybody a member.
  const { id: personId, nome: personName } = order.pessoa ?? {};
  if (!order.contract || !personId) return;
  const holders = context.records(PartnershipContactSchema);
  // One service can count for several agreements, so the loop goes on after the first match.
  for (const agreement of agreements(context)) {
    if (!isTakenFor(context, agreement, order)) continue;
    // Noted before payment is looked at, so the order stays tied to the agreement even while it is
    // unpaid.
    noteTaken(context, agreement, order);
    const holder = { partnershipId: agreement.partnership.id, personId };
    // One entry for each person and agreement. If there is one, `endHolder` decides whether it
    // stays; if not, only a paid order makes it. The entry keeps the id of the first cycle, so
    // renewals of the contract belong to the same membership.
    const known = holders.first({ match: holder });
    if (known) endHolder(context, agreement, known);
    else if (isPaid(order)) holders.create({ ...holder, personName, contractId: firstIdOf(order) });
  }
}

joinSales("portalAgreements", {
  changed: settleHolder,
  /** Moves the membership if the contract gets another customer. What costs nothing is never paid: it counts with its discount. */
  stored: (context, order, before) => {
    // Without an earlier state there is nothing to compare, as with a new order.
    if (!order.contract || !before) return;
    // From here on this is the former customer. The memberships of the contract are looked up
    // under him, since they were made in his name.
    const personId = before.pessoa?.id;
    const isMoved = Boolean(personId) && personId !== order.pessoa?.id;
    const match = { personId, contractId: firstIdOf(order) };
    for (const former of isMoved ? context.records(PartnershipContactSchema).list({ match }) : []) {
      // An agreement that is no longer in the list is passed over, and the entry stays.
      const agreement = agreements(context).find(({ partnership }) => partnership.id === former.partnershipId);
      if (agreement) endHolder(context, agreement, former);
    }
    // After the former customer has been dealt with, the new one gets his membership if the
    // contract is paid. The comparison also notices an order that counts as paid without any
    // payment, through its discount alone.
    if (isMoved || isPaid(order) !== isPaid(before)) settleHolder(context, order);
  },
});

/** Removes a customer from the agreement, unless the staff has added him. */
function endHolder(context: Context, agreement: Agreement, { id, personId = "", contractId }: PartnershipContactJson) {
  // All that this person has taken for the agreement, not just the order that led here: whoever
  // has a second contract that covers him stays a member when the first one ends.
  const taken = takenFor(context, agreement, personId);
  // Remember the agreement: another service may be sold for it later.
  for (const order of taken) noteTaken(context, agreement, order);
  // An entry without `contractId` came from the staff and stays. Calling this for somebody who is
  // still covered changes nothing, which is why the daily run can pass every entry through it.
  if (contractId && !isCovered(taken)) context.records(PartnershipContactSchema).remove(id!);
}

// A contract can run out by its date alone, without any change to an order that would call
// `settleHolder`. This daily pass finds those cases.
everyDay(async (context) => {
  const holders = context.records(PartnershipContactSchema);
  // Leaves out the entries made by the staff, which `endHolder` would keep anyway.
  const conditions = [{ fieldName: "contractId", operator: "NOT_NULL" as const }];
  for (const agreement of agreements(context))
    await inPortions(
      holders.list({ match: { partnershipId: agreement.partnership.id }, conditions }),
      ({ id = "" }) => {
        // The list was read before the portions began. An entry may have been removed or changed
        // since, so each is read again just before it is judged.
        const holder = holders.find(id);
        if (holder) endHolder(context, agreement, holder);
      },
    );
});

// --- Membership cards

/** Groups a holder's cards by plan, newest first as in the list. */
function byPlan(context: Context, cards: readonly PedidoJson[]): PedidoJson[][] {
  // A group is known by its first card: `has` compares later cards with that one only. Groups
  // stand in the order in which their first cards appear.
  const plans: { has: (card: PedidoJson) => boolean; cards: PedidoJson[] }[] = [];
  for (const card of cards) {
    const plan = plans.find(({ has }) => has(card));
    if (plan) plan.cards.push(card);
    else plans.push({ has: samePlan(context, card), cards: [card] });
  }
  return plans.map((plan) => plan.cards);
}

// The first card of a plan passes the filter whatever its state, so `planoId`, its id, always
// names a card in the answer. With the history hidden, an unpaid renewal, the valid card and one
// expired last year become the first two.
rule(PortalService.method.listCards, (_request, context) => {
  const { carteirinhaBackgroundUrl: backgroundUrl, hideCarteirinhaHistory } = openPortal(context.store, context.orgId);
  const cards = byPlan(context, cardsOf(context, personId(context))).flatMap((plan) =>
    plan
      // The company can hide expired cards; the current one and its renewal are always shown.
      .filter((card, index) => !hideCarteirinhaHistory || !index || isUnpaid(card) || lastsUntil(card, today()))
      .map((card) => ({ ...contractView(context, card), planoId: plan[0]!.id })),
  );
  return { cards, backgroundUrl };
});

const photoSent = defineEvent({
  key: "portal.carteirinha.foto",
  name: "Foto de carteirinha a conferir",
  description: "Um cliente enviou a foto da carteirinha pelo portal, e ela só aparece depois da conferência",
  group: "portal",
  permission: "vendas.carteirinha.altera",
  hasGroups: true,
});

// The document must belong to the customer and be a card. The picture is read before the order is
// touched, so a file that cannot be used leaves no trace in its history.
rule(PortalService.method.uploadContractPhoto, ({ id, file, fileName }, context) => {
  const card = ownDocument(context, id, CARD);
  if (card.situacao === "CANCELADO") throw invalid("Esta carteirinha foi cancelada.");
  const picture = readPicture(file, fileName);
  // Works on `stored`, the order as it is at the time of the change, and not on `card` from above,
  // so that changes made in between are kept.
  const changed = changeOrder(
    context,
    id!,
    (stored) =>
      withEvent(
        context,
        withUploads(context, stored, [{ ...picture, pathTable: PHOTO_FOLDER }]),
        "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED",
        "Foto da carteirinha enviada pelo portal",
      ),
    { right: null },
  );
  // Sent after the change, so that a failed upload calls nobody. Further photos of the same card
  // carry the same tag.
  notify(context, {
    event: photoSent,
    title: `${card.pessoa?.nome} enviou a foto da carteirinha`,
    body: "Ela aparece no portal depois da sua conferência.",
    actionUrl: documentPath(card),
    tag: id,
  });
  return { contract: contractView(context, changed) };
});

rule(PortalService.method.renewContract, ({ id }, context) => {
  const card = ownDocument(context, id, CARD);
  // `renovacaoId` is set once the card has a renewal. It skips both refusals below, so that a
  // repeated request gets its answer even after the plan has ended.
  const { podeRenovar, renovacaoId, renovacaoDisponivelEm } = cardFacts(card);
  // The renewal may exist already, if the answer to the first try was lost.
  if (!renovacaoId && !podeRenovar) {
    // The order of the cases matters: a cancelled card may have been paid, and should not be told
    // to wait for a date.
    throw invalid(
      card.situacao === "CANCELADO"
        ? "Esta carteirinha foi cancelada. Fale com a empresa."
        : isPaid(card)
          ? `A renovação fica disponível a partir de ${dayText(renovacaoDisponivelEm)}.`
          : "Pague o ciclo atual antes de renovar.",
    );
  }
  // Asked only for a renewal that is still to be made.
  if (!renovacaoId && !isStillSold(context, card))
    throw invalid("Este plano não é mais oferecido. Contrate o atual pelo portal, ou fale com a empresa.");
  return { contract: contractView(context, renewCard(context, card.id!)) };
});
