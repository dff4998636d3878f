/** Orders to suppliers for other areas, and quantities on order. */
import {
  PurchaseOrderSchema,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { toCents } from "../../../../src/core/money/money.ts";
import { isAlike } from "../../../../src/core/services/bothChanged.ts";
import {
  AWAITED,
  DRAFT,
  exactQuantity,
  openQuantity,
  stockedAs,
  vendorFields,
  withTotals,
} from "../../../../src/modules/purchasing/shared/orderRules.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { writersOf } from "../../../core/colleagues.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { demandFewLines, mostLines } from "../../../core/limits.ts";
import { newId, type Records } from "../../../core/records.ts";
import { ownCode } from "../../products/shared/find.ts";

export const purchaseOrders = (context: Context): Records<typeof PurchaseOrderSchema> =>
  context.records(PurchaseOrderSchema);

export const orderLabel = ({ number }: PurchaseOrderJson): string => `Pedido de compra ${number}`;

/** A product to buy, as purchase suggestions and quotations pass it. */
export interface PurchaseRow {
  productId: string;
  variationProductId?: string;
  productCode?: string;
  productName?: string;
  unit?: string;
  quantity: number;
  unitPrice?: number;
}

/** The product of an item; refuses if it cannot be bought. */
export function boughtProduct(
  context: Context,
  { productId = "", variationProductId, quantity = 0 }: Partial<PurchaseRow>,
): ProdutoJson {
  const product = context.records(ProdutoSchema).find(variationProductId || productId);
  if (!product) throw invalid("Escolha um produto do cadastro.", "productId");
  if (!(quantity > 0)) throw invalid(`Informe a quantidade de ${product.nome}.`, "quantity");
  if (hasVariations(product)) throw invalid(`${product.nome} tem variações. Escolha uma delas.`, "productId");
  return product;
}

/** Prepares an item for storing: name and unit come from the product, the received quantity only from receipts. */
export function purchaseItem(
  context: Context,
  item: PurchaseOrderItemJson,
  stored?: PurchaseOrderItemJson,
): PurchaseOrderItemJson {
  const { quantity = 0, unitPrice = 0 } = item;
  const product = boughtProduct(context, item);
  return {
    id: stored?.id || item.id || newId(),
    productId: item.productId || product.id,
    variationProductId: item.variationProductId,
    productCode: ownCode(product),
    productName: product.nome,
    unit: product.un,
    quantity: exactQuantity(quantity),
    unitPrice,
    receivedQuantity: stored?.receivedQuantity ?? 0,
  };
}

/** Joins rows with the same goods and price. */
function gathered(rows: readonly PurchaseRow[]): PurchaseRow[] {
  const items = new Map<string, PurchaseRow>();
  for (const row of rows) {
    const key = [row.variationProductId || row.productId, row.unitPrice ?? 0].join(" ");
    const known = items.get(key);
    items.set(key, known ? { ...known, quantity: known.quantity + row.quantity } : row);
  }
  return [...items.values()];
}

/** Calculates an order's totals; refuses invalid amounts. */
export function settledOrder(order: PurchaseOrderJson): PurchaseOrderJson {
  const settled = withTotals(order);
  if (settled.items?.length && settled.totalAmount! < 0)
    throw invalid("O desconto é maior que o valor do pedido.", "discountAmount");
  return settled;
}

/** Creates a draft order. State, number and totals are set by the system; items may be rows of `PurchaseRow`. */
export function createPurchaseOrder(
  context: Context,
  { items = [], ...order }: Omit<PurchaseOrderJson, "items"> & { items?: readonly PurchaseOrderItemJson[] },
): PurchaseOrderJson {
  const { user } = context.caller;
  demandFewLines(PurchaseOrderSchema, "items", items);
  return context.transaction(() => {
    const records = purchaseOrders(context);
    const lines = items.map((item) => purchaseItem(context, { ...item, id: "" }));
    return records.create(
      settledOrder({
        freightMode: "FREIGHT_MODE_CIF",
        ...order,
        ...(!order.buyerName && { buyerId: user?.id, buyerName: user?.name }),
        id: undefined,
        number: String(records.nextNumber("number")),
        status: DRAFT,
        items: lines,
        receipts: [],
        createdById: user?.id,
        createdByName: user?.name ?? "Sistema",
      }),
    );
  });
}

/**
 * Creates a draft order for each supplier, or several where it would grow too long; rows without a supplier share those for which he is chosen
 * later. Runs in the caller's transaction, if there is one.
 */
export function makePurchaseOrders(
  context: Context,
  rows: readonly (PurchaseRow & { vendorId?: string })[],
  header: PurchaseOrderJson = {},
): PurchaseOrderJson[] {
  const people = context.records(PersonSchema);
  const byVendor = Map.groupBy(rows, ({ vendorId = "" }) => (people.find(vendorId) ? vendorId : ""));
  const most = mostLines(PurchaseOrderSchema, "items");
  return context.transaction(() =>
    [...byVendor].flatMap(([vendorId, own]) =>
      [...Map.groupBy(gathered(own), (_, index) => Math.floor(index / most)).values()].map((items) =>
        createPurchaseOrder(context, { ...header, ...(vendorId && vendorFields(people.get(vendorId))), items }),
      ),
    ),
  );
}

/** Quantities on order by product; variations count separately. `withDrafts` includes drafts, so that purchase suggestions do not repeat them. */
export function quantitiesOnOrder(context: Context, { withDrafts = false } = {}): Map<string, number> {
  const quantities = new Map<string, number>();
  for (const { items = [] } of purchaseOrders(context).iterate({
    match: { status: withDrafts ? [DRAFT, ...AWAITED] : AWAITED },
  })) {
    for (const item of items) {
      const id = stockedAs(item);
      quantities.set(id, exactQuantity((quantities.get(id) ?? 0) + openQuantity(item)));
    }
  }
  return quantities;
}

/** Members that the supplier sees, for detecting changes. */
export const contentsOf = ({ vendorId, items = [], ...order }: PurchaseOrderJson) => ({
  vendorId,
  items: items.map(({ productId, variationProductId, quantity, unitPrice }) => [
    variationProductId || productId,
    quantity,
    unitPrice,
  ]),
  amounts: [order.freightAmount, order.insuranceAmount, order.otherAmount, order.discountAmount].map(toCents),
});

/** Changes an order and stores it with its totals. Whoever changes what is ordered has written it too. */
export function changePurchaseOrder(
  context: Context,
  id: string | undefined,
  change: (order: PurchaseOrderJson) => PurchaseOrderJson,
  { version = true } = {},
): PurchaseOrderJson {
  return context.transaction(() => {
    const order = purchaseOrders(context).get(id ?? "");
    const changed = change(order);
    if (changed === order) return order;
    const isSame = isAlike(contentsOf(changed), contentsOf(order));
    const createdByName = isSame ? order.createdByName : writersOf(context, order.createdByName);
    const records = purchaseOrders(context);
    const isOther = records.endSteps(order.id!);
    return records.update(order.id!, settledOrder({ ...changed, createdByName }), { version: version || isOther });
  });
}

export function demandDraft(order: PurchaseOrderJson): void {
  if (order.status !== DRAFT)
    throw new Refusal(
      409,
      "ORDER_ISSUED",
      `${orderLabel(order)} já foi emitido: itens, fornecedor e valores não mudam mais.`,
    );
}
