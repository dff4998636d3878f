/** Dashboard of sales that are still under warranty. */
import { PedidoToolsService, type WarrantyDashboardMesJson } from "#schema/pedido/tools_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { coveredItems, warrantyOf } from "../../../src/modules/orders/shared/warranty.ts";
import { rule } from "../../core/rules.ts";
import { orders, permittedTypes } from "./shared/orders.ts";
import { joinSales } from "./shared/joining.ts";

const MONTHS = 12;

joinSales("warranty", {
  complete: (_context, order) => {
    const warranty = warrantyOf(order);
    return warranty || order.warranty ? { ...order, warranty } : order;
  },
});

rule(PedidoToolsService.method.warrantyDashboard, (_request, context) => {
  const tipo = permittedTypes(context);
  if (!tipo.length) context.demand("vendas.pedido.consulta");
  const now = today();
  const months = Array.from({ length: MONTHS }, (_, index) => ({
    from: addMonths(`${now.slice(0, 7)}-01`, index),
    itens: 0,
    cents: 0,
  }));
  const totals = { items: 0, orders: 0, cents: 0 };
  const conditions = [{ fieldName: "warranty.activeUntil", operator: "GTE" as const, value: startOf(now) }];
  for (const order of orders(context).iterate({ match: { situacao: "FECHADO", tipo }, conditions })) {
    const covered = coveredItems(order).filter(({ end }) => end >= now);
    if (covered.length) totals.orders++;
    for (const { end, cents } of covered) {
      totals.items++;
      totals.cents += cents;
      for (const month of months) {
        if (month.from > end) break;
        month.itens++;
        month.cents += cents;
      }
    }
  }
  const breakdownMensal = months.map(({ from, itens, cents }): WarrantyDashboardMesJson => ({
    anoMes: from.slice(0, 7),
    itens,
    valor: fromCents(cents),
  }));
  return {
    totalItens: totals.items,
    totalPedidos: totals.orders,
    valorTotal: fromCents(totals.cents),
    breakdownMensal,
  };
});
