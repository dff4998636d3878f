/*
 * Checks how a sales goal is shown, prepared for sending, cloned and read by period. The progress
 * cell and the prepared record come from one service instance that the tests share; the clone and
 * the figures come from plain functions.
 */
import { expect, it } from "vitest";
import { cloneOf, figuresOf } from "./goalFigures";
import { SalesTargetService } from "./SalesTargetService";

const service = new SalesTargetService();

// 50 and 80 are the first values of their bands. The bar's width stays between 0% and 100% while
// the text keeps the real figure: 130 reads "130,0%" on a full bar, -3 reads "-3,0%" on an empty
// one.
it.each<[object, string[]]>([
  [{}, ["0,0%"]],
  [{ progress: {} }, ["0,0%", "width: 0%", "Abaixo da metade"]],
  [{ progress: { achievedPercentage: 50 } }, ["50,0%", "Em ritmo"]],
  [{ progress: { achievedPercentage: 80 } }, ["80,0%", "#4ade80", "Quase lá"]],
  [{ progress: { achievedPercentage: 130 } }, ["130,0%", "width: 100%", "Meta batida"]],
  [{ progress: { achievedPercentage: -3 } }, ["-3,0%", "width: 0%", "Abaixo da metade"]],
])("shows the progress of %j", (row, parts) => {
  const html = service.styleCell("progress", row) as string;
  for (const part of parts) expect(html).toContain(part);
});

it("sends the tags that were typed, and dates as moments", () => {
  // Tags typed as one string are split at commas, trimmed and rid of empty pieces. Tags that are
  // already a list stay as they are, so "a, b" remains one tag.
  const sent = service.prepareRecord({
    startDate: "2026-03-06T03:00:00.000Z",
    rewards: [{ tags: " vip, , norte ," as unknown as string[] }, { tags: ["a, b"] }],
  });
  expect(sent).toMatchObject({
    startDate: "2026-03-06T03:00:00.000Z",
    salespeople: [],
    rewards: [{ tags: ["vip", "norte"] }, { tags: ["a, b"] }],
  });
});

it("clones a goal into the next month, without what was reached", () => {
  // The end is the last day of January, so the clone must end on the last day of February, the
  // 28th, instead of running over into March.
  const goal = {
    id: "g",
    name: "",
    startDate: "2026-01-01T15:00:00Z",
    endDate: "2026-01-31T15:00:00Z",
    progress: { achievedPercentage: 9 },
    salespeople: [{ salespersonId: "a", progress: {}, achievedRewards: [{}] }],
  };
  expect(cloneOf(goal)).toMatchObject({
    id: "",
    name: "Meta (cópia)",
    progress: null,
    startDate: "2026-02-01T15:00:00.000Z",
    endDate: "2026-02-28T15:00:00.000Z",
    salespeople: [{ salespersonId: "a", progress: null, achievedRewards: [] }],
  });
  // The name is held to 100 characters, so a long one leaves no room for the suffix.
  expect(cloneOf({ name: "x".repeat(120) }).name).toBe("x".repeat(100));
});

it("reads the figures of a period", () => {
  // The reached quantity is missing here and must read as 0, not undefined.
  expect(figuresOf({ weeklyAchievedValue: 10 }, { weeklyValueGoal: 40, weeklySalesQuantity: 2 }, "semana")).toEqual({
    realizado: 10,
    quantidade: 0,
    meta: 40,
    metaQuantidade: 2,
  });
  expect(figuresOf(null, {}, "dia")).toEqual({ realizado: 0, quantidade: 0, meta: 0, metaQuantidade: 0 });
});
