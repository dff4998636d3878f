/**
 * Suggestions of what to buy count on orders to suppliers. One that never comes, or was never sent, would keep its goods off that list until they run
 * out.
 */
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { countText, quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { AWAITED, DRAFT, openQuantity } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { orderLabel, purchaseOrders } from "./shared/orders.ts";

const late = defineEvent({
  key: "compras.pedido.atrasado",
  name: "Pedidos de compra que não chegaram",
  description:
    "Pedidos que o fornecedor não entregou no prazo, ou que ninguém emitiu: a sugestão de compras conta com eles",
  group: "estoque",
  permission: "compras.pedido.altera",
});

const TOLD = "gateway.LateOrders";
/** Carriers are a few days late now and then. */
const GRACE = 3;
const DRAFT_DAYS = 7;
/** So long an order without a day of delivery may take, and so far back the first look goes. */
const USUAL_DAYS = 30;

/** When somebody should ask what has become of an order. */
function lateFrom({ status, createdAt, issueDate, expectedDeliveryDate }: PurchaseOrderJson): Day {
  if (status === DRAFT) return addDays(dayOf(createdAt!), DRAFT_DAYS);
  return expectedDeliveryDate
    ? addDays(dayOf(expectedDeliveryDate), GRACE)
    : addDays(dayOf(issueDate ?? createdAt!), USUAL_DAYS);
}

function lineOf(order: PurchaseOrderJson): string {
  const { status, vendorName, expectedDeliveryDate, issueDate, createdAt, items = [] } = order;
  const open = items.filter((item) => openQuantity(item));
  const goods = someOf(open.map((item) => `${quantityText(openQuantity(item))} ${item.unit} de ${item.productName}`));
  const since =
    status === DRAFT
      ? `rascunho desde ${dayText(dayOf(createdAt!))}`
      : expectedDeliveryDate
        ? `previsto para ${dayText(dayOf(expectedDeliveryDate))}`
        : `emitido em ${dayText(dayOf(issueDate ?? createdAt!))}`;
  return `${[orderLabel(order), vendorName].filter(Boolean).join(", ")}, ${since}: ${goods}`;
}

/** Names each order once, on the day from which it is late. */
export function tellLateOrders(context: Context): void {
  const { store, orgId } = context;
  const now = today();
  const since = String(store.get(TOLD, orgId, "last")?.data.until ?? addDays(now, -USUAL_DAYS));
  if (since >= now) return;
  store.put(TOLD, orgId, { id: "last", data: { until: now } });
  const found = purchaseOrders(context)
    .list({ match: { status: [DRAFT, ...AWAITED] } })
    .filter((order) => order.items?.some(openQuantity) && lateFrom(order) >= since && lateFrom(order) < now);
  if (!found.length) return;
  notify(context, {
    event: late,
    title: `${countText(found.length, "pedido de compra sem entrega", "pedidos de compra sem entrega")}`,
    body: [
      ...found.map(lineOf),
      "A sugestão de compras conta com eles. Fale com o fornecedor, ou cancele o que já veio sem o pedido ou não vem mais.",
    ].join("\n"),
    actionUrl: found.length === 1 ? `/pedidos-compra?id=${found[0]!.id}` : "/pedidos-compra",
  });
}
everyDay(tellLateOrders);
