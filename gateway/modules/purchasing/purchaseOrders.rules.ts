/** Orders to suppliers: created, issued, confirmed, and closed. */
import {
  PurchaseOrderSchema,
  PurchaseOrderService,
  type ListRequestJson,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
  type PurchaseOrderStatusJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addCents, fromCents, lineTotal, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import {
  AWAITED,
  CANCELLABLE,
  CLOSABLE,
  DRAFT,
  openQuantity,
  stockedAs,
} from "../../../src/modules/purchasing/shared/orderRules.ts";
import { demandSeen } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { demandFewLines } from "../../core/limits.ts";
import { defineEvent } from "../../core/notifications.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { lastMoment } from "../../core/zone.ts";
import { defineApproval, demandApproval, type Measures } from "../approvals/shared/approvals.ts";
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
  const conditions: FilterConditionJson[] = [
    ...(statuses.length ? [{ fieldName: "status", operator: "IN", value: statuses.join(",") } as const] : []),
    ...(vendorId ? [{ fieldName: "vendorId", value: vendorId }] : []),
    ...(issueDateGte ? [{ fieldName: "issueDate", operator: "GTE", value: issueDateGte } as const] : []),
    ...(issueDateLte ? [{ fieldName: "issueDate", operator: "LTE", value: lastMoment(issueDateLte) } as const] : []),
  ];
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
      const next = changed(PurchaseOrderSchema, order, purchaseOrder, updateMask);
      if (CLOSED.some((member) => (next[member] ?? "") !== (order[member] ?? ""))) demandDraft(order);
      return next;
    }),
  };
});

rule(method.delete, ({ id = "", hard }, context) => {
  const records = purchaseOrders(context);
  const order = records.find(id);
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
  const stored = items.find(({ id }) => item.id && id === item.id);
  const next = purchaseItem(context, { ...stored, ...item }, stored);
  if (stored) return { ...order, items: items.map((other) => (other === stored ? next : other)) };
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
      if (items.length === order.items?.length) return order;
      demandDraft(order);
      return { ...order, items };
    },
    { version: false },
  ),
}));

// --- States

const APPROVAL = "compras.pedido.aprovacao";
const money = (value: unknown) => Number(value ?? 0).toLocaleString("pt-BR", { style: "currency", currency: "BRL" });

/** Scope of an approval: this supplier, at most this amount, and these goods, for which fewer may not cost as much as all did. */
function agreedOn(order: PurchaseOrderJson): Measures {
  const { vendorId, items = [], totalAmount: valor = 0 } = order;
  const precos: Record<string, number> = {
    outros: sum([order.freightAmount, order.insuranceAmount, order.otherAmount, -(order.discountAmount ?? 0)]),
  };
  for (const { variationProductId, productId = "", unitPrice = 0 } of items) {
    const id = variationProductId || productId;
    precos[id] = Math.max(precos[id] ?? 0, unitPrice);
  }
  return { valor, parte: vendorId, precos };
}

const lastPrice = (context: Context, item: PurchaseOrderItemJson): number =>
  context.records(ProdutoSchema).find(stockedAs(item))?.precoUltimaCompra ?? 0;

const dearer = defineEvent({
  key: "compras.pedido.mais_caro",
  name: "Compras mais caras que a última",
  description: "Quanto cada comprador pagou a mais por produtos que subiram um terço ou mais: só no resumo da semana",
  group: "estoque",
  permission: APPROVAL,
});
/** Prices rise by so much now and then, and then the word of the week has it once. */
const FAR_DEARER = 4 / 3;

function tellDearer(context: Context, order: PurchaseOrderJson): void {
  const amount = addCents(
    (order.items ?? []).map((item) => {
      const [last, { unitPrice = 0, quantity }] = [lastPrice(context, item), item];
      return last && unitPrice >= FAR_DEARER * last ? lineTotal(unitPrice - last, quantity) : 0;
    }),
  );
  tellOfDay(context, dearer, "em compras mais caras que a última", {
    what: orderLabel(order),
    amount,
    actionUrl: `/pedidos-compra?id=${order.id}`,
    words: order.vendorName,
    callsNobody: true,
  });
}

defineApproval({
  type: APPROVAL,
  record: PurchaseOrderSchema,
  describe(id, context) {
    const order = purchaseOrders(context).get(id);
    return {
      recordLabel: orderLabel(order),
      recordRoute: `/pedidos-compra?id=${id}`,
      recordFields: [
        { label: "Fornecedor", value: order.vendorName ?? "" },
        { label: "Comprador", value: order.buyerName ?? "" },
        // Who enters an order for a colleague answers for it.
        ...(order.createdByName === order.buyerName
          ? []
          : [{ label: "Lançado por", value: order.createdByName ?? "" }]),
        { label: "Total", value: money(order.totalAmount) },
      ],
      recordTable: {
        columns: ["Item", "Quantidade", "Preço", "Última compra", "Total"],
        rows: (order.items ?? []).map((item) => ({
          cells: [
            item.productName ?? "",
            `${(item.quantity ?? 0).toLocaleString("pt-BR")} ${item.unit}`,
            money(item.unitPrice),
            lastPrice(context, item) ? money(lastPrice(context, item)) : "",
            money(item.totalAmount),
          ],
        })),
      },
      scope: { ...agreedOn(order) },
    };
  },
});

