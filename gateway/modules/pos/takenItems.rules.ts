/** Items that leave a bill after the customer has had them, at a table or delivered: whoever keeps what he paid for these is missed by no drawer. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText, quantityText } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines } from "../../../src/modules/orders/shared/limits.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { ENTERED } from "../orders/shared/orders.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";

/** What leaves a bill so soon after it was entered was a typing error. */
const NOTHING_SERVED = 10 * 60 * 1000;

const isAtTable = ({ consumptionControl }: PedidoJson) => Boolean(consumptionControl?.number);

/** Whether the guests have had a line, or the bill as a whole. Lines keep their time when their bill is joined with a new one. */
function isServed(
  { createdAt, primeiraEntrega, consumptionControl, alteracoes = [] }: PedidoJson,
  lineId?: string,
): boolean {
  if (primeiraEntrega) return true;
  const entered = alteracoes.find(({ id, tipo }) => id === lineId && tipo === ENTERED)?.createdAt ?? createdAt;
  return Boolean(consumptionControl?.closingRequestedAt) || Date.now() - Date.parse(entered!) > NOTHING_SERVED;
}

/** What the customer no longer pays of freight or service fee, although he has had the same. */
function feesOff(order: PedidoJson, before: PedidoJson): { name: string; amount: number }[] {
  if (toCents(order.valorSubtotal) !== toCents(before.valorSubtotal) || !isServed(before)) return [];
  return (["valorFrete", "acrescimoValor"] as const).flatMap((member) => {
    const amount = toCents(before[member]) - toCents(order[member]);
    const name = member === "valorFrete" ? "frete" : isAtTable(before) ? "taxa de serviço" : "acréscimo";
    return amount > 0 ? [{ name, amount }] : [];
  });
}

joinSales("takenItems", {
  // A bill that goes on was seen by the guests all the same, and what was delivered once was received.
  complete: (_context, order, before) => {
    const primeiraEntrega =
      before?.primeiraEntrega ?? order.primeiraEntrega ?? order.dataHoraEntrega ?? order.confirmationReceipt?.dateTime;
    const next = primeiraEntrega ? { ...order, primeiraEntrega } : order;
    const [control, known] = [order, before].map((one) => one?.consumptionControl);
    if (!control || control.closingRequestedAt || !known?.closingRequestedAt) return next;
    return { ...next, consumptionControl: { ...control, closingRequestedAt: known.closingRequestedAt } };
  },
  stored: (context, order, before) => {
    if (!before || before.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM") return;
    if (!isAtTable(before) && !before.primeiraEntrega) return;
    const isLeft = order.situacao !== "CANCELADO" && isAtTable(order) === isAtTable(before);
    const left = new Map((isLeft ? soldLines(order) : []).map((line) => [line.id, line]));
    // Less of it, a smaller size or without its extras: what a line asks for less is what counts.
    const items = soldLines(before).flatMap(({ id, nome, quantidade, valorSubtotal }) => {
      const now = left.get(id);
      const amount = toCents(valorSubtotal) - toCents(now?.valorSubtotal);
      const quantity = Number(quantidade) - Number(now?.quantidade ?? 0);
      const name = `${quantityText(quantity > 0 ? quantity : Number(quantidade))} × ${nome}`;
      return amount > 0 && isServed(before, id) ? [{ name, amount }] : [];
    });
    const taken = [...items, ...feesOff(order, before)];
    if (!taken.length) return;
    const [first, ...others] = taken.map(({ name }) => name);
    tellTakenBack(context, {
      what: `${documentLabel(order)}: ${first}${others.length ? ` e mais ${countText(others.length, "item", "itens")}` : ""}`,
      amount: taken.reduce((sum, { amount }) => sum + amount, 0),
      actionUrl: documentPath(order),
    });
  },
});
