/*
 * Holds the goods the company reports against the town's own records: what can still be loaded,
 * sold, found in each place, and at what cost. Each check hands compare a label, the value
 * expected from the town and the value the company gave. Stock, places and costs read the same
 * product list and look at different fields of it. The check on loads opens a shipment of its own
 * and cancels it at the end. The one on earlier days keeps state between runs: it notes the goods
 * of today, and compares that note on a later day.
 */
import type { InventarioJson } from "#schema/inventario/inventario_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf } from "../../src/core/money/days.ts";
import { outcome } from "../core/testCompanies.ts";
import { places } from "./places.ts";
import { toLoad, works } from "./production.ts";
import { freeStock, saleText, toDeliver } from "./sales.ts";
import { sentence } from "./story.ts";
import { perTown, productIds, products } from "./town.ts";

export const stillToDeliver = sentence(
  "What was paid and not handed over can still be loaded, and nothing else",
  async (town, compare) => {
    const waiting = [...town.closed].filter((sale) => sale.isDelivered && toDeliver(town, sale) > 0);
    if (!waiting.length) return;
    const { shipment } = await town.call<{ shipment: ShipmentJson }>("Ana", "POST", "/shipments", {
      shipment: { driverPersonId: "joao" },
    });
    for (const sale of waiting) {
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`);
      const load = (quantity: number) => {
        const items = [{ orderId: sale.id, orderItemId: pedido.produtos![0]!.id, quantity }];
        return outcome(town.call("Ana", "POST", `/shipments/${shipment.id}/orders`, { items }));
      };
      // With 3 pieces left, the first load takes 3 and the second asks for 4, which is too many
      // whether it adds to the first or replaces it. With none left the first is skipped, and
      // asking for 1 must already fail.
      const left = toLoad(town, sale);
      if (left) compare(`${left} pieces of ${saleText(town, sale)} to load`, "done", await load(left));
      const more = (await load(left + 1)).split(":")[0]!;
      compare(`one more piece of ${saleText(town, sale)} to load`, "NOT_ENOUGH_LEFT", more);
    }
    // Otherwise the pieces loaded for the test would stay on an open shipment.
    await town.call("Ana", "POST", `/shipments/${shipment.id}/cancel`, { reason: "Engano" });
  },
);

export const stock = sentence("The shop has what came, less what left and what is promised", async (town, compare) => {
  const found = await town.list<ProdutoJson>("/produtos/list", {});
  for (const id of productIds) {
    // A product that is not in the list, or comes without a total, counts as zero.
    const { quantidadeEstoqueTotal = 0 } = found.find((product) => product.id === id) ?? {};
    compare(`${products[id].name} that can be sold`, String(freeStock(town, id)), String(quantidadeEstoqueTotal));
  }
});

/** What there was on the last evening on which somebody looked. */
const evenings = perTown((): { day: string; goods: string }[] => []);

export const earlierInventory = sentence(
  "The inventory list of an earlier day has what there was in its evening",
  async (town, compare) => {
    const inventory = async (path: string, body = {}) =>
      (await town.call<{ inventario: InventarioJson }>("Ana", "POST", `/inventarios${path}`, body)).inventario;
    const listOf = async (day: string) => {
      const { id } = await inventory("", { inventario: { data: startOf(day) } });
      const { itens = [] } = await inventory(`/${id}/gerar`);
      return itens.map(({ produtoNome, quantidade }) => `${quantidade} ${produtoNome}`).join(", ");
    };
    // The last note is read before the new one is pushed. The other way round it would be today's,
    // and no earlier day would be compared.
    const [now, last] = [dayOf(new Date()), evenings(town).at(-1)];
    if (last && last.day < now) compare(`inventory of ${last.day}`, last.goods, await listOf(last.day));
    evenings(town).push({ day: now, goods: await listOf(now) });
  },
);

export const otherPlaces = sentence(
  "Each place has what was brought there, and nothing else",
  async (town, compare) => {
    const found = await town.list<ProdutoJson>("/produtos/list", {});
    for (const place of places(town))
      for (const id of productIds) {
        const held = found.find((product) => product.id === id)?.estoques?.[place.id]?.quantidade ?? 0;
        compare(`${products[id].name} in ${place.name}`, String(place.goods.get(id) ?? 0), String(held));
      }
  },
);

export const costs = sentence("Stock is worth what was paid for what lies there", async (town, compare) => {
  const found = await town.list<ProdutoJson>("/produtos/list", {});
  for (const id of productIds) {
    // What baskets cost is known when the last one is made.
    if (id === "cesta" && works(town).some(({ isOver, good }) => !isOver && good)) continue;
    const [paid, told] = [town.paper.costOf(id), 100 * (found.find((one) => one.id === id)?.custoMedio ?? 0)];
    // Goods that wait for their truck have left the system's average already.
    const isSame = Math.abs(paid - told) < Math.max(0.5, paid / 1000);
    // Up to a thousandth of the cost, but at least half a cent, may differ. If 20000 cents were
    // paid, 20015 passes and is shown as 20000, while 20025 is shown as it is and does not match.
    compare(`cost of ${products[id].name}`, Math.round(paid), isSame ? Math.round(paid) : told);
  }
});
