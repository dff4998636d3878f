/** Contracts that were merged go on in one contract alone. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CONTRACT } from "../../../../src/modules/contracts/shared/cycles.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { firstIdOf, followingCycles } from "./cycles.ts";

const MERGED = "USADO EM MESCLAGEM";

const isOver = ({ situacao, contract: { status } = {} }: PedidoJson) =>
  status === "CONTRACT_STATUS_CANCELED" ||
  status === "CONTRACT_STATUS_INACTIVE" ||
  (situacao === "CANCELADO" && !status);

/**
 * Cycles whose days the customer pays in a merged contract, by their id, with the cycle into which theirs was merged.
 * Today a merged cycle names that one as its next. Before, it had none and was renewed beside it, again and again.
 */
export function takenOver(context: Context, order?: PedidoJson): Map<string, PedidoJson> {
  const found = new Map<string, PedidoJson>();
  const match = { tipo: CONTRACT, situacao: MERGED, ...(order && { "contract.firstId": firstIdOf(order) }) };
  for (const merged of orders(context).iterate({ match })) {
    const { mesclagemId = "", contract: { recurrenceCreatedId } = {} } = merged;
    const heir = recurrenceCreatedId === mesclagemId ? undefined : orders(context).find(mesclagemId);
    if (!heir) continue;
    const [, next] = followingCycles(context, heir);
    // The merged contract took one cycle over, and goes on in the next one of a part: the others go on by themselves as well.
    if (next && next.origemId !== heir.id && next.id !== heir.mesclagemId) continue;
    found.set(merged.id!, heir);
    // Where nothing is left of it, nothing is paid twice.
    if (isOver(followingCycles(context, heir).at(-1)!)) continue;
    for (const cycle of followingCycles(context, merged).slice(1)) {
      found.set(cycle.id!, heir);
      if (cycle.situacao === MERGED) break;
    }
  }
  return found;
}
