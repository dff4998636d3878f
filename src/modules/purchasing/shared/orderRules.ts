/** What page and gateway know alike of an order to a supplier. */
import type {
  PurchaseOrderItemJson,
  PurchaseOrderJson,
  PurchaseOrderStatusJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { fromCents, lineTotal, round, sum } from "../../../core/money/money.ts";
import { stockQuantity } from "../../nfe/shared/unitCost.ts";
import { productIdOf } from "../../products/shared/productIdOf.ts";

const status = (name: string) => `PURCHASE_ORDER_STATUS_${name}` as PurchaseOrderStatusJson;

export const DRAFT = status("DRAFT");
/** Issued, and not all of it has arrived. */
export const AWAITED: PurchaseOrderStatusJson[] = [status("ISSUED"), status("CONFIRMED"), status("PARTIAL")];
/** Nothing has arrived yet, so that the order can still be cancelled. */
export const CANCELLABLE: PurchaseOrderStatusJson[] = [DRAFT, status("ISSUED"), status("CONFIRMED")];
export const CLOSABLE: PurchaseOrderStatusJson[] = [status("PARTIAL"), status("RECEIVED")];

/** Quantities have decimals; what lies beyond these is noise of binary numbers. */
export const exactQuantity = (quantity: number): number => round(quantity, 6);

/** What is still to come of an item. */
export const openQuantity = ({ quantity = 0, receivedQuantity = 0 }: PurchaseOrderItemJson): number =>
  Math.max(0, exactQuantity(quantity - receivedQuantity));

/** The product as which the goods of an item are in stock: the ordered variation, or the product itself. */
export const stockedAs = ({ variationProductId, productId = "" }: PurchaseOrderItemJson): string =>
  variationProductId || productId;

/** "000.123/1" is note 123; a text without digits names none. */
export const noteNumber = (text: string | number = ""): number =>
  Number(/^\D*([\d.]+)/.exec(String(text))?.[1].replaceAll(".", "") ?? 0);

/** What the supplier's note brings of each item; nothing while it has goods that nobody has linked to a product yet. */
export function quantitiesOfNote(
  items: readonly PurchaseOrderItemJson[],
  goods: readonly NfeProdutoJson[],
): Record<string, number> | undefined {
  if (!goods.length || goods.some(({ produtoId }) => !produtoId)) return undefined;
  const brought = new Map<string, number>();
  for (const item of goods) {
    const id = productIdOf(item);
    brought.set(id, exactQuantity((brought.get(id) ?? 0) + stockQuantity(item)));
  }
  const ordered = items.map(stockedAs);
  // Of a product that got variations since it was ordered, they are received one by one.
  const ids = ordered.map((id) => {
    const isOther = (one: NfeProdutoJson) => one.produtoId === id && !ordered.includes(productIdOf(one));
    return brought.has(id) ? id : productIdOf(goods.find(isOther) ?? { produtoId: id });
  });
  return Object.fromEntries(
    items.map((item, index) => {
      const id = ids[index]!;
      const left = brought.get(id) ?? 0;
      // A surplus counts for the last item of the product.
      const isLast = !ids.includes(id, index + 1);
      const own = isLast ? left : Math.min(left, openQuantity(item));
      brought.set(id, exactQuantity(left - own));
      return [item.id!, own];
    }),
  );
}

/** Items with their amounts and places, and what the order comes to. Freight counts whoever bears it: it was typed because it is paid. */
export function withTotals(order: PurchaseOrderJson): PurchaseOrderJson {
  const items = (order.items ?? []).map((item, index) => ({
    ...item,
    sequence: index + 1,
    totalAmount: fromCents(lineTotal(item.unitPrice, item.quantity)),
  }));
  const subtotalAmount = sum(items.map(({ totalAmount }) => totalAmount));
  const totalAmount = sum([
    subtotalAmount,
    order.freightAmount,
    order.insuranceAmount,
    order.otherAmount,
    -Number(order.discountAmount ?? 0),
  ]);
  return { ...order, items, subtotalAmount, totalAmount };
}

/** The supplier as an order keeps him. Without address or contact those members are missing. */
export function vendorFields({ id, name, cpfCnpj, ident, address = [], contacts = [] }: PersonJson): PurchaseOrderJson {
  const [place] = address;
  const [contact] = contacts;
  return {
    vendorId: id,
    vendorName: name,
    vendorTaxId: cpfCnpj,
    vendorStateRegistration: ident,
    ...(place && {
      vendorAddress: place.address,
      vendorAddressNumber: place.number,
      vendorNeighborhood: place.neighborhood,
      vendorCity: place.city,
      vendorCityCode: place.cityCode,
      vendorState: place.state,
      vendorZipCode: place.zipCode,
    }),
    ...(contact && { vendorPhone: contact.phone, vendorEmail: contact.email }),
  };
}
