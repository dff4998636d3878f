/**
 * Items that leave a bill after the customer has had them, at a table, delivered or from the kitchen: no drawer misses what
 * somebody keeps of their price.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText, quantityText } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines, type SoldLine } from "../../../src/modules/orders/shared/limits.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { enteredAt } from "../orders/shared/orders.ts";
import { withDueFee } from "../orders/shared/serviceFee.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { printingOf } from "./production.rules.ts";

/** What leaves a bill so soon after it was entered was a typing error. */
const NOTHING_SERVED = 10 * 60 * 1000;

const isAtTable = ({ consumptionControl }: PedidoJson) => Boolean(consumptionControl?.number);

/** Whether the kitchen has its ticket, also one that "was not printed". */
const isCooked = (context: Context, { id, producaoQuantidade }: SoldLine): boolean =>
  Number(producaoQuantidade ?? 0) > 0 || Boolean(printingOf(context, id).isOut);

/** Whether the guests have had a line, or the bill as a whole. Lines keep their time when their bill is joined with a new one. */
function isServed(context: Context, order: PedidoJson, line: SoldLine = {}): boolean {
  const { primeiraEntrega, consumptionControl } = order;
  // What was brought, or is on the kitchen's paper, was cooked.
  if (primeiraEntrega || line.entregue || isCooked(context, line)) return true;
  const entered = Date.parse(enteredAt(order, line.id));
  return Boolean(consumptionControl?.closingRequestedAt) || Date.now() - entered > NOTHING_SERVED;
}

/** What the customer no longer pays of freight or service fee, although he has had the same. */
function feesOff(context: Context, order: PedidoJson, before: PedidoJson): { name: string; amount: number }[] {
  if (toCents(order.valorSubtotal) !== toCents(before.valorSubtotal) || !isServed(context, before)) return [];
  return (["valorFrete", "acrescimoValor"] as const).flatMap((member) => {
    const amount = toCents(before[member]) - toCents(order[member]);
    const name = member === "valorFrete" ? "frete" : isAtTable(before) ? "taxa de serviço" : "acréscimo";
    return amount > 0 ? [{ name, amount }] : [];
  });
}

/** The service fee that the guests were told, and that nobody has added before they paid, or refused it. */
function feeLeftOut(context: Context, order: PedidoJson, before: PedidoJson): Cents {
  if (order.situacao === "CANCELADO" || toCents(order.valorSubtotal) !== toCents(before.valorSubtotal)) return 0;
  if (order.situacao !== "FECHADO" && !isServed(context, before)) return 0;
  const [now, then] = [order, before].map((one) => toCents(withDueFee(context, one).acrescimoValor));
  const added = toCents(before.acrescimoValor);
  return Math.max(0, then! - Math.max(now!, added));
}

/** Tells what leaves the bill, and answers how much less it asks for. */
function tellTaken(context: Context, order: PedidoJson, before: PedidoJson | undefined): Cents {
  if (!context.caller.user || before?.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM") return 0;
  const isBill = isAtTable(before) || Boolean(before.primeiraEntrega);
  if (!isBill && !soldLines(before).some((line) => isCooked(context, line))) return 0;
  const isLeft = order.situacao !== "CANCELADO" && isAtTable(order) === isAtTable(before);
  const left = new Map((isLeft ? soldLines(order) : []).map((line) => [line.id, line]));
  // Less of it, a smaller size or without its extras: what a line asks for less is what counts.
  const items = soldLines(before).flatMap((line) => {
    const { id, nome, quantidade, valorSubtotal } = line;
    const now = left.get(id);
    const amount = toCents(valorSubtotal) - toCents(now?.valorSubtotal);
    const quantity = Number(quantidade) - Number(now?.quantidade ?? 0);
    const name = `${quantityText(quantity > 0 ? quantity : Number(quantidade))} × ${nome}`;
    return amount > 0 && (isBill ? isServed(context, before, line) : isCooked(context, line)) ? [{ name, amount }] : [];
  });
  const leftOut = isBill ? feeLeftOut(context, order, before) : 0;
  const taken = [
    ...items,
    ...(isBill ? feesOff(context, order, before) : []),
    ...(leftOut ? [{ name: "taxa de serviço", amount: leftOut }] : []),
  ];
  const [first, ...others] = taken.map(({ name }) => name);
  const amount = taken.reduce((sum, one) => sum + one.amount, 0);
  tellTakenBack(context, {
    what: `${documentLabel(order)}: ${first}${others.length ? ` e mais ${countText(others.length, "item", "itens")}` : ""}`,
    amount,
    actionUrl: documentPath(order),
    // Guests refuse a dish or the fee every evening.
    isUsual: true,
  });
  return amount - leftOut;
}

joinSales("takenItems", {
  // A bill that goes on was seen by the guests all the same, and what was delivered once was received.
  complete: (context, order, before) => {
    const now = new Date().toISOString();
    const brought = order.dataHoraEntrega ?? order.confirmationReceipt?.dateTime;
    // Anybody can write that it will have been brought one day.
    const primeiraEntrega =
      before?.primeiraEntrega ?? order.primeiraEntrega ?? (brought && brought > now ? now : brought);
    const [control, known] = [order, before].map((one) => one?.consumptionControl);
    const closingRequestedAt = control?.closingRequestedAt ?? known?.closingRequestedAt;
    const told = tellTaken(context, order, before);
    const contado = fromCents(toCents(order.totalVisto?.contado) + told);
    return {
      ...order,
      ...(primeiraEntrega && { primeiraEntrega }),
      ...(control && closingRequestedAt && { consumptionControl: { ...control, closingRequestedAt } }),
      ...(told && { totalVisto: { ...order.totalVisto, contado } }),
    };
  },
});
