/** Cash of earlier versions names no drawer: what open turns and closings that wait still count gets its own. */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { JsonObject } from "../../core/protoJson.ts";
import { Context } from "../../core/context.ts";
import { atStart } from "../../core/starting.ts";
import { closings } from "./shared/drawer.ts";
import { drawerOf, turnIds, turns } from "./shared/turns.ts";

/**
 * Runs at each start, but a single movement with a drawer is enough to leave the company as it is.
 * So the new names must be written all together or not at all.
 */
function nameDrawers(context: Context): void {
  const movements = context.records(MovimentoCaixaSchema);
  if (movements.exists({ conditions: [{ fieldName: "gaveta", operator: "NOT_NULL" }] })) return;
  const waiting = closings(context).list({ match: { situacao: "PENDENTE" } });
  // Other closings are left out, as their cash is no longer to be counted here. A closing whose
  // turn isn't found adds nothing.
  const counted = [
    ...turns(context).list({ match: { aberto: true } }),
    ...waiting.flatMap(({ turnoId = "" }) => turns(context).find(turnoId) ?? []),
  ];
  for (const turn of counted) {
    const own = movements.list({ match: { turnoId: turnIds(turn), tipoPagamento: "DINHEIRO" } });
    // The opening movement points to its turn by sourceId and has no turnoId, so the search by
    // turn misses it.
    const taken = movements.list({ match: { source: "ABERTURA", sourceId: turn.id, turnoId: "" } });
    for (const movement of [...own, ...taken]) {
      const data = { ...movement, gaveta: drawerOf(turn) } as JsonObject;
      context.store.put(MovimentoCaixaSchema.typeName, context.orgId, { id: movement.id!, data });
    }
  }
}

atStart((store) => {
  if (store.readOnly) return;
  // Each company has its own transaction.
  for (const { id: orgId } of new Context(store).orgs.list())
    store.transaction(() => nameDrawers(new Context(store, { orgId })));
});
