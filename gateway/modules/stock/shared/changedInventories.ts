/** Lists of the stock on a past day, which the accountant may have already: what is entered for an earlier day changes them. */
import { InventarioSchema } from "#schema/inventario/inventario_pb.js";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { defineEvent, notify } from "../../../core/notifications.ts";

const outdated = defineEvent({
  key: "estoque.inventario.mudou",
  name: "Inventários desatualizados",
  description: "Mercadorias foram lançadas com data até a de um inventário que já estava gerado",
  group: "estoque",
  permission: "estoque.inventario.consulta",
});

/** Goods have moved in this place as of that time: tells once of each list that says otherwise. */
export function tellInventories(context: Context, since: string, estoqueId = ""): void {
  if (dayOf(since) >= today()) return;
  const inventories = context.records(InventarioSchema);
  const made = inventories.list({
    match: { estoqueId: ["", estoqueId] },
    conditions: [
      { fieldName: "geradoEm", operator: "NOT_NULL" },
      { fieldName: "data", operator: "GTE", value: startOf(dayOf(since)) },
      { fieldName: "data", operator: "LT", value: startOf(today()) },
    ],
  });
  for (const { id = "", ...inventory } of made) {
    if (inventory.mudouEm) continue;
    inventories.update(id, { ...inventory, mudouEm: new Date().toISOString() }, { version: false });
    notify(context, {
      event: outdated,
      title: `O inventário de ${dayText(dayOf(inventory.data!))} mudou depois de gerado`,
      body: "Mercadorias foram lançadas depois, com data até esse dia. Gere a lista de novo, e envie-a ao contador se ele já tem a anterior.",
      actionUrl: `/inventarios?id=${id}`,
      tag: id,
    });
  }
}
