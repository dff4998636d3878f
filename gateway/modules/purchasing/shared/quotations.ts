/** Quotations for other areas. */
import {
  QuotationSchema,
  type GeneratedPurchaseOrderJson,
  type QuotationItemJson,
  type QuotationJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { proposalTotal } from "../../../../src/modules/purchasing/shared/comparison.ts";
import { exactQuantity } from "../../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../../core/context.ts";
import { demandFewLines } from "../../../core/limits.ts";
import { newId, type Records } from "../../../core/records.ts";
import { boughtProduct, purchaseOrders, type PurchaseRow } from "./orders.ts";
import { ownCode } from "../../products/shared/find.ts";

export const quotations = (context: Context): Records<typeof QuotationSchema> => context.records(QuotationSchema);

export const quotationLabel = ({ number }: QuotationJson): string => `Cotação ${number}`;

export function quotationItem(
  context: Context,
  item: QuotationItemJson,
  stored?: QuotationItemJson,
): QuotationItemJson {
  const { quantity = 0, specifications } = item;
  const product = boughtProduct(context, item);
  return {
    id: stored?.id || item.id || newId(),
    productId: item.productId || product.id,
    variationProductId: item.variationProductId,
    productCode: ownCode(product),
    productName: product.nome,
    unit: item.unit || product.un,
    quantity: exactQuantity(quantity),
    specifications,
  };
}

/** Calculates numbers, counts and totals; each proposal has a line for each item. */
export function settledQuotation(quotation: QuotationJson): QuotationJson {
  const items = (quotation.items ?? []).map((item, index) => ({ ...item, sequence: index + 1 }));
  const proposals = (quotation.proposals ?? []).map((proposal) => {
    const known = new Map(proposal.items?.map((line) => [line.quotationItemId, line]));
    const lines = items.map(({ id, productName, unit, quantity }) => {
      const line = known.get(id);
      return { ...line, id: line?.id ?? newId(), quotationItemId: id, productName, unit, quantity };
    });
    const priced = { ...proposal, items: lines };
    return { ...priced, totalAmount: proposalTotal({ ...quotation, items }, priced) };
  });
  return { ...quotation, items, proposals, totalItems: items.length, totalProposals: proposals.length };
}

export function createQuotation(
  context: Context,
  { items = [], ...quotation }: Omit<QuotationJson, "items"> & { items?: readonly QuotationItemJson[] },
): QuotationJson {
  const { user } = context.caller;
  demandFewLines(QuotationSchema, "items", items);
  return context.transaction(() => {
    const records = quotations(context);
    return records.create(
      settledQuotation({
        ...quotation,
        ...(!quotation.requesterName && { requesterId: user?.id, requesterName: user?.name }),
        requestDate: quotation.requestDate ?? new Date().toISOString(),
        id: undefined,
        number: String(records.nextNumber("number")),
        status: "QUOTATION_STATUS_DRAFT",
        items: items.map((item) => quotationItem(context, { ...item, id: "" })),
        proposals: [],
      }),
    );
  });
}

/** Creates a draft quotation from rows, joining rows with the same product. Runs in the caller's transaction, if there is one. */
export function makeQuotation(
  context: Context,
  rows: readonly PurchaseRow[],
  header: QuotationJson = {},
): QuotationJson {
  const items = new Map<string, PurchaseRow>();
  for (const row of rows) {
    const id = row.variationProductId || row.productId;
    items.set(id, { ...row, quantity: row.quantity + (items.get(id)?.quantity ?? 0) });
  }
  return createQuotation(context, {
    ...header,
    items: [...items.values()].map(({ productId, variationProductId, quantity }) => ({
      productId,
      variationProductId,
      quantity,
    })),
  });
}

/** The quotation's orders that are neither cancelled nor deleted. */
export const standingOrders = (
  context: Context,
  { generatedOrders = [] }: QuotationJson,
): GeneratedPurchaseOrderJson[] =>
  generatedOrders.filter(({ orderId = "" }) => {
    const order = purchaseOrders(context).find(orderId);
    return order && order.status !== "PURCHASE_ORDER_STATUS_CANCELED";
  });

/** The quotation without cancelled orders, so that it can be awarded again. */
export function shownQuotation(context: Context, quotation: QuotationJson): QuotationJson {
  const generatedOrders = standingOrders(context, quotation);
  if (generatedOrders.length === (quotation.generatedOrders?.length ?? 0)) return quotation;
  const { generatedOrderId: _1, generatedOrderNumber: _2, ...rest } = quotation;
  const [first] = generatedOrders;
  return {
    ...rest,
    generatedOrders,
    ...(first && { generatedOrderId: first.orderId, generatedOrderNumber: first.orderNumber }),
  };
}
