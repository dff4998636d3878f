/** Fines and interest of contract cycles. */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { CONTRACT } from "../../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, owedCents, paidCharges, payableCents } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { eachAlone } from "../../../core/pieces.ts";
import { changeOrder, orders } from "../../orders/shared/orders.ts";
import { tellTakenBack } from "../../orders/shared/takenBack.ts";
import { debtOn } from "../../titles/shared/debt.ts";
import { lateCharges, methodAt } from "../../titles/shared/titles.ts";
import { takesOnline } from "../../pos/shared/openCharges.ts";

/** Fine and interest rates: those of the contract, else the lowest of the payment methods for the cycle, as they were when it was made. */
function ratesOf(context: Context, cycle: PedidoJson) {
  const { contract = {}, createdAt } = cycle;
  const { multaPercentual, jurosMesPercentual } = contract;
  if (multaPercentual || jurosMesPercentual) return { multaPercentual, jurosMesPercentual };
  const [mildest] = context
    .records(PaymentMethodSchema)
    .list()
    .filter(({ id }) => takesOnline(cycle, id))
    .flatMap(({ id }) => methodAt(context, id, createdAt) ?? [])
    .filter(({ multa, juros }) => Number(multa) > 0 || Number(juros) > 0)
    .toSorted((a, b) => Number(a.multa) - Number(b.multa) || Number(a.juros) - Number(b.juros));
  return mildest && lateCharges(mildest);
}

/**
 * The day after which a cycle is late. One that the system makes after its due date, as when a suspended contract goes on, can't be late before
 * there is a bill.
 */
const lateAfter = ({ contract, createdAt }: PedidoJson): Day => {
  const due = dayOf(contract!.dueDate!);
  const made = contract!.renewalNumber && createdAt ? dayOf(createdAt) : due;
  return made > due ? made : due;
};

/** Fine and interest owed for a cycle on a day, in addition to its amount. */
export function lateChargesOf(context: Context, order: PedidoJson, day: Day = today()): Cents {
  const { tipo, situacao, origem, contract = {}, pagamentos = [] } = order;
  // A contract made in the portal begins with its first payment, which is therefore never late.
  const isUnbegun = origem === "portal" && !contract.renewalNumber;
  if (tipo !== CONTRACT || situacao !== "PENDENTE" || !contract.dueDate || lateAfter(order) >= day) return 0;
  if (contract.courtesy || isUnbegun) return 0;
  const rates = ratesOf(context, order);
  if (!rates) return 0;
  const paid = pagamentos.filter(isEffective).map(({ createdAt, valorPago, encargosValor }) => ({
    dataHora: createdAt,
    valor: fromCents(toCents(valorPago) - toCents(encargosValor)),
  }));
  const { fine, interest } = debtOn(
    { valor: fromCents(payableCents(order)), vencimento: startOf(lateAfter(order)), ...rates, pagamentos: paid },
    day,
  );
  return Math.max(0, fine + interest - paidCharges(order) - toCents(contract.encargosDispensados));
}

/** What another term, or a plain word, takes off a late cycle may be paid all the same. */
export function tellForgiven(context: Context, order: PedidoJson, before: PedidoJson): void {
  // Charges of each day change many cycles, and forgive nothing.
  if (!context.caller.user) return;
  const [was, now] = [before.contract, order.contract].map((contract) =>
    lateChargesOf(context, { ...before, contract }),
  );
  tellTakenBack(context, {
    what: `${documentLabel(order)}: multa e juros dispensados`,
    amount: was! - now!,
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** Updates the late charges of overdue cycles each day. */
export async function chargeLate(context: Context): Promise<void> {
  const late = orders(context).list({
    match: { tipo: CONTRACT, situacao: "PENDENTE" },
    conditions: [{ fieldName: "contract.dueDate", fieldType: "DATE", operator: "LTE", value: addDays(today(), -1) }],
  });
  await eachAlone(context, late, ({ id = "" }) => {
    const order = orders(context).find(id);
    const encargos = order ? fromCents(lateChargesOf(context, order)) : 0;
    const owed = order ? owedCents({ ...order, contract: { ...order.contract, encargos } }) : 0;
    if (order && owed !== toCents(order.divida)) changeOrder(context, id, (stored) => ({ ...stored }), { right: null });
  });
}
