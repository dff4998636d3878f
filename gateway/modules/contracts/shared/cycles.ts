/** The documents of one contract. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CONTRACT } from "../../../../src/modules/contracts/shared/cycles.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";

export const firstIdOf = ({ id = "", contract }: PedidoJson): string => contract?.firstId || id;

/** The cycle as before its renewal, whose document is gone. */
export const withoutNext = (order: PedidoJson): PedidoJson => ({
  ...order,
  contract: { ...order.contract, recurrenceCreatedId: "", recurrenceCreatedNumber: "" },
});

/** All cycles of the contract, the first one first. */
export const cyclesOf = (context: Context, order: PedidoJson): PedidoJson[] =>
  orders(context)
    // Asked for the type as well, SQLite may look through all contracts instead.
    .list({ match: { "contract.firstId": firstIdOf(order) } })
    .filter(({ tipo }) => tipo === CONTRACT)
    .sort(
      (a, b) =>
        (a.contract?.renewalNumber ?? 0) - (b.contract?.renewalNumber ?? 0) || Number(a.numero) - Number(b.numero),
    );

/** The cycle itself and those after it, as far as they were made. */
export function followingCycles(context: Context, order: PedidoJson): PedidoJson[] {
  const found = [order];
  for (let next = order.contract?.recurrenceCreatedId; next;) {
    const cycle = orders(context).find(next);
    if (!cycle || found.some(({ id }) => id === cycle.id)) break;
    found.push(cycle);
    next = cycle.contract?.recurrenceCreatedId;
  }
  return found;
}

export const isLatest = ({ contract }: PedidoJson): boolean => !contract?.recurrenceCreatedId && !contract?.takenBack;
