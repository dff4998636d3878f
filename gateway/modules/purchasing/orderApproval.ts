/** Which purchase orders need approval, and what whoever gives it reads once a week of the others. */
import {
  PurchaseOrderSchema,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, lineTotal, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { AWAITED, DRAFT, stockedAs } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { fold } from "../../core/filter.ts";
import { defineEvent } from "../../core/notifications.ts";
import { defineApproval, demandApproval, type Measures } from "../approvals/shared/approvals.ts";
import { orderLabel, purchaseOrders } from "./shared/orders.ts";

const APPROVAL = "compras.pedido.aprovacao";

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

const LATELY = 365;

/** What the order's goods have cost in the purchases of a year. The last price in their register can be typed, and creeps up with each order. */
function usualPrices(context: Context, { items = [] }: PurchaseOrderJson): (item: PurchaseOrderItemJson) => number {
  const bought = context.records(MovimentoEstoqueSchema).groupBy("custoUnitario", ["produtoId"], {
    match: {
      produtoId: items.map(stockedAs),
      origem: ["NFE_ENTRADA", "COMPRA"],
      tipo: "ENTRADA",
      estornoDeId: "",
      estornadoPorId: "",
    },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(today(), -LATELY)) }],
  });
  const prices = new Map(bought.map(({ values: [id = ""], sum: total, count }) => [id, total / count]));
  return (item) =>
    prices.get(fold(stockedAs(item))) || (context.records(ProdutoSchema).find(stockedAs(item))?.precoUltimaCompra ?? 0);
}

const dearer = defineEvent({
  key: "compras.pedido.mais_caro",
  name: "Compras mais caras que as do último ano",
  description: "Quanto cada comprador pagou a mais por produtos que subiram um terço ou mais: só no resumo da semana",
  group: "estoque",
  permission: APPROVAL,
});
/** Prices rise by so much now and then, and then the word of the week has it once. */
const FAR_DEARER = 4 / 3;

export function tellDearer(context: Context, order: PurchaseOrderJson): void {
  const usualPrice = usualPrices(context, order);
  const amount = addCents(
    (order.items ?? []).map((item) => {
      const { unitPrice = 0, quantity } = item;
      const usual = usualPrice(item);
      return usual && unitPrice >= FAR_DEARER * usual ? lineTotal(unitPrice - usual, quantity) : 0;
    }),
  );
  tellOfDay(context, dearer, "em compras mais caras que as do último ano", {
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
  // Whoever agrees may be away over the weekend, and the buyer has gone home when he answers.
  hours: 72,
  describe(id, context) {
    const order = purchaseOrders(context).get(id);
    const usualPrice = usualPrices(context, order);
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
        { label: "Total", value: formataDinheiro(order.totalAmount) },
      ],
      recordTable: {
        columns: ["Item", "Quantidade", "Preço", "Preço usual", "Total"],
        rows: (order.items ?? []).map((item) => {
          const usual = usualPrice(item);
          return {
            cells: [
              item.productName ?? "",
              `${(item.quantity ?? 0).toLocaleString("pt-BR")} ${item.unit}`,
              formataDinheiro(item.unitPrice),
              usual ? formataDinheiro(usual) : "",
              formataDinheiro(item.totalAmount),
            ],
          };
        }),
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
      .filter((other) => other.id !== id)
      .map(({ totalAmount }) => toCents(totalAmount))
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

const NEW_DAYS = 28;
/** Whether something was bought from the supplier before the last weeks. */
function isKnownSupplier(context: Context, { vendorId = "" }: PurchaseOrderJson): boolean {
  const conditions = [{ fieldName: "createdAt", operator: "LT", value: startOf(addDays(today(), -NEW_DAYS)) } as const];
  return (
    purchaseOrders(context).exists({ match: { vendorId }, conditions }) ||
    context.records(ContasSchema).exists({ match: { tipo: "pag", pessoaId: vendorId }, conditions })
  );
}

function tellUnapproved(context: Context, order: PurchaseOrderJson): void {
  // Of later deliveries only what goes beyond the order is new.
  const known = order.status === DRAFT ? 0 : toCents(purchaseOrders(context).get(order.id!).totalAmount);
  tellOfDay(context, unapproved, "em pedidos de compra menores do que os que pedem aprovação", {
    what: orderLabel(order),
    amount: toCents(order.totalAmount) - known,
    actionUrl: `/pedidos-compra?id=${order.id}`,
    words: isKnownSupplier(context, order) ? undefined : order.vendorName,
    callsNobody: true,
  });
}

/** Whether some orders are issued only with approval. */
export const needsConsent = (context: Context): boolean =>
  Boolean(context.records(ConfigSchema).find(context.orgId)?.compras?.emissaoPedidoExigeAprovacao);

/** Requires approval, for the order and for later deliveries beyond it. */
export function demandConsent(context: Context, order: PurchaseOrderJson): void {
  const { emissaoPedidoExigeAprovacao, emissaoPedidoValorMinimoAprovacao = 0 } =
    context.records(ConfigSchema).find(context.orgId)?.compras ?? {};
  if (!emissaoPedidoExigeAprovacao) return;
  const [least, own] = [emissaoPedidoValorMinimoAprovacao, order.totalAmount].map(toCents) as [Cents, Cents];
  const parts = own < least ? partsOfDay(context, order, least) : 0;
  if (own + parts < least) return tellUnapproved(context, order);
  const above = emissaoPedidoValorMinimoAprovacao
    ? ` Pedidos a partir de ${formataDinheiro(emissaoPedidoValorMinimoAprovacao)} precisam de aprovação.`
    : " A emissão precisa de aprovação.";
  const others = parts
    ? `, e com os outros pedidos de hoje a este fornecedor são ${formataDinheiro(fromCents(own + parts))}`
    : "";
  const reason = `${orderLabel(order)} soma ${formataDinheiro(order.totalAmount)}${others}.${above}`;
  demandApproval(context, { type: APPROVAL, recordId: order.id!, reason, scope: agreedOn(order) });
}
