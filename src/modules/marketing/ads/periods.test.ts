import { expect, it } from "vitest";
import { type AdsPeriod, daysOf } from "./periods";

it.each<[AdsPeriod, [number, number, number], string?, string?]>([
  ["lastMonth", [2026, 2, 31], "2026-02-01", "2026-02-28"],
  ["lastMonth", [2028, 2, 31], "2028-02-01", "2028-02-29"],
  ["30d", [2026, 2, 31], "2026-03-02", "2026-03-31"],
  ["7d", [2026, 0, 3], "2025-12-28", "2026-01-03"],
  ["month", [2026, 4, 1], "2026-05-01", "2026-05-01"],
  ["yesterday", [2026, 0, 1], "2025-12-31", "2025-12-31"],
  ["custom", [2026, 0, 1]],
])("%s on %j runs from %s to %s", (period, [year, month, day], start, end) => {
  expect(daysOf(period, { start: "2026-01-01" }, new Date(year, month, day, 23, 30))).toEqual(start && { start, end });
});
