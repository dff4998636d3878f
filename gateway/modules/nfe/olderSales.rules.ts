/** Open sales whose notes were issued before sales knew which of their lines these name: they learn it once, at the first start. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { atStart } from "../../core/starting.ts";
import { withNotedLines } from "./shared/orders.ts";

/**
 * Gives each pending sale that has notaEm its linhasComNota, organisation by organisation and in
 * one transaction. The DONE record is saved in that same transaction, so a later start skips the
 * work.
 */
const DONE = "gateway.SalesWithNotedLines";

function renewSales(context: Context): void {
  const noted = { fieldName: "notaEm", operator: "NOT_NULL" } as const;
  for (const order of context.records(PedidoSchema).list({ match: { situacao: "PENDENTE" }, conditions: [noted] })) {
    const entry = context.store.get(PedidoSchema.typeName, context.orgId, order.id!);
    const { linhasComNota } = withNotedLines(context, order);
    if (!entry || !linhasComNota?.length) continue;
    // The stored entry is copied with this one field set, rather than saving the order as the list
    // returned it. Sales for which withNotedLines names no lines keep their entry untouched.
    const data = { ...entry.data, linhasComNota } as JsonObject;
    context.store.put(PedidoSchema.typeName, context.orgId, { ...entry, data });
  }
}

atStart((store) => {
  if (store.readOnly || store.get(DONE, "", "done")) return;
  store.transaction(() => {
    for (const { id: orgId = "" } of new Context(store).orgs.list()) renewSales(new Context(store, { orgId }));
    store.put(DONE, "", { id: "done", data: {} });
  });
});
