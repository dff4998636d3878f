/** Orders to suppliers: created, issued, confirmed, and closed. */
import {
  PurchaseOrderSchema,
  PurchaseOrderService,
  type ListRequestJson,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
  type PurchaseOrderStatusJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import {
  AWAITED,
  CANCELLABLE,
  CLOSABLE,
  DRAFT,
  openQuantity,
} from "../../../src/modules/purchasing/shared/orderRules.ts";
import { demandSeen } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { demandFewLines } from "../../core/limits.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { lastMoment } from "../../core/zone.ts";
import { demandConsent, tellDearer } from "./orderApproval.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import {
  changePurchaseOrder,
  contentsOf,
  createPurchaseOrder,
  demandDraft,
  orderLabel,
  purchaseItem,
  purchaseOrders,
  settledOrder,
} from "./shared/orders.ts";

const { method } = PurchaseOrderService;

// --- The register

function listFilter({
  filter = {},
  statuses = [],
  vendorId,
  issueDateGte,
  issueDateLte,
  ids = [],
}: ListRequestJson): FilterJson {
  // An empty list or value adds no condition, so a bare request finds all that `filter` allows.
  // The last day is stretched by lastMoment: without it, orders issued later on that same day
  // would drop out.
  const conditions: FilterConditionJson[] = [
    ...(statuses.length ? [{ fieldName: "status", operator: "IN", value: statuses.join(",") } as const] : []),
    ...(vendorId ? [{ fieldName: "vendorId", value: vendorId }] : []),
    ...(issueDateGte ? [{ fieldName: "issueDate", operator: "GTE", value: issueDateGte } as const] : []),
    ...(issueDateLte ? [{ fieldName: "issueDate", operator: "LTE", value: lastMoment(issueDateLte) } as const] : []),
  ];
  // Conditions and ids of the request are added to those in `filter`, while its other members pass
  // through.
  return { ...filter, conditions: [...conditions, ...(filter.conditions ?? [])], ids: [...(filter.ids ?? []), ...ids] };
}

rule(method.list, (request, context) => {
  const filter = listFilter(request);
  return {
    purchaseOrderList: purchaseOrders(context).list(filter),
    total: String(purchaseOrders(context).count(filter)),
  };
});

rule(method.create, ({ purchaseOrder }, context) => {
  if (!purchaseOrder) throw invalid('A chamada não traz o registro em "purchaseOrder".', "purchaseOrder");
  // Copy the items only, without the order's history.
  const {
    confirmationDate: _1,
    cancelReason: _2,
    closeReason: _3,
    quotationId: _4,
    quotationNumber: _5,
    ...order
  } = purchaseOrder;
  return { purchaseOrder: createPurchaseOrder(context, order) };
});

/** Members that cannot change once the order was sent to the supplier. */
const CLOSED = [
  "vendorId",
  "freightMode",
  "freightAmount",
  "insuranceAmount",
  "otherAmount",
  "discountAmount",
] as const;

rule(method.update, ({ id, purchaseOrder, updateMask }, context) => {
  if (!purchaseOrder) throw invalid('A chamada não traz o registro em "purchaseOrder".', "purchaseOrder");
  return {
    purchaseOrder: changePurchaseOrder(context, id || purchaseOrder.id, (order) => {
      // Old and new state are both needed below: whether the order must still be a draft depends
      // on what the request really alters, not on what it sends.
      const next = changed(PurchaseOrderSchema, order, purchaseOrder, updateMask);
      // Absent and empty text count as equal here, so a page that sends "" for an absent supplier
      // changes nothing. An old page that sends the same discount of 25 passes on an issued order;
      // 100 in its place is refused.
      if (CLOSED.some((member) => (next[member] ?? "") !== (order[member] ?? ""))) demandDraft(order);
      return next;
    }),
  };
});

