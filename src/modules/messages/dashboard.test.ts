import { expect, it } from "vitest";
import { barHeight, dayText, rangeOf, rateText, recentMessages } from "./dashboard";

const iso = (...parts: [number, number, number, number?, number?, number?, number?]) => new Date(...parts).toISOString();

it.each([
  ["7d", new Date(2026, 2, 10, 15), iso(2026, 2, 4), iso(2026, 2, 10, 23, 59, 59, 999)],
  ["mtd", new Date(2026, 2, 1, 9), iso(2026, 2, 1), iso(2026, 2, 1, 23, 59, 59, 999)],
  ["nada", new Date(2026, 2, 10), iso(2026, 1, 9), iso(2026, 2, 10, 23, 59, 59, 999)],
])("%s runs from the first moment of its first day to the last one of today", (period, now, from, to) => {
  expect(rangeOf(period, {}, now)).toEqual({ from, to });
});

it("takes chosen dates as they were picked", () => {
  expect(rangeOf("custom", { from: "2026-01-02", to: null })).toEqual({ from: "2026-01-02", to: "" });
  expect(rangeOf("custom", { to: new Date(2026, 0, 2) })).toEqual({ from: "", to: iso(2026, 0, 2) });
});

it("lists the ten newest messages, those without a time last and in their order", () => {
  const rows = [{ id: "a" }, { id: "b", created_at: { seconds: 200 } }, { id: "c" }, { id: "d", createdAt: "2026-01-01T00:00:00Z" }];
  expect(recentMessages(rows as object[] as { id: string }[]).map(({ id }) => id)).toEqual(["d", "b", "a", "c"]);
  expect(recentMessages(Array.from({ length: 12 }, () => ({})))).toHaveLength(10);
});

it("draws bars that can be seen, and none when nothing was sent", () => {
  expect([barHeight(10, 10), barHeight(5, 10), barHeight(0, 10), barHeight(0, 0)]).toEqual([100, 50, 4, 0]);
});

it("writes rates and days", () => {
  expect([rateText(37.5), rateText(undefined)]).toEqual(["37.5%", "0.0%"]);
  expect([dayText({ day: "2026-03-04" }), dayText({ day: "2026-03-04" }, "DD/MM"), dayText({ day: "março" })]).toEqual(["04/03/2026", "04/03", "março"]);
});
