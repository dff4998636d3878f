/** The service fee of tables, which comes by itself as soon as their money is asked for, whichever way it is paid. */
import type { ConsumptionControlJson } from "#schema/config/sales_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { asPercent, fromCents, percentOf, proportion, toCents } from "../../../core/money/money.ts";
import { openCents, paidCents } from "./totals.ts";

/** The percentage that the sale will still get; guests may have refused it. */
export function dueFee(
  { id, situacao, acrescimoPercentual, consumptionControl }: PedidoJson,
  { autoApplyServiceFee, defaultServiceFeePercent, sectors }: ConsumptionControlJson = {},
): number {
  const isDue = autoApplyServiceFee && sectors?.some(({ active }) => active) && !Number(acrescimoPercentual ?? 0);
  const isOpenTable = id && situacao === "PENDENTE" && consumptionControl?.number && !consumptionControl.semTaxa;
  return isDue && isOpenTable ? Math.max(0, Number(defaultServiceFeePercent ?? 0)) : 0;
}

/** What the fee changes in the sale. */
export const feeMembers = ({ valorSubtotal }: PedidoJson, percent: number): PedidoJson => ({
  acrescimoPercentual: percent,
  acrescimoFixo: false,
  acrescimoValor: fromCents(percentOf(toCents(valorSubtotal), percent)),
});

/** Whether those who still have to pay are asked for a fee: what others have paid of a refused one is theirs. Joined bills may bring one along. */
export const asksForFee = (sale: PedidoJson): boolean =>
  toCents(sale.acrescimoValor) > 0 && !(sale.consumptionControl?.semTaxa && paidCents(sale));

/**
 * What changes when the guests take the fee on (`usual` percent) or refuse it. Those who have paid have settled theirs: it changes
 * for who is left at the table. If only so much is open as the fee is, all goods are paid, and that is what was refused.
 */
export function toggledFee(sale: PedidoJson, isOn: boolean, usual: number): PedidoJson {
  if (!paidCents(sale)) return feeMembers(sale, isOn ? usual : 0);
  const [fee, subtotal, open] = [toCents(sale.acrescimoValor), toCents(sale.valorSubtotal), openCents(sale)];
  const percent = Math.max(usual, Number(sale.acrescimoPercentual ?? 0));
  const refused = open <= fee ? open : Math.min(fee, proportion(open, percent, 100 + percent));
  const next = isOn ? Math.min(fee + percentOf(open, usual), percentOf(subtotal, usual)) : fee - refused;
  return {
    acrescimoPercentual: asPercent(next, subtotal, 3),
    // Who has refused it pays none on what he still orders.
    acrescimoFixo: !isOn,
    acrescimoValor: fromCents(next),
  };
}
