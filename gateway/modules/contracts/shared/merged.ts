/** Finds cycles that were replaced by a merged contract. */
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
 * Cycles that a merged contract has replaced, by their id, with the cycle into which their contract was merged. Today a
 * merged cycle names that one as its next; formerly it had none, and was renewed beside it.
 */
export function takenOver(context: Context, order?: PedidoJson): Map<string, PedidoJson> {
  const found = new Map<string, PedidoJson>();
  const match = { tipo: CONTRACT, situacao: MERGED, ...(order && { "contract.firstId": firstIdOf(order) }) };
  for (const merged of orders(context).iterate({ match })) {
    const { mesclagemId = "", contract: { recurrenceCreatedId } = {} } = merged;
    const heir = recurrenceCreatedId === mesclagemId ? undefined : orders(context).find(mesclagemId);
    if (!heir) continue;
    const [, next] = followingCycles(context, heir);
    // The merged contract replaced only one cycle, and continues one of its parts; the others are renewed on their own.
    if (next && next.origemId !== heir.id && next.id !== heir.mesclagemId) continue;
    found.set(merged.id!, heir);
    // If the merged contract has ended, nothing is paid twice.
    if (isOver(followingCycles(context, heir).at(-1)!)) continue;
    for (const cycle of followingCycles(context, merged).slice(1)) {
      found.set(cycle.id!, heir);
      if (cycle.situacao === MERGED) break;
    }
  }
  return found;
}
