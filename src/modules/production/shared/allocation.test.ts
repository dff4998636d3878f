/*
 * Runs suggestAllocations on a table of cases, comparing only demandId and quantity of its rows.
 * Each case holds a title, the demands, the quantity made, whether stock comes first, and the
 * expected rows, in which an empty id means stock.
 */
import { expect, it } from "vitest";
import { suggestAllocations } from "./allocation";

const on = (day: number) => `2030-01-${String(day).padStart(2, "0")}T03:00:00Z`;
const A = { id: "A", quantity: 4, deliveryDate: on(10) };
/**
 * Waits for 3, as 2 of its 5 are fulfilled.
 */
const B = { id: "B", quantity: 5, fulfilledQuantity: 2, deliveryDate: on(5) };
const C = { id: "C", quantity: 5 };

// In the last case, 0.8 - 0.7 leaves slightly more than 0.1 in binary; unrounded, a tiny extra row
// for stock would follow.
it.each([
  ["nothing", [A], 0, false, []],
  ["less than nothing", [A], -3, false, []],
  ["no number", [A], "muito", false, []],
  ["all into stock when that comes first", [A, B], 10, true, [["", 10]]],
  [
    "those due first, no date last",
    [A, B, C],
    10,
    false,
    [
      ["B", 3],
      ["A", 4],
      ["C", 3],
    ],
  ],
  [
    "the rest into stock",
    [A, B, C],
    15,
    false,
    [
      ["B", 3],
      ["A", 4],
      ["C", 5],
      ["", 3],
    ],
  ],
  [
    "on one day, the older sale",
    [
      { ...A, orderDate: on(2) },
      { ...A, id: "D", orderDate: on(1) },
      { ...A, id: "E" },
    ],
    9,
    false,
    [
      ["D", 4],
      ["A", 4],
      ["E", 1],
    ],
  ],
  [
    "without dates, as they stand",
    [C, { ...C, id: "F" }],
    6,
    false,
    [
      ["C", 5],
      ["F", 1],
    ],
  ],
  ["nothing for who has enough", [{ ...A, fulfilledQuantity: 6 }], 2, false, [["", 2]]],
  [
    "no noise of binary numbers",
    [
      { id: "G", quantity: 0.7 },
      { id: "H", quantity: 0.1 },
    ],
    0.8,
    false,
    [
      ["G", 0.7],
      ["H", 0.1],
    ],
  ],
] as const)("allocates: %s", (_, demands, quantity, first, rows) => {
  // The spread makes a mutable array of the readonly tuple.
  expect(
    suggestAllocations({ demands: [...demands] }, quantity, first).map((row) => [row.demandId, row.quantity]),
  ).toEqual(rows);
});
