import { expect, it } from "vitest";
import { sortParts, type SalesPart } from "./joining.ts";

const sorted = (wanted: Record<string, string[]>) => {
  const parts = new Map(Object.entries(wanted).map(([name, after]): [string, SalesPart] => [name, { after }]));
  const names = new Map([...parts].map(([name, part]) => [part, name]));
  return sortParts(parts).map((part) => names.get(part));
};

it("areas take part in a sale in the order of their names, each after those that it needs", () => {
  expect(sorted({ rentals: [], charges: ["tables"], tables: [] })).toEqual(["tables", "charges", "rentals"]);
  expect(() => sorted({ one: ["two"], two: ["one"] })).toThrow("one, two, one");
});
