import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents } from "@/core/money/money";
import { sellersDiscount } from "@/modules/orders/shared/totals";

/**
 * The terms of a contract whose discount and surcharge are for this cycle alone. What it had already goes on in the next ones, unless just
 * this amount is said to be for this cycle.
 */
export function forThisCycle(order: PedidoJson, what?: "desconto" | "acrescimo", value?: number | null): ContractJson {
  const { contract = {}, acrescimoValor } = order;
  if (contract.adjustmentsThisCycleOnly) return contract;
  const { descontoPermanente: _1, acrescimoPermanente: _2, ...terms } = contract;
  const goesOn = (name: typeof what, cents: number) =>
    name === what && cents === toCents(value) ? 0 : fromCents(cents);
  const [off, more] = [goesOn("desconto", sellersDiscount(order)), goesOn("acrescimo", toCents(acrescimoValor))];
  return {
    ...terms,
    ...(off && { descontoPermanente: off }),
    ...(more && { acrescimoPermanente: more }),
    adjustmentsThisCycleOnly: true,
  };
}
