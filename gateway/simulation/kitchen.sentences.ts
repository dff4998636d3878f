/*
 * Compares what was made for each table with what its guests want, and the name the company shows
 * on a table with the next booking the town knows of.
 */
import type { GetStatusResponseJson } from "#schema/mesas/mesas_pb.js";
import { sentence } from "./story.ts";
import { bookings, numbers, tables, wanted } from "./tables.ts";

/**
 * Sorted, so that the order in which dishes were added does not matter.
 */
const text = (dishes: ReadonlyMap<string, number>) =>
  [...dishes]
    .map(([name, quantity]) => `${quantity} ${name}`)
    .toSorted()
    .join(", ") || "nothing";

export const dishes = sentence("Kitchen and bar make what the guests have ordered, once", (town, compare) => {
  for (const { number, lines, made, isTold } of tables(town))
    if (isTold) compare(`for table ${number}`, text(wanted(lines)), text(made));
});

export const keptTables = sentence("A table is kept for whom it was promised to", async (town, compare) => {
  if (!bookings(town).length) return;
  const { items = [] } = await town.call<GetStatusResponseJson>("Ana", "POST", "/mesas/status");
  for (const number of numbers) {
    // A booking that has begun but not ended still counts; of several, the earliest start wins.
    const coming = bookings(town).filter((one) => one.number === number && one.until > Date.now());
    const next = coming.toSorted((a, b) => a.from - b.from)[0]?.name ?? "nobody";
    compare(`table ${number}`, next, items.find((item) => item.number === number)?.reservedBy || "nobody");
  }
});
