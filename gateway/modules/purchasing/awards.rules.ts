/** Awards a quotation to suppliers, and creates the orders. */
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import {
  QuotationService,
  type GeneratedPurchaseOrderJson,
  type ProposalJson,
  type QuotationJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { compareProposals, isQuoted } from "../../../src/modules/purchasing/shared/comparison.ts";
import { stockedAs, vendorFields } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { createPurchaseOrder, orderLabel, purchaseOrders } from "./shared/orders.ts";
import { changeQuotation, proposalOf } from "./proposals.ts";
import { quotationLabel, quotations, standingOrders } from "./shared/quotations.ts";

const { method } = QuotationService;

rule(method.compare, ({ id = "" }, context) => ({ comparison: compareProposals(quotations(context).get(id)) }));

/** Refuses an award if a supplier has changed his proposal since the buyer looked. */
function demandSeen(proposals: readonly ProposalJson[], seenUntil: string | undefined): void {
  const changed = proposals.find(
    ({ receivedDate = "" }) => seenUntil && Date.parse(receivedDate) > Date.parse(seenUntil),
  );
  if (changed)
    throw new Refusal(
      409,
      "PROPOSAL_MEANWHILE",
      `Os preços de ${changed.vendorName} mudaram depois que você abriu a comparação. Confira os novos e escolha de novo.`,
    );
}

/** Awards the quotation; a new award replaces the former one. */
const award = (
  context: Context,
  id: string | undefined,
  choose: (quotation: QuotationJson) => Pick<QuotationJson, "approvedProposalId" | "winners">,
): QuotationJson =>
  changeQuotation(context, id, (quotation) => {
    if (quotation.status === "QUOTATION_STATUS_CANCELED") throw invalid(`${quotationLabel(quotation)} foi cancelada.`);
    if (standingOrders(context, quotation).length)
      throw new Refusal(
        409,
        "ORDERS_MADE",
        "Os pedidos desta cotação já foram gerados. Para escolher de novo, cancele-os antes.",
      );
    return {
      ...quotation,
      approvedProposalId: "",
      winners: [],
      generatedOrders: [],
      generatedOrderId: "",
      generatedOrderNumber: undefined,
      ...choose(quotation),
      status: "QUOTATION_STATUS_APPROVED",
    };
  });

rule(method.approve, ({ id, proposalId, seenUntil }, context) => ({
  quotation: award(context, id, (quotation) => {
    const proposal = proposalOf(quotation, proposalId);
    if (!proposal.items?.some(isQuoted))
      throw invalid(`${proposal.vendorName} ainda não informou preços.`, "proposalId");
    demandSeen([proposal], seenUntil);
    return { approvedProposalId: proposal.id };
  }),
}));

rule(method.selectWinners, ({ id, winners = [], seenUntil }, context) => ({
  quotation: award(context, id, (quotation) => {
    const chosen = winners.filter(({ proposalId }) => proposalId);
    if (!chosen.length) throw invalid("Escolha o fornecedor de ao menos um item.", "winners");
    demandSeen(
      chosen.map(({ proposalId }) => proposalOf(quotation, proposalId)),
      seenUntil,
    );
    for (const { quotationItemId, proposalId } of chosen) {
      const { vendorName, items = [] } = proposalOf(quotation, proposalId);
      const line = items.find((candidate) => candidate.quotationItemId === quotationItemId);
      if (!line || !isQuoted(line))
        throw invalid(`${vendorName} não cotou ${line?.productName ?? "este item"}.`, "winners");
    }
    if (new Set(chosen.map(({ quotationItemId }) => quotationItemId)).size < chosen.length)
      throw invalid("Um item tem um só vencedor.", "winners");
    return { winners: chosen };
  }),
}));

rule(method.cancel, ({ id, reason = "" }, context) => ({
  quotation: changeQuotation(context, id, (quotation) => {
    if (quotation.status === "QUOTATION_STATUS_CANCELED") return quotation;
    if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
    if (standingOrders(context, quotation).length)
      throw new Refusal(409, "ORDERS_MADE", "Os pedidos desta cotação já foram gerados. Cancele-os antes.");
    return {
      ...quotation,
      status: "QUOTATION_STATUS_CANCELED",
      cancelReason: reason.trim(),
      closeDate: new Date().toISOString(),
    };
  }),
}));

rule(method.close, ({ id, reason = "" }, context) => ({
  quotation: changeQuotation(context, id, (quotation) => {
    if (quotation.status === "QUOTATION_STATUS_CLOSED") return quotation;
    if (["QUOTATION_STATUS_CANCELED", "QUOTATION_STATUS_DRAFT"].includes(quotation.status!))
      throw invalid("Só uma cotação enviada a fornecedores pode ser encerrada.");
    if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
    return {
      ...quotation,
      status: "QUOTATION_STATUS_CLOSED",
      closeReason: reason.trim(),
      closeDate: new Date().toISOString(),
    };
  }),
}));

// --- Orders

interface Win {
  proposal: ProposalJson;
  itemIds: string[];
}

/** The items that each winner delivers: all of his proposal, or those that he won. */
function winsOf(quotation: QuotationJson): Win[] {
  const { approvedProposalId, winners = [], proposals = [] } = quotation;
  if (approvedProposalId) {
    const proposal = proposalOf(quotation, approvedProposalId);
    return [{ proposal, itemIds: proposal.items!.filter(isQuoted).map(({ quotationItemId = "" }) => quotationItemId) }];
  }
  return proposals.flatMap((proposal) => {
    const itemIds = winners.flatMap(({ proposalId, quotationItemId = "" }) =>
      proposalId === proposal.id ? quotationItemId : [],
    );
    return itemIds.length ? { proposal, itemIds } : [];
  });
}

/** A draft order with the winner's terms and his full freight. */
function orderOf(context: Context, quotation: QuotationJson, { proposal, itemIds }: Win): GeneratedPurchaseOrderJson {
  const { vendorId = "", vendorName, deliveryDays = 0, paymentTerms, freightAmount, notes, items = [] } = proposal;
  const person = context.records(PersonSchema).find(vendorId);
  if (!person) throw invalid(`${vendorName} não está mais no cadastro de pessoas.`);
  const { id, number } = createPurchaseOrder(context, {
    ...vendorFields(person),
    paymentTerms,
    freightAmount,
    notes,
    quotationId: quotation.id,
    quotationNumber: quotation.number,
    ...(deliveryDays && { expectedDeliveryDate: startOf(addDays(dayOf(new Date()), deliveryDays)) }),
    items: quotation
      .items!.filter((item) => itemIds.includes(item.id!))
      .map(({ productId, variationProductId, quantity, id: itemId }) => ({
        productId,
        variationProductId,
        quantity,
        unitPrice: items.find(({ quotationItemId }) => quotationItemId === itemId)!.unitPrice,
      })),
  });
  return { orderId: id, orderNumber: number, vendorId, vendorName };
}

/** Refuse to restore an order if its goods were ordered again since: the quotation names the valid orders. */
beforeRestoring(PurchaseOrderSchema, (context, { id, status, quotationId = "" }) => {
  const quotation = quotationId ? quotations(context).find(quotationId) : undefined;
  if (!quotation || status === "PURCHASE_ORDER_STATUS_CANCELED") return;
  const isNamed = quotation.generatedOrders?.some(({ orderId }) => orderId === id);
  if (!isNamed || quotation.status === "QUOTATION_STATUS_CANCELED")
    throw invalid(
      `A ${quotationLabel(quotation)} não conta mais com este pedido. Abra a cotação para ver os que valem.`,
    );
});

/** Two people may ask for prices of the same goods, or one of them orders while the other still compares: both would buy what is missing once. */
function demandNotOrdered(context: Context, { id, createdAt, items = [] }: QuotationJson, wins: readonly Win[]): void {
  const wanted = new Set(wins.flatMap(({ itemIds }) => itemIds));
  const goods = new Set(items.filter((item) => wanted.has(item.id!)).map(stockedAs));
  const found = purchaseOrders(context)
    .list({ conditions: [{ fieldName: "createdAt", operator: "GTE", value: createdAt }], limit: 0 })
    .filter(({ quotationId, status }) => quotationId !== id && status !== "PURCHASE_ORDER_STATUS_CANCELED")
    .flatMap((order) =>
      (order.items ?? [])
        .filter((item) => goods.has(stockedAs(item)))
        .map(
          ({ quantity = 0, unit, productName }) =>
            `${quantityText(quantity)} ${unit} de ${productName} (${[orderLabel(order).toLowerCase(), order.vendorName].filter(Boolean).join(", ")})`,
        ),
    );
  if (found.length)
    throw new Refusal(
      409,
      "JA_PEDIDO",
      `Desde que esta cotação começou, já foi pedido: ${someOf(found)}. Comprar também por esta cotação?`,
    );
}

rule(method.generatePurchaseOrder, ({ id, proposalId, besideOthers }, context) => {
  let made: GeneratedPurchaseOrderJson[] = [];
  const quotation = changeQuotation(context, id, (stored) => {
    if (stored.status === "QUOTATION_STATUS_CANCELED") throw invalid(`${quotationLabel(stored)} foi cancelada.`);
    if (proposalId && proposalId !== stored.approvedProposalId) {
      throw new Refusal(
        409,
        "AWARD_CHANGED",
        "A escolha dos vencedores mudou. Confira a cotação e gere os pedidos de novo.",
      );
    }
    const wins = winsOf(stored);
    if (!wins.length)
      throw invalid("Escolha a proposta vencedora, ou o fornecedor de cada item, antes de gerar os pedidos.");
    const standing = standingOrders(context, stored);
    const missing = wins.filter(({ proposal }) => !standing.some(({ vendorId }) => vendorId === proposal.vendorId));
    // All orders exist already: answer them.
    if (!missing.length && standing.length === stored.generatedOrders?.length) return stored;
    if (!besideOthers) demandNotOrdered(context, stored, missing);
    made = missing.map((win) => orderOf(context, stored, win));
    const generatedOrders = [...standing, ...made];
    const [{ orderId, orderNumber }] = generatedOrders as [GeneratedPurchaseOrderJson];
    return { ...stored, generatedOrders, generatedOrderId: orderId, generatedOrderNumber: orderNumber };
  });
  // Answer the new orders or, for a repeated call, the existing ones.
  const purchaseOrders = made.length ? made : (quotation.generatedOrders ?? []);
  const { orderId, orderNumber } = purchaseOrders[0] ?? {};
  return { quotation, purchaseOrderId: orderId, purchaseOrderNumber: orderNumber, purchaseOrders };
});
