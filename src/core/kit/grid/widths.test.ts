/*
 * Checks how the room of a list is shared among its columns when texts, dates and amounts compete
 * for it. The cases turn column descriptions into layouts, pass them on with the widths their
 * texts need, and compare the resulting pixels in column order.
 */
import { expect, it } from "vitest";
import { columnLayouts } from "./columns";
import type { GridColumn } from "./types";
import { columnWidths } from "./widths";

const columns: GridColumn[] = [
  { name: "situacao", width: 246 },
  { name: "cliente", width: 200 },
  { name: "servicos", width: 200 },
  { name: "data", type: "date" },
  { name: "total", type: "money" },
];
const needed = new Map([
  ["situacao", 110],
  ["cliente", 280],
  ["servicos", 300],
  ["data", 90],
  ["total", 90],
]);

const widthsIn = (room: number, list = columns, needs = needed) =>
  [...columnWidths(columnLayouts(list, false), { room, needed: needs, restWidth: 246 }).values()].map(
    ({ width }) => width,
  );
const sum = (widths: number[]) => widths.reduce((total, width) => total + width, 0);

it("gives what a column has too much to those whose texts are cut", () => {
  const [status, customer, services] = widthsIn(880);
  expect(status).toBe(110);
  expect(customer).toBeGreaterThan(240);
  expect(services).toBeGreaterThan(240);
  // Shares are rounded down, so the sum may end a little below the room but must not exceed it.
  expect(sum(widthsIn(880))).toBeLessThanOrEqual(880);
});

it("shows each text whole where there is room, and keeps the usual widths then", () => {
  // Date and amount take 230 of 1400. The texts need 690 of the other 1170, so the status column
  // also gets its usual 246 back.
  expect(widthsIn(1400)).toEqual([246, 280, 300, 100, 130]);
});

it("keeps amounts in view, and shows them whole", () => {
  const tight = widthsIn(560);
  expect(sum(tight)).toBeLessThanOrEqual(560);
  expect(widthsIn(900, columns, new Map([...needed, ["total", 143]])).at(-1)).toBe(143);
});

it("keeps names readable in a list wider than its place", () => {
  const texts = ["nome", "rua", "cidade"].map((name) => ({ name, width: 220 }));
  const list: GridColumn[] = [{ name: "linha", type: "number", width: 70 }, ...texts];
  const needs = new Map([
    ["nome", 240],
    ["rua", 150],
    ["cidade", 90],
  ]);
  const widths = columnWidths(columnLayouts(list, false), { room: 400, needed: needs });
  // The least widths, 70 + 220 + 150 + 90 = 530, exceed 400, so the texts stay at their least and
  // no column may stretch.
  expect([...widths.values()].slice(1)).toEqual([220, 150, 90].map((width) => ({ width, isElastic: false })));
});

it("leaves a column as wide as the user has made it", () => {
  // A sized column is no longer fitted as a text: it keeps 90 although its texts need 300.
  const own = columns.map((column) => (column.name === "servicos" ? { ...column, width: 90, isSized: true } : column));
  expect(widthsIn(880, own)[2]).toBe(90);
});
