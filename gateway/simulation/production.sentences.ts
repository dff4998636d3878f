/*
 * Holds the system's production orders against what the steps have noted in `works`. It fetches
 * the order of each work afresh and compares plan, pieces, consumed material and what the demands
 * got, as text.
 */
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { works } from "./production.ts";
import { sentence } from "./story.ts";
import { basket } from "./town.ts";

export const whatWasMade = sentence(
  "Each piece that was made or spoilt took what its recipe says, and who waits for it got it",
  async (town, compare) => {
    for (const [place, work] of works(town).entries()) {
      const { productionOrder } = await town.call<{ productionOrder: ProductionOrderJson }>(
        "Ana",
        "GET",
        `/production/orders/${work.id}`,
      );
      const { plannedQuantity, producedQuantity = 0, lostQuantity = 0, inputs = [], demands = [] } = productionOrder;
      const about = (what: string) => `${what} of work ${place + 1}`;
      const pieces = work.good + work.spoilt;
      compare(about("plan"), String(work.planned), String(plannedQuantity));
      compare(about("pieces"), `${work.good} + ${work.spoilt}`, `${producedQuantity} + ${lostQuantity}`);
      // Spoilt pieces use up material too: 3 good and 1 spoilt call for four times the recipe.
      for (const { productId, consumedQuantity = 0 } of inputs)
        compare(about(productId!), String(basket[productId as keyof typeof basket] * pieces), String(consumedQuantity));
      const given = demands.reduce((sum, { fulfilledQuantity = 0 }) => sum + fulfilledQuantity, 0);
      // With 4 wanted, 3 good pieces give 3, and 6 give 4. Spoilt ones give nothing.
      compare(about("pieces for its customer"), String(Math.min(work.wanted, work.good)), String(given));
    }
  },
);
