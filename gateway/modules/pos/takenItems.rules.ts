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
import { partsOf } from "../orders/shared/separate.ts";
import { withBill } from "../orders/shared/seenTotals.ts";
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
  const { primeiraEntrega, totalVisto } = order;
  // What was brought, or is on the kitchen's paper, was cooked.
  if (primeiraEntrega || line.entregue || isCooked(context, line)) return true;
  const entered = enteredAt(order, line.id);
  return entered < (totalVisto?.conta ?? "") || Date.now() - Date.parse(entered) > NOTHING_SERVED;
}

const FEE = "taxa de serviço";

/** What the customer no longer pays of freight or service fee, although he has had the same. */
function feesOff(context: Context, order: PedidoJson, before: PedidoJson): { name: string; amount: number }[] {
  if (toCents(order.valorSubtotal) !== toCents(before.valorSubtotal) || !isServed(context, before)) return [];
  return (["valorFrete", "acrescimoValor"] as const).flatMap((member) => {
    const amount = toCents(before[member]) - toCents(order[member]);
    const name = member === "valorFrete" ? "frete" : isAtTable(before) ? FEE : "acréscimo";
    return amount > 0 ? [{ name, amount }] : [];
  });
}

/** What a merged bill has from sales at no table, such as those of the counter or a room's nights: they never had a fee. */
const apartFrom = (context: Context, order: PedidoJson): Cents =>
  partsOf(context, order).reduce((sum, { part }) => sum + (isAtTable(part) ? 0 : toCents(part.valorSubtotal)), 0);

/**
 * The service fee that the guests were told, and that nobody has added before they paid, or refused it. It may have been refused
 * before they sat down, so in the end it is measured against what such a table pays.
 */
function feeLeftOut(context: Context, order: PedidoJson, before: PedidoJson): Cents {
  const feeOf = (one: PedidoJson) => toCents(withDueFee(context, one).acrescimoValor);
  if (order.situacao === "FECHADO") {
    const { consumptionControl, totalVisto } = order;
    const table = { ...consumptionControl, semTaxa: false };
    const valorSubtotal = fromCents(toCents(order.valorSubtotal) - apartFrom(context, order));
    const open = { ...order, situacao: "PENDENTE", acrescimoPercentual: 0, valorSubtotal };
    const usual = feeOf({ ...open, consumptionControl: table });
    const charged = Math.max(toCents(order.acrescimoValor), toCents(before.acrescimoValor));
    return Math.max(0, usual - charged - toCents(totalVisto?.taxa));
  }
  const isSame = toCents(order.valorSubtotal) === toCents(before.valorSubtotal);
  if (order.situacao === "CANCELADO" || !isSame || !isServed(context, before)) return 0;
  return Math.max(0, feeOf(before) - Math.max(feeOf(order), toCents(before.acrescimoValor)));
}

interface Told {
  /** How much less the bill asks for. */
  less: Cents;
  /** The service fee in it, or beside it if the bill never had one. */
  fee: Cents;
}
const nothing: Told = { less: 0, fee: 0 };

/** Tells what leaves the bill. */
function tellTaken(context: Context, order: PedidoJson, before: PedidoJson | undefined): Told {
  if (!context.caller.user || before?.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM")
    return nothing;
  const isBill = isAtTable(before) || Boolean(before.primeiraEntrega);
  if (!isBill && !soldLines(before).some((line) => isCooked(context, line))) return nothing;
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
  const fees = isBill ? feesOff(context, order, before) : [];
  const taken = [...items, ...fees, ...(leftOut ? [{ name: FEE, amount: leftOut }] : [])];
  const [first, ...others] = taken.map(({ name }) => name);
  const amount = taken.reduce((sum, one) => sum + one.amount, 0);
  tellTakenBack(context, {
    what: `${documentLabel(order)}: ${first}${others.length ? ` e mais ${countText(others.length, "item", "itens")}` : ""}`,
    amount,
    actionUrl: documentPath(order),
    // Guests refuse a dish or the fee every evening.
    isUsual: true,
  });
  const fee = taken.reduce((sum, one) => sum + (one.name === FEE ? one.amount : 0), 0);
  return { less: amount - leftOut, fee };
}

joinSales("takenItems", {
  // A bill that goes on was seen by the guests all the same, and what was delivered once was received.
  complete: (context, order, before) => {
    const now = new Date().toISOString();
    const brought = order.dataHoraEntrega ?? order.confirmationReceipt?.dateTime;
    // Anybody can write that it will have been brought one day.
    const primeiraEntrega =
      before?.primeiraEntrega ?? order.primeiraEntrega ?? (brought && brought > now ? now : brought);
    const isAsked = order.consumptionControl?.closingRequested;
    const totalVisto = isAsked ? withBill(context, order.totalVisto) : order.totalVisto;
    const { less, fee } = tellTaken(context, order, before);
    const contado = fromCents(toCents(order.totalVisto?.contado) + less);
    const taxa = fromCents(toCents(order.totalVisto?.taxa) + fee);
    return {
      ...order,
      ...(primeiraEntrega && { primeiraEntrega }),
      ...(totalVisto && { totalVisto }),
      ...((less || fee) && { totalVisto: { ...totalVisto, contado, taxa } }),
    };
  },
});
