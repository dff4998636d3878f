// @vitest-environment happy-dom
import { describe, expect, it } from "vitest";
import { expiryBadge, styleBatchCell } from "./batchCells";

describe("the expiry of a batch", () => {
  // The last day counts as a whole, also seen late in the evening.
  const now = new Date(2027, 1, 14, 23, 30);
  // Day numbers outside the month roll over into its neighbours. Month 1 is February, so 31 days
  // on is day 45, which becomes 17 March.
  const after = (days: number) => new Date(2027, 1, 14 + days).toISOString();

  // The rows stand on both sides of each limit: around today, 7 against 8 days, and 30 against 31.
  it.each([
    [-3, "Vencido 3d", "danger"],
    [-1, "Vencido 1d", "danger"],
    [0, "HOJE", "warning"],
    [1, "1d", "warning"],
    [7, "7d", "warning"],
    [8, "8d", "info"],
    [30, "30d", "info"],
    [31, "31d", "success"],
  ])("%i days from today reads %s", (days, label, kind) => {
    expect(expiryBadge(after(days), now)).toEqual({ label, kind });
  });
});

it("cells show what suppliers typed as text, and leave the rest to the grid", () => {
  const cell = document.createElement("div");
  // Setting innerHTML parses the markup, so text left unescaped would turn up as a real img
  // element.
  cell.innerHTML = styleBatchCell("batchNumber", { id: "1", batchNumber: "<img src=x onerror=alert(1)>" })!;
  expect(cell.querySelector("img")).toBeNull();
  expect(cell.textContent).toContain("<img");
  expect(styleBatchCell("status", { status: "NOVO" as never })).toContain("NOVO");
  expect(styleBatchCell("expirationDate", {})).toContain("-");
  // An empty value, a missing row and a column without a style of its own must all give undefined,
  // not an empty string.
  expect([
    styleBatchCell("batchNumber", {}),
    styleBatchCell("status", {}),
    styleBatchCell("status"),
    styleBatchCell("quantity", { quantity: 1 }),
  ]).toEqual(Array(4).fill(undefined));
});
