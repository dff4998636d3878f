/** The service fee of tables, which comes by itself as soon as their money is asked for, whichever way it is paid. */
import type { ConsumptionControlJson } from "#schema/config/sales_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, percentOf, toCents } from "../../../core/money/money.ts";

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
