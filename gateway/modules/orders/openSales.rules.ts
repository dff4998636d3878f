/**
 * Goods may leave with an order that is paid later. Where nobody ever pays it, its money may be in a pocket, and no count misses the
 * goods: now and then whoever releases refunds reads who has written such orders.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, mayHear, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { orders } from "./shared/orders.ts";

const RIGHT = "vendas.pedido.estorno";

const event = defineEvent({
  key: "vendas.abertas",
  name: "Vendas abertas sem pagamento",
  description: "Quantas vendas de cada colega continuam abertas, sem pagamento, com as mercadorias já fora do estoque",
  group: "vendas",
  permission: RIGHT,
});

/** Whoever takes goods along pays within these days, and reads are no more frequent. */
const DAYS = 7;
/** Where nobody was told before. */
const FIRST_DAYS = 60;
const TOLD = "gateway.OpenSales";

/** A service order waits for its customer, and one that is to be delivered later has its goods in the house. */
const isGone = ({ produtos = [], primeiraEntrega, previsaoEntrega = "", tipo }: PedidoJson): boolean =>
  Boolean(primeiraEntrega) ||
  (tipo === "ped" &&
    previsaoEntrega < new Date().toISOString() &&
    produtos.some(({ stockDecreaseApplied, comodato }) => stockDecreaseApplied && !comodato));

/** Each order is counted once, when it has come of age. */
export function tellOpenSales(context: Context): void {
  const { store, orgId } = context;
  const last = String(store.get(TOLD, orgId, "last")?.data.until ?? "");
  const until = startOf(addDays(today(), -DAYS));
  if (last > startOf(addDays(today(), -2 * DAYS))) return;
  const conditions: FilterConditionJson[] = [
    { fieldName: "tipo", operator: "IN", value: "ped,os" },
    { fieldName: "situacao", value: "PENDENTE" },
    { fieldName: "dataHoraRegistro", operator: "GTE", value: last || startOf(addDays(today(), -FIRST_DAYS)) },
    { fieldName: "dataHoraRegistro", operator: "LT", value: until },
  ];
  const writers = new Map<string, { name: string; count: number; cents: number }>();
  for (const order of orders(context).iterate({ conditions })) {
    const { userId = "", userName = "", valorTotalPago, divida } = order;
    const writer = userId ? context.users.find(userId) : undefined;
    if (toCents(valorTotalPago) || !toCents(divida) || !isGone(order)) continue;
    if (!writer || mayHear(context, RIGHT, writer)) continue;
    const known = writers.get(userId) ?? { name: userName, count: 0, cents: 0 };
    writers.set(userId, { ...known, count: known.count + 1, cents: known.cents + toCents(divida) });
  }
  context.transaction(() => {
    store.put(TOLD, orgId, { id: "last", data: { until } });
    if (!writers.size) return;
    const all = [...writers.values()].toSorted((one, other) => other.cents - one.cents);
    const count = all.reduce((sum, one) => sum + one.count, 0);
    notify(context, {
      event,
      title: `${countText(count, "venda aberta", "vendas abertas")} há mais de ${DAYS} dias, sem pagamento`,
      body: all
        .map(
          (one) => `${one.name}: ${countText(one.count, "venda", "vendas")}, ${formataDinheiro(fromCents(one.cents))}`,
        )
        .join("\n"),
      actionUrl: "/pedidos",
    });
  });
}
everyDay(tellOpenSales);
