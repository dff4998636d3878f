/*
 * Checks the figures' comparison with the period before, and the reckoning of periods and days.
 * The table's rows hold the current value, the previous one, the options and the expected Delta,
 * where undefined means that nothing is shown. They cover the edges: a previous value of zero, a
 * difference that rounds to nothing, and text that is no number.
 */
import { expect, it } from "vitest";
import { compareWithPrevious, daysWithin, minutesText, periodBefore } from "./delta";

it.each([
  [120, 100, {}, { text: "▲ 20%", tone: "good", ref: "vs. anterior (100)" }],
  [12, 10, { lowerIsBetter: true }, { text: "▲ 20%", tone: "bad", ref: "vs. anterior (10)" }],
  [10, 0, {}, { text: "", tone: "neutral", ref: "vs. anterior (0)" }],
  [1000, 999, {}, { text: "=", tone: "neutral", ref: "vs. anterior (999)" }],
  [5, 5, {}, { text: "=", tone: "neutral", ref: "vs. anterior (5)" }],
  [4.5, 4, { percent: false }, { text: "▲ 0,5", tone: "good", ref: "vs. anterior (4)" }],
  [
    90,
    30,
    { percent: false, lowerIsBetter: true, format: minutesText },
    { text: "▲ 1 h", tone: "bad", ref: "vs. anterior (30 min)" },
  ],
  [3, 9, { neutral: true }, { text: "▼ 67%", tone: "neutral", ref: "vs. anterior (9)" }],
  [0, "nada", {}, undefined],
  [3, 1, { isComparing: false }, undefined],
])("compares %s with %s", (now, before, options, delta) =>
  expect(compareWithPrevious(now, before, options)).toEqual(delta),
);

it("looks at the period before, and at every day of one", () => {
  // Seven days less a millisecond, moved back so that the new end lies one millisecond before the
  // old start.
  expect(periodBefore({ from: "2026-12-08T03:00:00.000Z", to: "2026-12-15T02:59:59.999Z" })).toEqual({
    from: "2026-12-01T03:00:00.000Z",
    to: "2026-12-08T02:59:59.999Z",
  });
  expect(daysWithin("2026-02-27", "2026-03-02")).toEqual(["2026-02-27", "2026-02-28", "2026-03-01", "2026-03-02"]);
});
