/** Orders to suppliers for everybody who makes them, and what is still to come. */
import {
  PurchaseOrderSchema,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import {
  AWAITED,
  DRAFT,
  exactQuantity,
  openQuantity,
  vendorFields,
  withTotals,
} from "../../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId, type Records } from "../../../core/records.ts";
import { ownCode } from "../../products/shared/find.ts";

export const purchaseOrders = (context: Context): Records<typeof PurchaseOrderSchema> =>
  context.records(PurchaseOrderSchema);

export const orderLabel = ({ number }: PurchaseOrderJson): string => `Pedido de compra ${number}`;

/** A product to buy: what purchase suggestions and quotations know of it. */
export interface PurchaseRow {
  productId: string;
  variationProductId?: string;
  productCode?: string;
  productName?: string;
  unit?: string;
  quantity: number;
  unitPrice?: number;
}

/** The product of an item, or why it cannot be bought so. */
export function boughtProduct(
  context: Context,
  { productId = "", variationProductId, quantity = 0 }: Partial<PurchaseRow>,
): ProdutoJson {
  const product = context.records(ProdutoSchema).find(variationProductId || productId);
  if (!product) throw invalid("Escolha um produto do cadastro.", "productId");
  if (!(quantity > 0)) throw invalid(`Informe a quantidade de ${product.nome}.`, "quantity");
  if (Object.values(product.variations ?? {}).some(({ active }) => active))
    throw invalid(`${product.nome} tem variações. Escolha uma delas.`, "productId");
  return product;
}

/** The item as it is kept: names and unit are the product's own, and what arrived is counted by receipts alone. */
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

/** The same goods at the same price are one item. */
function gathered(rows: readonly PurchaseRow[]): PurchaseRow[] {
  const items = new Map<string, PurchaseRow>();
  for (const row of rows) {
    const key = [row.variationProductId || row.productId, row.unitPrice ?? 0].join(" ");
    const known = items.get(key);
    items.set(key, known ? { ...known, quantity: known.quantity + row.quantity } : row);
  }
  return [...items.values()];
}

/** Refuses amounts that cannot be. */
export function settledOrder(order: PurchaseOrderJson): PurchaseOrderJson {
  const settled = withTotals(order);
  if (settled.items?.length && settled.totalAmount! < 0)
    throw invalid("O desconto é maior que o valor do pedido.", "discountAmount");
  return settled;
}

/** A new order, as a draft. State, number and totals are its own; items may be rows of `PurchaseRow`. */
export function createPurchaseOrder(
  context: Context,
  { items = [], ...order }: Omit<PurchaseOrderJson, "items"> & { items?: readonly PurchaseOrderItemJson[] },
): PurchaseOrderJson {
  const { user } = context.caller;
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
 * Draft orders from rows, one for each supplier; rows without one share an order that waits for its supplier. Runs in the
 * caller's transaction, if there is one.
 */
export function makePurchaseOrders(
  context: Context,
  rows: readonly (PurchaseRow & { vendorId?: string })[],
  header: PurchaseOrderJson = {},
): PurchaseOrderJson[] {
  const people = context.records(PersonSchema);
  const byVendor = Map.groupBy(rows, ({ vendorId = "" }) => (people.find(vendorId) ? vendorId : ""));
  return context.transaction(() =>
    [...byVendor].map(([vendorId, own]) =>
      createPurchaseOrder(context, {
        ...header,
        ...(vendorId && vendorFields(people.get(vendorId))),
        items: gathered(own),
      }),
    ),
  );
}

/**
 * What is ordered and has not arrived, by the product's id; of a variation, by its own. `withDrafts` counts orders that
 * nobody has issued yet: who suggests purchases wants them, or suggests the same goods twice.
 */
export function quantitiesOnOrder(context: Context, { withDrafts = false } = {}): Map<string, number> {
  const quantities = new Map<string, number>();
  for (const { items = [] } of purchaseOrders(context).iterate({
    match: { status: withDrafts ? [DRAFT, ...AWAITED] : AWAITED },
  })) {
    for (const item of items) {
      const id = item.variationProductId || item.productId!;
      quantities.set(id, exactQuantity((quantities.get(id) ?? 0) + openQuantity(item)));
    }
  }
  return quantities;
}

/** Changes an order and stores it with its totals. */
export function changePurchaseOrder(
  context: Context,
  id: string | undefined,
  change: (order: PurchaseOrderJson) => PurchaseOrderJson,
  { version = true } = {},
): PurchaseOrderJson {
  return context.transaction(() => {
    const order = purchaseOrders(context).get(id ?? "");
    const changed = change(order);
    return changed === order ? order : purchaseOrders(context).update(order.id!, settledOrder(changed), { version });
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