/** What else was ordered from the supplier today without approval: several orders may be one in parts. */
const partsOfDay = (context: Context, { id, vendorId }: PurchaseOrderJson, least: Cents): Cents =>
  addCents(
    purchaseOrders(context)
      .list({
        match: { vendorId, status: [...AWAITED, "PURCHASE_ORDER_STATUS_RECEIVED"] },
        conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(today()) }],
      })
      .flatMap((other) => (other.id === id ? [] : toCents(other.totalAmount)))
      .filter((amount) => amount < least),
  );

const unapproved = defineEvent({
  key: "compras.pedido.sem_aprovacao",
  name: "Pedidos de compra sem aprovação",
  description:
    "Quanto cada comprador pediu em pedidos menores do que os que precisam de aprovação: só no resumo da semana",
  group: "estoque",
  permission: APPROVAL,
});
function tellUnapproved(context: Context, order: PurchaseOrderJson): void {
  const earlier = { fieldName: "createdAt", operator: "LT", value: startOf(today()) } as const;
  const isKnown = purchaseOrders(context).exists({ match: { vendorId: order.vendorId }, conditions: [earlier] });
  tellOfDay(context, unapproved, "em pedidos de compra menores do que os que pedem aprovação", {
    what: orderLabel(order),
    amount: toCents(order.totalAmount),
    actionUrl: `/pedidos-compra?id=${order.id}`,
    // Only a new supplier is news.
    words: isKnown ? undefined : order.vendorName,
    callsNobody: true,
  });
}

/** Requires approval, for the order and for later deliveries beyond it. */
export function demandConsent(context: Context, order: PurchaseOrderJson): void {
  const { emissaoPedidoExigeAprovacao, emissaoPedidoValorMinimoAprovacao = 0 } =
    context.records(ConfigSchema).find(context.orgId)?.compras ?? {};
  if (!emissaoPedidoExigeAprovacao) return;
  const least = toCents(emissaoPedidoValorMinimoAprovacao);
  const parts = toCents(order.totalAmount) < least ? partsOfDay(context, order, least) : 0;
  // One order a day is what honest buyers do as well.
  if (toCents(order.totalAmount) + parts < least) return tellUnapproved(context, order);
  const above = emissaoPedidoValorMinimoAprovacao
    ? ` Pedidos a partir de ${money(emissaoPedidoValorMinimoAprovacao)} precisam de aprovação.`
    : " A emissão precisa de aprovação.";
  const others = parts
    ? `, com outros de hoje a este fornecedor ${money(fromCents(toCents(order.totalAmount) + parts))}`
    : "";
  const reason = `${orderLabel(order)} soma ${money(order.totalAmount)}${others}.${above}`;
  demandApproval(context, { type: APPROVAL, recordId: order.id!, reason, scope: agreedOn(order) });
}

rule(method.issue, ({ id, shown }, context) => ({
  purchaseOrder: changePurchaseOrder(context, id, (order) => {
    // Issued already, by a call whose answer was lost.
    if (order.status === "PURCHASE_ORDER_STATUS_ISSUED") return order;
    demandDraft(order);
    if (shown)
      demandSeen(order, shown, contentsOf, {
        what: "O pedido",
        now: `${order.vendorName || "sem fornecedor"}, ${money(order.totalAmount)}`,
      });
    if (!order.vendorId) throw invalid("Escolha o fornecedor antes de emitir o pedido.", "vendorId");
    if (!order.items?.length) throw invalid("Inclua ao menos um item antes de emitir o pedido.", "items");
    demandConsent(context, settledOrder(order));
    tellDearer(context, order);
    return { ...order, status: "PURCHASE_ORDER_STATUS_ISSUED", issueDate: order.issueDate ?? new Date().toISOString() };
  }),
}));

rule(method.confirm, ({ id, confirmationDate }, context) => ({
  purchaseOrder: changePurchaseOrder(context, id, (order) => {
    if (!["PURCHASE_ORDER_STATUS_ISSUED", "PURCHASE_ORDER_STATUS_CONFIRMED"].includes(order.status!)) {
      throw invalid(
        order.status === DRAFT
          ? "Emita o pedido antes de confirmá-lo."
          : "Este pedido não espera mais a confirmação do fornecedor.",
      );
    }
    return {
      ...order,
      status: "PURCHASE_ORDER_STATUS_CONFIRMED",
      confirmationDate: confirmationDate ?? order.confirmationDate ?? new Date().toISOString(),
    };
  }),
}));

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
      if (order.status === status) return order;
      if (!from.includes(order.status!)) throw new Refusal(409, "ORDER_STATE", complaint);
      return { ...order, status, [member]: demandReason(reason) };
    }),
  });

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
    if (AWAITED.includes(order.status!) || order.status === "PURCHASE_ORDER_STATUS_RECEIVED") return order;
    if (order.status !== "PURCHASE_ORDER_STATUS_CLOSED")
      throw new Refusal(409, "ORDER_STATE", "Só um pedido encerrado pode ser reaberto.");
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

rule(method.analyticReport, async ({ tipoRelatorio, listRequest = {} }, context) => ({
  response: await reportAnswer(context, {
    modulo: "purchase_order_relatorios",
    name: tipoRelatorio,
    filter: listFilter(listRequest),
  }),
}));
