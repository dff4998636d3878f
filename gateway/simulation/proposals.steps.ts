/*
 * Lets Ana set stock targets, turn the system's proposal into purchase orders, and receive the
 * goods. Targets and orders are kept per town, so a step finds what earlier ones left: ordering
 * looks for a target, and receiving for an order with pieces still to come. What a step notes
 * there, it notes only after the system has answered.
 */
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { GeraPedidosResponseJson } from "#schema/sugestaocompras/sugestao_compras_pb.js";
import { orders, proposal, targets, type Order } from "./proposals.ts";
import { NotNow, step } from "./story.ts";
import { productIds, products, type ProductId } from "./town.ts";

export const setTarget = step<{ product: ProductId; target: number }>({
  weight: 2,
  draw: (choice) => ({ product: choice.one(productIds), target: choice.one([1100, 1010, 1300, 900]) }),
  says: ({ product, target }) =>
    `Ana wants to have ${target} ${products[product].unit} of ${products[product].name} at any time.`,
  take: async ({ product, target }, town) => {
    const limits = { quantidadeMinima: target, quantidadeMaxima: target };
    await town.call("Ana", "PUT", "/produtos", {
      ...{ id: product, produto: limits, updateMask: { paths: Object.keys(limits) } },
    });
    targets(town).set(product, target);
  },
});

export const orderByProposal = step<object>({
  weight: 2,
  draw: (choice, town) => {
    // The chosen target is not used: choosing only asks that there is one.
    choice.one([...targets(town)]);
    return {};
  },
  says: () => "Ana orders from João what the system proposes to buy.",
  take: async (_, town) => {
    // Rows without an id or for goods outside `products` are left out. The others all go to João,
    // whatever vendor the row had.
    const items = (await proposal(town))
      .filter(({ productId = "" }) => productId in products)
      .map((row) => ({ ...row, vendorId: "joao", vendorName: "João" }));
    // Stock and open orders may already cover the targets; then no order is made.
    if (!items.length) throw new NotNow();
    const { purchaseOrderIds = [] } = await town.call<GeraPedidosResponseJson>(
      "Ana",
      "POST",
      "/sugestao-compras/gera-pedidos",
      { items, groupByVendor: true },
    );
    for (const id of purchaseOrderIds) {
      const { purchaseOrder } = await town.call<{ purchaseOrder: PurchaseOrderJson }>(
        "Ana",
        "POST",
        `/purchase-orders/${id}/issue`,
      );
      // The lines come from the issued order, since the receipt later needs its item ids.
      for (const { id: item, productId, quantity = 0 } of purchaseOrder.items ?? [])
        orders(town).push({ id, item: item!, product: productId as ProductId, quantity, came: 0 });
    }
    town.tell(items.map(({ quantity, productName }) => `${quantity} of ${productName}`).join(", "));
  },
});

export const receiveOrder = step<{ order: Order; quantity: number }>({
  weight: 4,
  draw: (choice, town) => {
    const order = choice.one(orders(town).filter(({ quantity, came }) => quantity > came));
    const left = order.quantity - order.came;
    // All that is left, or half of it rounded up: 7 give 7 or 4, and a last single piece gives 1
    // both ways.
    return { order, quantity: choice.one([left, Math.ceil(left / 2)]) };
  },
  says: ({ order, quantity }) =>
    `João brings ${quantity} ${products[order.product].unit} of ${products[order.product].name}.`,
  take: async ({ order, quantity }, town) => {
    const { id, item, product } = order;
    const { purchaseOrder } = await town.call<{ purchaseOrder: PurchaseOrderJson }>(
      "Ana",
      "POST",
      `/purchase-orders/${id}/receipt`,
      { receipt: { invoiceNumber: "S/N", items: [{ itemId: item, quantity }] } },
    );
    const { unitPrice = 0 } = purchaseOrder.items!.find((one) => one.id === item)!;
    order.came += quantity;
    // The order's price is turned into cents: 10 pieces at 2.5 are carried at 2500.
    town.paper.carry("João", "shop", product, quantity, order, quantity * unitPrice * 100);
  },
});
