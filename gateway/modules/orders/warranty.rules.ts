/** What of the sales is still under warranty. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService, type WarrantyDashboardMesJson } from "#schema/pedido/tools_pb.js";
import { addMonths } from "../../../src/core/money/dueDates.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { warrantyStatus } from "../../../src/modules/orders/shared/warranty.ts";
import { rule } from "../../core/rules.ts";
import { orders, permittedTypes } from "./shared/orders.ts";

const MONTHS = 12;

/** The items that are covered now: the last day of each, and what it cost. */
function coveredItems({ produtos = [], servicos = [], dataHoraFechamento, ...order }: PedidoJson): { end: string; cents: number }[] {
  const items = [...produtos.map((line) => ({ line, total: line.valorTotal })), ...servicos.map((line) => ({ line, total: line.total }))];
  return items.flatMap(({ line, total }) => {
    const own = Number(order.diasGarantia ?? 0) > 0 ? order : (line as { diasGarantia?: number; dataFimGarantia?: string });
    const warranty = warrantyStatus({ dataFimGarantia: own.dataFimGarantia, diasGarantia: own.diasGarantia, dataHoraFechamento });
    return warranty.status === "active" ? [{ end: warranty.end, cents: toCents(total) }] : [];
  });
}

rule(PedidoToolsService.method.warrantyDashboard, (_request, context) => {
  const types = permittedTypes(context);
  if (!types.length) context.demand("vendas.pedido.consulta");
  const first = `${dayOf(new Date()).slice(0, 7)}-01`;
  const months = Array.from({ length: MONTHS }, (_, index) => ({ from: addMonths(first, index), itens: 0, cents: 0 }));
  const totals = { items: 0, orders: 0, cents: 0 };
  // Most sales have no warranty; they are not read.
  const orConditions = [
    ...["diasGarantia", "produtos[*].diasGarantia", "servicos[*].diasGarantia"].map((fieldName) => ({ fieldName, operator: "GT" as const, value: "0" })),
    ...["produtos[*].dataFimGarantia", "servicos[*].dataFimGarantia"].map((fieldName) => ({ fieldName, operator: "NOT_NULL" as const })),
  ];
  for (const order of orders(context).iterate({ match: { situacao: "FECHADO", tipo: types }, orConditions })) {
    const items = coveredItems(order);
    if (items.length) totals.orders++;
    for (const { end, cents } of items) {
      totals.items++;
      totals.cents += cents;
      for (const month of months) {
        if (month.from > end) break;
        month.itens++;
        month.cents += cents;
      }
    }
  }
  const breakdownMensal = months.map(({ from, itens, cents }): WarrantyDashboardMesJson => ({ anoMes: from.slice(0, 7), itens, valor: fromCents(cents) }));
  return { totalItens: totals.items, totalPedidos: totals.orders, valorTotal: fromCents(totals.cents), breakdownMensal };
});
