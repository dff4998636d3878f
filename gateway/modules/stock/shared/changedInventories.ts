/** Lists of the stock on a past day, which the accountant may have already: what is entered for an earlier day changes them. */
import { InventarioSchema, type InventarioJson } from "#schema/inventario/inventario_pb.js";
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

type IsRight = (context: Context, inventory: InventarioJson) => boolean;
let isRight: IsRight = () => false;
/** Says how to find out whether a list is still right. */
export const checkLists = (check: IsRight): void => void (isRight = check);

/**
 * Goods have moved in this place as of that time: tells once of each list that says otherwise in the end. Whoever accepts a note anew, to correct its
 * bills, changes none.
 */
export function tellInventories(context: Context, since: string, estoqueId = ""): void {
  if (dayOf(since) >= today()) return;
  context.store.lastly((read) => {
    const key = `inventories ${context.orgId} ${dayOf(since)} ${estoqueId}`;
    if (!read.has(key)) tellChanged(context, since, estoqueId);
    read.set(key, true);
  });
}

function tellChanged(context: Context, since: string, estoqueId: string): void {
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
    if (inventory.mudouEm || isRight(context, { id, ...inventory })) continue;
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
