/*
 * Pins down how the list helpers remove, add up and quote, including which duplicate goes and what
 * empty or null lists yield.
 */
import { expect, it } from "vitest";
import { getLastItem, RemoveItem, RemoveItemByKey, sum, ToString } from "./lists";

it("removes in place: the first equal element, the last row of a key", () => {
  const letters = ["a", "b", "a"];
  expect(RemoveItem(letters, "a")).toBe(letters);
  expect(letters).toEqual(["b", "a"]);

  const rows = [
    { id: "1", n: 1 },
    { id: "2", n: 2 },
    { id: "1", n: 3 },
  ];
  // The three calls share `rows`, so their order matters: the first drops n 3, the second n 2, and
  // the unknown key removes nothing.
  expect(RemoveItemByKey(rows, { id: "1", n: 0 }, "id").map(({ n }) => n)).toEqual([1, 2]);
  expect(RemoveItemByKey(rows, "2", "id").map(({ n }) => n)).toEqual([1]);
  expect(RemoveItemByKey(rows, "9", "id")).toHaveLength(1);
});

it("reads lists", () => {
  expect(sum([{ v: "1.5" }, { v: 2 }, { v: null }], "v")).toBe(3.5);
  expect([getLastItem([1, 2]), getLastItem([]), getLastItem(null)]).toEqual([2, {}, {}]);
  expect(ToString(["a", "b"])).toBe('"a","b"');
});
