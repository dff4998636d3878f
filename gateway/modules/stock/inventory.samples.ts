/** A sample of last month's inventory, made once all samples have moved their goods. */
import { InventarioService } from "#schema/inventario/inventario_pb.js";
import { callRuleNow } from "../../core/rules.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { makeList, storeList } from "./inventoryLines.ts";

export const after = ["stockHistory", "trackedGoods", "restaurant", "store", "workshop", "pharmacy", "station"];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const lastMonth = new Date();
  lastMonth.setDate(0);
  const { inventario } = callRuleNow(
    InventarioService.method.create,
    { inventario: { data: lastMonth.toISOString(), descricao: "Fechamento do mês" } },
    context,
  );
  context.transaction(() => storeList(context, inventario!, makeList(context, inventario!)));
};
export default sample;
