/** Closes the orders of a shipment, and sums up their payments. */
import { PedidoService } from "#schema/pedido/service_pb.js";
import {
  ShipmentService,
  type InvoiceOrderResultJson,
  type ShipmentOrderItemJson,
  type ShipmentOrderJson,
} from "#schema/shipment/shipment_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { openCents } from "../../../src/modules/orders/shared/totals.ts";
import { rounded, saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { callRule, rule } from "../../core/rules.ts";
import { orders } from "../orders/shared/orders.ts";
import { isOver } from "../orders/shared/stages.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { askedBy, isBack, shipments, toCollect } from "./shipments.ts";

const method = ShipmentService.method;

/** The orders of a shipment, with merged ones counted once. */
const eachSale = (loaded: readonly ShipmentOrderJson[]): ShipmentOrderJson[] => [
  ...new Map(loaded.map((one) => [saleOnTruck(one), one])).values(),
];

/** Closes an order if its payments cover it; otherwise it waits for its money. */
async function invoice(
  context: Context,
  one: ShipmentOrderJson,
  asked: ReturnType<typeof askedBy>,
): Promise<InvoiceOrderResultJson | undefined> {
  // Use the order into which this one was merged.
  const orderId = saleOnTruck(one);
  // An order that was deleted is not found here; it gets its own message below, and the loop in
  // the caller goes on with the next one.
  const order = orders(context).find(orderId);
  // The answers below spread this one and change only what differs, so success stays false unless
  // it is set. The number falls back to the shipment's own entry when the order is gone.
  const result: InvoiceOrderResultJson = {
    orderId,
    orderNumber: order?.numero ?? one.orderNumber,
    success: false,
    message: "",
    pendingPayment: false,
    personName: order?.pessoa?.nome,
    balance: 0,
    deliveryStatus: one.deliveryStatus,
  };
  if (!order) return { ...result, message: "O pedido foi excluído." };
  // Undefined keeps the order out of the results, so one that is already closed counts neither as
  // invoiced nor as failed when the shipment is invoiced again.
  if (order.situacao !== "PENDENTE") return undefined;
  // Payments that are entered but not yet effectuated count as cover here. An order of 121.50
  // without payments goes back as pending with a balance of 121.5.
  const missing = openCents(order, { withEntered: true });
  if (missing > 0) return { ...result, pendingPayment: true, balance: fromCents(missing) };
  // This comes after the check for missing money, so goods that came back unpaid are reported as
  // pending payment and not with this message.
  if (isBack(one)) return { ...result, message: "O pedido não foi entregue: o pagamento lançado continua a efetivar." };
  // The driver has asked for the goods that he brought alone.
  const isPart = one.deliveryStatus === "DELIVERED" && !order.dataHoraEntrega && toCollect(order) > 0;
  // A part means that this truck has delivered while the order as a whole has no delivery time
  // yet. With 3 of 10 pots at 10 each on this truck, valor is 30 out of 100; for a whole order it
  // is 0.
  const valor = isPart ? asked({ ...one, toCollect: toCollect(order) }) : 0;
  const rest = "Falta entregar uma parte: o resto do pagamento lançado continua a efetivar.";
  // With nothing to ask for, this returns before the payment rule is called, so the entered
  // payments stay as they are.
  if (isPart && !valor) return { ...result, message: rest };
  try {
    const { pedido } = await callRule(PedidoService.method.effectuatePayments, { parentId: orderId, valor }, context);
    // Money was taken, yet success stays false because the order remains open; the caller
    // therefore counts it among the failed ones.
    if (isPart) return { ...result, message: `${formataDinheiro(valor)} recebidos. ${rest}` };
    // Only the state that the rule gives back decides on success; a call that went through without
    // closing the order is still reported as not done.
    return pedido?.situacao === "FECHADO"
      ? { ...result, success: true }
      : { ...result, message: "O pedido não tem valor a receber; feche-o na tela de pedidos." };
  } catch (error) {
    // A refusal concerns this order alone and becomes its message. Other errors go on up and end
    // the whole request.
    if (!(error instanceof Refusal)) throw error;
    return { ...result, message: error.message };
  }
}

rule(method.invoiceOrders, async ({ id = "" }, context) => {
  const shipment = shipments(context).get(id);
  const { status, orders: loaded = [] } = shipment;
  if (status === "CANCELLED") throw invalid("O carregamento foi cancelado.");
  const asked = askedBy(context, shipment);
  const results: InvoiceOrderResultJson[] = [];
  // Close each order by itself, so that a refusal does not stop the others.
  for (const order of eachSale(loaded)) {
    // Orders are invoiced one after the other, in the sequence that eachSale gives.
    const result = await invoice(context, order, asked);
    if (result) results.push(result);
  }
  // The shipment is read again, so that the answer shows it as it is after the loop. Orders that
  // wait for money are in the results but not in failedOrders, so the two counts need not add up
  // to the length of the list.
  return {
    shipment: shipments(context).get(id),
    results,
    invoicedOrders: results.filter(({ success }) => success).length,
    failedOrders: results.filter(({ success, pendingPayment }) => !success && !pendingPayment).length,
  };
});

rule(method.settlementReport, async ({ id = "", detailed = false }, context) => {
  const shipment = shipments(context).get(id);
  const { number, driverName, orders: loaded = [] } = shipment;
  const asked = askedBy(context, shipment);
  const data = eachSale(loaded).flatMap((one) => {
    const order = orders(context).find(saleOnTruck(one));
    // An empty list makes flatMap drop the row: deleted orders and those that are over do not
    // appear on the driver's paper.
    if (!order || isOver(order)) return [];
    const { numero, createdAt, pessoa, situacao, valorTotal, produtos } = order;
    // The driver answers for no money of goods that he has brought back, or that are paid later, as agreed.
    return {
      numero,
      createdAt,
      pessoa: { nome: pessoa?.nome, endCidade: pessoa?.endCidade },
      situacao: isBack(one) ? "NÃO ENTREGUE" : situacao,
      divida: isBack(one) ? 0 : asked({ ...one, toCollect: toCollect(order) }),
      valorTotal: isBack(one) ? 0 : valorTotal,
      ...(detailed && { produtos: produtos?.map(({ nome, quantidade, un }) => ({ nome, quantidade, un })) }),
    };
  });
  // Without a driver the second part is filtered out, and no separator is left dangling after the
  // shipment number.
  const head = {
    title: "Prestação de contas",
    filter: [`Carregamento nº ${number}`, driverName && `Motorista: ${driverName}`].filter(Boolean).join(" · "),
  };
  return {
    response: await reportAnswer(context, {
      modulo: "pedido_relatorios",
      name: "PedidosPorCidade",
      data: { ...head, data },
    }),
  };
});

// --- Paper

function chosen(context: Context, ids: readonly string[] = []) {
  // Repeated ids are dropped first, so a shipment prints once and the limit of 100 counts distinct
  // shipments.
  const list = [...new Set(ids)].map((id) => shipments(context).get(id));
  if (!list.length) throw invalid("Escolha os carregamentos a imprimir.", "ids");
  if (list.length > 100) throw invalid("Imprima até 100 carregamentos de uma vez.", "ids");
  return list;
}

/** The picking list: quantities by product over all orders. */
function goodsOf(loaded: readonly ShipmentOrderJson[]): ShipmentOrderItemJson[] {
  const goods = new Map<string, ShipmentOrderItemJson>();
  for (const item of loaded.flatMap(({ items = [] }) => items)) {
    // Items without a product are keyed by their own order line, so they stay apart instead of
    // being added up under one empty key.
    const key = item.productId || item.orderItemId!;
    // Adds to what the map already holds: 3 and then 2 of a product give 5. The other fields come
    // from the item seen last.
    goods.set(key, { ...item, quantity: rounded(Number(goods.get(key)?.quantity ?? 0) + Number(item.quantity ?? 0)) });
  }
  return [...goods.values()].toSorted((a, b) => (a.name ?? "").localeCompare(b.name ?? "", "pt-BR"));
}
/**
 * Sorts a copy, so the shipment's own sequence is left alone. Orders without a city come first,
 * and those of the same city keep their sequence.
 */
const byCity = (loaded: readonly ShipmentOrderJson[] = []) =>
  loaded.toSorted((a, b) => (a.city ?? "").localeCompare(b.city ?? "", "pt-BR"));

rule(method.print, async ({ ids }, context) => {
  const carregamentos = chosen(context, ids).map(
    ({ number, carrierName, driverName, vehiclePlate, orders: loaded = [] }) => ({
      number,
      carrierName,
      driverName,
      vehiclePlate,
      orders: byCity(loaded),
      produtos: goodsOf(loaded),
    }),
  );
  return reportAnswer(context, { modulo: "shipment_impressao", data: { carregamentos } });
});

// Sorting happens within each shipment before the lists are joined, so the orders of two trucks do
// not mix on paper.
rule(method.printOrders, ({ ids }, context) =>
  reportAnswer(context, {
    modulo: "shipment_pedidos",
    data: { pedidos: chosen(context, ids).flatMap(({ orders: loaded }) => byCity(loaded)) },
  }),
);
