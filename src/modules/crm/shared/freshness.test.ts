/*
 * Pins down what a board card says: the freshness level at its exact limits, the most urgent
 * activity tag and the sentences of the feed. Where a date counts, the tests pass a fixed `NOW`,
 * so results do not depend on the clock.
 */
import { expect, it } from "vitest";
import { activityTag, countActivities, feedSentence, freshnessOf } from "./freshness.ts";

const NOW = Date.parse("2026-12-24T15:00:00Z");
const DAY = 86_400_000;
/**
 * The place in this list picks the limit: a 3, b 5, c 7 days, and d, past the end of the
 * thresholds, 10.
 */
const stages = ["a", "b", "c", "d"].map((id) => ({ id }));

// Cold begins at twice the limit, so d turns at 10 and 20. "gone" is not in the list and counts as
// the first stage: 6 is twice 3. A date in the future is held at 0 days.
it.each([
  ["d", 9, "fresh", "9 dias"],
  ["d", 10, "warn", "10 dias"],
  ["d", 19, "warn", "19 dias"],
  ["d", 20, "cold", "20 dias"],
  ["a", 1, "fresh", "1 dia"],
  ["a", 3, "warn", "3 dias"],
  ["gone", 6, "cold", "6 dias"],
  ["b", -1, "fresh", "hoje"],
])("in stage %s, after %i days, a deal is %s", (stageId, days, level, label) => {
  expect(freshnessOf({ stageId, updatedAt: new Date(NOW - days * DAY).toISOString() }, stages, NOW)).toMatchObject({
    level,
    label,
  });
});

it("bears deals without a date", () => {
  expect([freshnessOf({}).label, freshnessOf({ createdAt: "ontem" }).label]).toEqual(["hoje", "—"]);
});

it("tells the most urgent of a deal's activities", () => {
  const at = (hours: number) => new Date(NOW + hours * 3_600_000).toISOString();
  const counts = countActivities(
    [
      { dealId: "1", dueAt: at(-1) },
      { dealId: "1", dueAt: at(1) },
      { dealId: "2", dueAt: at(-1) },
      { dealId: "2", dueAt: at(-2) },
      { dealId: "3", completedAt: at(-5) },
      { dealId: "3", completedAt: at(-5) },
      { dealId: "3", completedAt: at(-5), dueAt: at(-6) },
      { dealId: "4" },
      { dealId: "alheio", dueAt: at(-1) },
    ],
    new Set(["1", "2", "3", "4"]),
    NOW,
  );
  // Deal 1 has two pending activities, but the overdue one wins. The late due date of deal 3 does
  // not matter once completed, and 5 has no count at all.
  expect(["1", "2", "3", "4", "5"].map((id) => activityTag(counts.get(id)).label)).toEqual([
    "1 atrasada",
    "2 atrasadas",
    "3 concl.",
    "1 ativ.",
    "Sem atividade",
  ]);
});

it.each([
  [
    { eventType: "closed", outcome: "DEAL_OUTCOME_CONCLUDED", title: "Proposta X", userName: "Ana" },
    "Proposta X foi marcada como ganha",
  ],
  [{ eventType: "closed", outcome: "DEAL_OUTCOME_LOST", dealId: "1" }, "Bar foi marcada como perdida"],
  [{ eventType: "moved", userName: "Ana", dealId: "1" }, "Ana moveu Bar"],
  [{ eventType: "moved", userName: "Ana", dealId: "1", stageName: "Proposta" }, "Ana moveu Bar para Proposta"],
  [{ eventType: "created" }, "criou uma oportunidade"],
] as const)("says what happened: %o", (event, sentence) => {
  expect(feedSentence(event, (id) => (id === "1" ? "Bar" : undefined))).toBe(sentence);
});
