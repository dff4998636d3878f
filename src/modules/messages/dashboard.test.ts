import { expect, it } from "vitest";
import { barHeight, dayText, rateText, recentMessages } from "./dashboard";

it("lists the ten newest messages, those without a time last and in their order", () => {
  const rows = [
    { id: "a" },
    { id: "b", created_at: { seconds: 200 } },
    { id: "c" },
    { id: "d", createdAt: "2026-01-01T00:00:00Z" },
  ];
  expect(recentMessages(rows as object[] as { id: string }[]).map(({ id }) => id)).toEqual(["d", "b", "a", "c"]);
  expect(recentMessages(Array.from({ length: 12 }, () => ({})))).toHaveLength(10);
});

it("draws bars that can be seen, and none when nothing was sent", () => {
  expect([barHeight(10, 10), barHeight(5, 10), barHeight(0, 10), barHeight(0, 0)]).toEqual([100, 50, 4, 0]);
});

it("writes rates and days", () => {
  expect([rateText(37.5), rateText(undefined)]).toEqual(["37,5%", "0,0%"]);
  expect([dayText({ day: "2026-03-04" }), dayText({ day: "2026-03-04" }, "DD/MM"), dayText({ day: "março" })]).toEqual([
    "04/03/2026",
    "04/03",
    "março",
  ]);
});