rule(method.delete, ({ id = "", hard }, context) => {
  const records = purchaseOrders(context);
  const order = records.find(id);
  // Drafts and cancelled orders can go. An unknown id falls through to success, so a repeated call
  // gets the same answer.
  if (order && order.status !== DRAFT && order.status !== "PURCHASE_ORDER_STATUS_CANCELED") {
    throw invalid(
      `${orderLabel(order)} já foi emitido. ${order.receipts?.length ? "Ele fica no histórico." : "Cancele-o antes de excluir."}`,
    );
  }
  if (order) records.delete(id, hard);
  return { success: true };
});

// --- Items

/** Adds or replaces an item. The page sends its id, so that a retry adds nothing twice. */
const withItem = (context: Context, order: PurchaseOrderJson, item: PurchaseOrderItemJson): PurchaseOrderJson => {
  demandDraft(order);
  const { items = [] } = order;
  // The test for `item.id` keeps an item sent without an id from matching a stored one; it is
  // added as new.
  const stored = items.find(({ id }) => item.id && id === item.id);
  const next = purchaseItem(context, { ...stored, ...item }, stored);
  if (stored) return { ...order, items: items.map((other) => (other === stored ? next : other)) };
  // Needed for additions alone: a replacement leaves the number of items as it is.
  demandFewLines(PurchaseOrderSchema, "items", [...items, next]);
  return { ...order, items: [...items, next] };
};

rule(method.addItem, ({ purchaseOrderId, item = {} }, context) => ({
  purchaseOrder: changePurchaseOrder(context, purchaseOrderId, (order) => withItem(context, order, item), {
    version: false,
  }),
}));

rule(method.updateItem, ({ purchaseOrderId, itemId, item = {} }, context) => ({
  purchaseOrder: changePurchaseOrder(
    context,
    purchaseOrderId,
    (order) => {
      // Without this check withItem would take the unknown id for a new item and bring back what a
      // colleague has just deleted.
      if (!order.items?.some(({ id }) => id === itemId)) throw invalid("Este item não está mais no pedido.", "itemId");
      return withItem(context, order, { ...item, id: itemId });
    },
    { version: false },
  ),
}));

rule(method.deleteItem, ({ purchaseOrderId, itemId }, context) => ({
  purchaseOrder: changePurchaseOrder(
    context,
    purchaseOrderId,
    (order) => {
      const items = order.items?.filter(({ id }) => id !== itemId) ?? [];
      // An item that is gone already answers the order unchanged, ahead of demandDraft, so a retry
      // succeeds even if the order was issued in between.
      if (items.length === order.items?.length) return order;
      demandDraft(order);
      return { ...order, items };
    },
    { version: false },
  ),
}));

// --- States

rule(method.issue, ({ id, shown }, context) => ({
  purchaseOrder: changePurchaseOrder(context, id, (order) => {
    // Issued already, by a call whose answer was lost.
    if (order.status === "PURCHASE_ORDER_STATUS_ISSUED") return order;
    demandDraft(order);
    // A caller that sends no `shown` is not held up; with it, the issue is refused if the order on
    // the screen differs from the stored one.
    if (shown)
      demandSeen(order, shown, contentsOf, {
        what: "O pedido",
        now: `${order.vendorName || "sem fornecedor"}, ${formataDinheiro(order.totalAmount)}`,
      });
    if (!order.vendorId) throw invalid("Escolha o fornecedor antes de emitir o pedido.", "vendorId");
    if (!order.items?.length) throw invalid("Inclua ao menos um item antes de emitir o pedido.", "items");
    // Consent is judged on the settled order and comes after the plain checks, so an order without
    // supplier or items is turned down for that first. tellDearer follows, because a refused issue
    // has nothing to tell.
    demandConsent(context, settledOrder(order));
    tellDearer(context, order);
    return { ...order, status: "PURCHASE_ORDER_STATUS_ISSUED", issueDate: order.issueDate ?? new Date().toISOString() };
  }),
}));

