/** Lists of the stock on a past day, which the accountant may have already: what is entered for an earlier day changes them. */
import { InventarioSchema } from "#schema/inventario/inventario_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";

/** Marks lists that may no longer be right. */
export const DOUBTED = "stock.DoubtedInventory";

/** Goods have moved in this place as of that time: the lists since then are looked at again once all of it is stored. */
export function doubtInventories(context: Context, since: string, estoqueId = ""): void {
  if (dayOf(since) >= today()) return;
  context.store.lastly((read) => {
    const key = `inventories ${context.orgId} ${dayOf(since)} ${estoqueId}`;
    if (read.has(key)) return;
    read.set(key, true);
    const made = context.records(InventarioSchema).list({
      match: { estoqueId: ["", estoqueId] },
      conditions: [
        { fieldName: "geradoEm", operator: "NOT_NULL" },
        { fieldName: "data", operator: "GTE", value: startOf(dayOf(since)) },
        { fieldName: "data", operator: "LT", value: startOf(today()) },
      ],
    });
    for (const { id = "", mudouEm } of made)
      if (!mudouEm) context.store.put(DOUBTED, context.orgId, { id, data: { at: new Date().toISOString() } });
  });
}
