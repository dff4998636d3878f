/** Tells once of each list of a past day that goods entered since have changed. Whoever accepts a note anew, to correct its bills, changes none. */
import { InventarioSchema } from "#schema/inventario/inventario_pb.js";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { inReaderThread } from "../../core/threads.ts";
import { isAsMade } from "./inventoryLines.ts";
import { DOUBTED } from "./shared/changedInventories.ts";

const outdated = defineEvent({
  key: "estoque.inventario.mudou",
  name: "Inventários desatualizados",
  description: "Mercadorias foram lançadas com data até a de um inventário que já estava gerado",
  group: "estoque",
  permission: "estoque.inventario.consulta",
});

/** Works out the whole stock of that day, so nobody waits for it. */
const isRight = inReaderThread("inventory as made", isAsMade);

export async function checkInventories(context: Context): Promise<void> {
  const { store, orgId } = context;
  const inventories = context.records(InventarioSchema);
  for (const { id, data } of store.list(DOUBTED, orgId)) {
    const before = inventories.find(id);
    const isKept = !before?.geradoEm || Boolean(before.mudouEm) || (await isRight(context, id));
    context.transaction(() => {
      const inventory = inventories.find(id);
      // What has come in meanwhile, or a list that was made again, is looked at next time.
      if (store.get(DOUBTED, orgId, id)?.data.at !== data.at || inventory?.geradoEm !== before?.geradoEm) return;
      store.remove(DOUBTED, orgId, id);
      if (isKept || !inventory) return;
      inventories.update(id, { ...inventory, mudouEm: new Date().toISOString() }, { version: false });
      notify(context, {
        event: outdated,
        title: `O inventário de ${dayText(dayOf(inventory.data!))} mudou depois de gerado`,
        body: "Mercadorias foram lançadas depois, com data até esse dia. Gere a lista de novo, e envie-a ao contador se ele já tem a anterior.",
        actionUrl: `/inventarios?id=${id}`,
        tag: id,
      });
    });
  }
}

everyMinute((store) => forEachCompany(store, checkInventories));
