/** What comes back first comes off what the customer still owes for the sale: off the open sale, then off its titles, the earliest due first. */
import type { PagamentoJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { owedText } from "../billing/shared/validity.ts";
import { currentTurn } from "../cash/shared/turns.ts";
import { orders, storeOrder } from "../orders/shared/orders.ts";
import { withFittingPlan } from "../orders/shared/plannedPayments.ts";
import { followSale } from "../titles/shared/receivables.ts";
import { lowerPayable, raisePayable } from "../titles/shared/titles.ts";
import { debtsFor, openOf, reducible, reductionsBy, refundFor, refundedBy, returns } from "./shared/returns.ts";

/** Takes an amount off what an open sale asks for itself; a negative one brings it back. Answers the stored return. */
function lowerSale(context: Context, order: PedidoJson, record: DevolucaoJson, amount: Cents): DevolucaoJson {
  const off = (before: number | undefined) => fromCents(toCents(before) + amount);
  const kept = returns(context).update(record.id!, { ...record, valorAbatido: off(record.valorAbatido) });
  storeOrder(context, withFittingPlan({ ...order, valorAbatido: off(order.valorAbatido) }, order, false), order);
  return kept;
}

/** Brings back what a cancelled return had taken off, each debt into the title that has it by now. */
function raiseDebts(context: Context, order: PedidoJson, record: DevolucaoJson): string[] {
  const reason = `Devolução nº ${record.numero} cancelada`;
  const debts = debtsFor(context, order);
  const told = reductionsBy(context, order, record.id!).map(({ title, payment }) =>
    owedText(context, debts, raisePayable(context, title.id!, payment.id!, reason)),
  );
  const off = toCents(record.valorAbatido);
  if (off) lowerSale(context, order, record, -off);
  return told;
}

/**
 * Brings sale and titles in line with a return: takes off what it pays of the customer's debt, or brings that back after it was cancelled. Called
 * twice, it changes nothing. Answers what the titles are worth now, as sentences.
 */
export function settleReturnDebts(context: Context, record: DevolucaoJson): string[] {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  if (!order) return [];
  if (record.situacao !== "FINALIZADA") return raiseDebts(context, order, record);
  const { owed, whole } = refundFor(context, record);
  const { debts: off, money, letter } = refundedBy(context, order, record);
  let left = Math.min(owed - off, owed + whole - off - money - letter);
  const ofSale = Math.min(left, openOf(order));
  if (ofSale > 0) {
    lowerSale(context, order, record, ofSale);
    left -= ofSale;
  }
  const prefix = `devolucao-${record.id}:`;
  const debts = debtsFor(context, order);
  const known = debts.flatMap(({ pagamentos = [] }) => pagamentos);
  let number = known.filter(({ id = "" }: PagamentoJson) => id.startsWith(prefix)).length;
  return reducible(context, order, left).flatMap(({ title, cents: amount }) => {
    if (!amount) return [];
    const reason = `Devolução nº ${record.numero}`;
    const lowered = lowerPayable(context, title.id!, { id: `${prefix}${++number}`, amount, reason, debts });
    // Who gives the goods back to the cashier gets his paper back from her.
    followSale(context, lowered, currentTurn(context)?.id);
    return owedText(context, [title], lowered);
  });
}
