/** Baskets are put together, at once or little by little, and some get spoilt. */
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { works, type Work } from "./production.ts";
import { readSale, saleText, toDeliver } from "./sales.ts";
import { step } from "./story.ts";
import { basket, type Sale, type Town } from "./town.ts";

const pathOf = ({ id }: Work) => `/production/orders/${id}`;
/**
 * Counts from 1 in the order of planning, as the sentence about made pieces does, so both name the
 * same work alike.
 */
const textOf = (town: Town, work: Work) => `work ${works(town).indexOf(work) + 1}`;
const underway = (town: Town) => works(town).filter(({ isOver }) => !isOver);

/**
 * The work is noted only after the call has given its id. Once in `works`, it is seen by the
 * sentences and the other steps. `wanted` stays 0 unless a sale is tied to it.
 */
async function plan(town: Town, planned: number): Promise<Work> {
  const { productionOrder } = await town.call<{ productionOrder: ProductionOrderJson }>(
    "Ana",
    "POST",
    "/production/orders",
    { productionOrder: { productId: "cesta", plannedQuantity: planned } },
  );
  const work: Work = { id: productionOrder.id!, planned, good: 0, spoilt: 0, wanted: 0 };
  works(town).push(work);
  return work;
}

/**
 * Adds to what was reported before, so one work can take several reports. The counts grow only
 * when the call has come through.
 */
async function report(town: Town, work: Work, good: number, spoilt: number): Promise<void> {
  const { productionOrder } = await town.call<{ productionOrder: ProductionOrderJson }>(
    "Ana",
    "POST",
    `${pathOf(work)}/entries`,
    // What she has taken for the shop was none of the material.
    { goodQuantity: good, lostQuantity: spoilt, materialSent: false, sameGoods: false },
  );
  work.batch = productionOrder.batchCode;
  work.good += good;
  work.spoilt += spoilt;
  let cost = 0;
  // Spoilt baskets cost material as well: with 4 good and 1 spoilt, five recipes leave the shop,
  // and their whole cost goes to the 4 that come back.
  for (const [product, each] of Object.entries(basket)) {
    const quantity = each * (good + spoilt);
    cost += quantity * town.paper.costOf(product);
    town.paper.carry("shop", "baskets", product, quantity);
  }
  town.paper.carry("workshop", "shop", "cesta", good, undefined, cost);
}

/**
 * `isOver` takes the work out of `underway`, so no later step here reports on it, changes it or
 * ends it again.
 */
async function finish(town: Town, work: Work): Promise<void> {
  await town.call("Ana", "POST", `${pathOf(work)}/finish`);
  work.isOver = true;
}

const spoiltText = (spoilt: number) => (spoilt ? `, and ${spoilt} more get spoilt` : "");

export const makeBaskets = step<{ good: number; spoilt: number }>({
  weight: 2,
  draw: (choice) => ({ good: choice.number(1, 9), spoilt: choice.one([0, 0, 1]) }),
  says: ({ good, spoilt }) => `Ana has ${good} baskets made${spoiltText(spoilt)}.`,
  take: async ({ good, spoilt }, town) => {
    // The plan holds the spoilt ones too, so the one report below fills it exactly.
    const work = await plan(town, good + spoilt);
    await town.call("Ana", "POST", `${pathOf(work)}/start`);
    await report(town, work, good, spoilt);
    await finish(town, work);
  },
});

export const planBaskets = step<{ quantity: number; sale?: Sale }>({
  weight: 3,
  draw: (choice, town) => {
    // A sale that is already tied to a work is not offered again.
    const isUnplanned = (sale: Sale) => !works(town).some((work) => work.sale === sale);
    const waiting = town.sales.filter(
      (sale) => sale.lines[0]!.product === "cesta" && isUnplanned(sale) && toDeliver(town, sale) > 0,
    );
    // `undefined` stands for baskets that are made for no sale, and keeps the list from being
    // empty.
    const sale = choice.one([...waiting.filter((one) => one.isDelivered && !town.cancelled.has(one)), undefined]);
    // At least what the sale still lacks: 5 to deliver give 5 to 12.
    return { sale, quantity: choice.number(sale ? toDeliver(town, sale) : 1, 12) };
  },
  says: ({ quantity, sale }, town) =>
    `Ana plans ${quantity} baskets${sale ? `, first of all for ${saleText(town, sale)}` : ""}.`,
  take: async ({ quantity, sale }, town) => {
    const work = await plan(town, quantity);
    if (!sale) return;
    const { produtos = [] } = await readSale(town, sale);
    const wanted = toDeliver(town, sale);
    // The demand names the first item, as `draw` has looked at the first line of the sale only.
    await town.call("Ana", "POST", `${pathOf(work)}/demands`, {
      demands: [{ saleOrderId: sale.id, saleOrderItemId: produtos[0]!.id, quantity: wanted }],
    });
    // From here on `draw` passes over this sale, and good pieces of this work count for it in
    // `toLoad`.
    Object.assign(work, { sale, wanted });
  },
});

export const reportBaskets = step<{ work: Work; good: number; spoilt: number }>({
  hasHappened: true,
  weight: 4,
  // A report may go beyond the plan: 5 good ones can be drawn for a work of 3.
  draw: (choice, town) => ({
    work: choice.one(underway(town)),
    good: choice.number(1, 5),
    spoilt: choice.one([0, 0, 1]),
  }),
  says: ({ work, good, spoilt }, town) => `${good} baskets of ${textOf(town, work)} are ready${spoiltText(spoilt)}.`,
  take: ({ work, good, spoilt }, town) => report(town, work, good, spoilt),
});

/** Somebody wants more of them, or fewer. */
export const changePlan = step<{ work: Work; quantity: number }>({
  weight: 2,
  draw: (choice, town) => ({ work: choice.one(underway(town)), quantity: choice.number(1, 15) }),
  says: ({ work, quantity }, town) => `Ana wants ${quantity} baskets of ${textOf(town, work)} now.`,
  take: async ({ work, quantity }, town) => {
    await town.call("Ana", "PUT", pathOf(work), {
      ...{ productionOrder: { plannedQuantity: quantity }, updateMask: { paths: ["plannedQuantity"] } },
    });
    work.planned = quantity;
  },
});

export const endWork = step<{ work: Work }>({
  weight: 2,
  // Only a work with at least one good basket can be drawn.
  draw: (choice, town) => ({ work: choice.one(underway(town).filter(({ good }) => good)) }),
  says: ({ work }, town) => `Ana ends ${textOf(town, work)}.`,
  take: ({ work }, town) => finish(town, work),
});
