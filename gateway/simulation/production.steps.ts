import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { step } from "./story.ts";
import { basket } from "./town.ts";

/** Baskets are put together, and some get spoilt. */
export const makeBaskets = step<{ good: number; spoilt: number }>({
  weight: 2,
  draw: (choice) => ({ good: choice.number(1, 9), spoilt: choice.one([0, 0, 1]) }),
  says: ({ good, spoilt }) => `Ana has ${good} baskets made${spoilt ? `, and ${spoilt} more get spoilt` : ""}.`,
  take: async ({ good, spoilt }, town) => {
    const { productionOrder } = await town.call<{ productionOrder: ProductionOrderJson }>(
      "Ana",
      "POST",
      "/production/orders",
      { productionOrder: { productId: "cesta", plannedQuantity: good + spoilt } },
    );
    const path = `/production/orders/${productionOrder.id}`;
    await town.call("Ana", "POST", `${path}/start`);
    await town.call("Ana", "POST", `${path}/entries`, { goodQuantity: good, lostQuantity: spoilt });
    await town.call("Ana", "POST", `${path}/finish`);
    let cost = 0;
    for (const [product, each] of Object.entries(basket)) {
      const quantity = each * (good + spoilt);
      cost += quantity * town.paper.costOf(product);
      town.paper.carry("shop", "baskets", product, quantity);
    }
    town.paper.carry("workshop", "shop", "cesta", good, undefined, cost);
  },
});