rule(method.confirm, ({ id, confirmationDate }, context) => ({
  purchaseOrder: changePurchaseOrder(context, id, (order) => {
    // A confirmed order passes too, so that its date can be corrected.
    if (!["PURCHASE_ORDER_STATUS_ISSUED", "PURCHASE_ORDER_STATUS_CONFIRMED"].includes(order.status!)) {
      throw invalid(
        order.status === DRAFT
          ? "Emita o pedido antes de confirmá-lo."
          : "Este pedido não espera mais a confirmação do fornecedor.",
      );
    }
    // The date sent wins, then the one stored, then now; confirming twice without a date thus
    // keeps the first.
    return {
      ...order,
      status: "PURCHASE_ORDER_STATUS_CONFIRMED",
      confirmationDate: confirmationDate ?? order.confirmationDate ?? new Date().toISOString(),
    };
  }),
}));

/**
 * Blank text counts as none: "  " is refused, and " Demorou " is stored as "Demorou".
 */
const demandReason = (reason = "") => {
  if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
  return reason.trim();
};

/** Ends an order; if it has ended already, answers it unchanged. */
const ending =
  (
    status: PurchaseOrderStatusJson,
    from: readonly PurchaseOrderStatusJson[],
    member: "cancelReason" | "closeReason",
    complaint: string,
  ) =>
  ({ id, reason }: { id?: string; reason?: string }, context: Context) => ({
    purchaseOrder: changePurchaseOrder(context, id, (order) => {
      // Comes first, so that a retry passes without the state check and without a reason; the
      // reason already stored stays.
      if (order.status === status) return order;
      if (!from.includes(order.status!)) throw new Refusal(409, "ORDER_STATE", complaint);
      return { ...order, status, [member]: demandReason(reason) };
    }),
  });

// Cancelling and closing share `ending` and differ in the states they start from: an order with 70
// of 120 received is refused here and can be closed instead.
rule(
  method.cancel,
  ending(
    "PURCHASE_ORDER_STATUS_CANCELED",
    CANCELLABLE,
    "cancelReason",
    "Mercadorias deste pedido já chegaram. Encerre-o: o que falta deixa de ser esperado.",
  ),
);
rule(
  method.close,
  ending(
    "PURCHASE_ORDER_STATUS_CLOSED",
    CLOSABLE,
    "closeReason",
    "Nada chegou deste pedido, ou ele já terminou. Para desistir da compra, cancele o pedido.",
  ),
);

/** Reopens an order whose rest is delivered after all. */
rule(method.reopen, ({ id }, context) => ({
  purchaseOrder: changePurchaseOrder(context, id, (order) => {
    // Already reopened or complete: a second call changes nothing.
    if (AWAITED.includes(order.status!) || order.status === "PURCHASE_ORDER_STATUS_RECEIVED") return order;
    if (order.status !== "PURCHASE_ORDER_STATUS_CLOSED")
      throw new Refusal(409, "ORDER_STATE", "Só um pedido encerrado pode ser reaberto.");
    // The state is worked out anew from the items: with 70 of 120 received 50 are open and the
    // order is partial again; with nothing open it is received.
    const isOpen = order.items?.some((item) => openQuantity(item) > 0);
    return {
      ...order,
      closeReason: "",
      status: isOpen ? "PURCHASE_ORDER_STATUS_PARTIAL" : "PURCHASE_ORDER_STATUS_RECEIVED",
    };
  }),
}));

// --- Printing

rule(method.report, async ({ id = "" }, context) => {
  const { createdByName, ...order } = purchaseOrders(context).get(id);
  // Named beside the buyer, where it is somebody else.
  const data = createdByName === order.buyerName ? order : { ...order, createdByName };
  return { response: await reportAnswer(context, { modulo: "purchase_order_impressao", data }) };
});

// Uses the filter of the list, so a report covers the same orders as a list with these settings.
rule(method.analyticReport, async ({ tipoRelatorio, listRequest = {} }, context) => ({
  response: await reportAnswer(context, {
    modulo: "purchase_order_relatorios",
    name: tipoRelatorio,
    filter: listFilter(listRequest),
  }),
}));
