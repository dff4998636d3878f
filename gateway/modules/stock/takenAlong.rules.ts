/** Whoever loads the car writes an exit for the customer, and the office sells him the same goods afterwards: they have left stock twice. */
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { StockMovementSchema, type StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { joinSales } from "../orders/shared/joining.ts";

/** What lies with a customer until he sells it is billed within so many days. */
const DAYS_BACK = 60;
/** The exits that a sale was told of: those that are no sale are asked about once. */
const TOLD = "gateway.ExitTold";

const taken = defineEvent({
  key: "estoque.saida.vendida",
  name: "Mercadorias que saíram duas vezes",
  description: "Um cliente comprou o que já tinha saído do estoque para ele por uma saída",
  group: "estoque",
  permission: "estoque.movimento.cancela",
});

const amounts = (lines: readonly { produtoId?: string; variationProductId?: string; quantidade?: number }[]) => {
  const sums = new Map<string, number>();
  for (const line of lines) sums.set(productIdOf(line)!, (sums.get(productIdOf(line)!) ?? 0) + (line.quantidade ?? 0));
  return sums;
};

const pageOf = ({ id }: StockMovementJson) => `/saidas?id=${id}`;

/** An earlier exit for the customer that has all that he buys now. Once somebody has read of one and let it stand, the others are no sale either. */
function exitOf(
  context: Context,
  { pessoa, produtos = [], createdAt = "" }: PedidoJson,
): StockMovementJson | undefined {
  const sold = amounts(produtos.filter(({ stockDecreaseApplied, comodato }) => stockDecreaseApplied && !comodato));
  if (!pessoa?.id || !sold.size) return undefined;
  const exits = context
    .records(StockMovementSchema)
    .list({
      match: { type: "OUTPUT", situacao: "FINALIZADA", "pessoa.id": pessoa.id },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(today(), -DAYS_BACK)) }],
      limit: 0,
    })
    .filter(({ notaId, dataHoraMovimento = "", produtos: items = [] }) => {
      const left = amounts(items);
      const hasAll = [...sold].every(([product, quantity]) => (left.get(product) ?? 0) >= quantity);
      return !notaId && dataHoraMovimento <= createdAt && hasAll;
    });
  const { store, orgId } = context;
  const told = exits.filter(({ id = "" }) => store.get(TOLD, orgId, id));
  const isNoSale = told.some((exit) => {
    const id = exit.id!;
    if (store.get(TOLD, orgId, id)!.data.isNoSale) return true;
    const isRead = context.records(NotificationSchema).exists({ match: { actionUrl: pageOf(exit), read: true } });
    // All notices are searched for it only until then.
    if (isRead) store.put(TOLD, orgId, { id, data: { isNoSale: true } });
    return isRead;
  });
  return isNoSale ? undefined : exits.find((exit) => !told.includes(exit));
}

joinSales("takenAlong", {
  of: ["ped", "os"],
  changed: (context, order) => {
    const { user } = context.caller;
    const exit = user && order.situacao === "FECHADO" && !order.importado ? exitOf(context, order) : undefined;
    if (!exit) return;
    context.store.put(TOLD, context.orgId, { id: exit.id!, data: {} });
    const name = `saída nº ${exit.numero}`;
    const pieces = ({ produtos = [] }: PedidoJson | StockMovementJson) =>
      produtos.reduce((all, { quantidade = 0 }) => all + quantidade, 0);
    const rest = pieces(exit) > pieces(order) ? " Depois faça outra com o que continua com o cliente." : "";
    const notice = {
      event: taken,
      title: `${documentLabel(order)}: estas mercadorias já tinham saído do estoque?`,
      body: `${order.pessoa!.nome} as levou pela ${name}, de ${dayText(dayOf(exit.dataHoraMovimento!))}. Se são as mesmas, cancele a saída: a venda já as tira do estoque.${rest}`,
      actionUrl: pageOf(exit),
    };
    notifyKeeper(context, notice, user!.id, exit.userId);
  },
});
