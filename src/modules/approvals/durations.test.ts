import { describe, expect, it } from "vitest";
import { formatCountdown, formatDurationShort, formatElapsedPeriod, toEpochMillis } from "./durations";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

it.each([
  [1_717_124_400, 1_717_124_400_000],
  [1_717_124_400_000, 1_717_124_400_000],
  [{ seconds: 1_717_124_400, nanos: 1_500_000 }, 1_717_124_400_001],
  ["2024-05-31T03:00:00Z", 1_717_124_400_000],
  ["ontem", null],
  [{ seconds: "x" }, null],
  [Number.NaN, null],
  ["", null],
])("%j is the moment %s", (value, millis) => expect(toEpochMillis(value)).toBe(millis));

it.each([
  ["2023-01-31", "2023-02-28", "28 dias"],
  ["2023-01-31", "2023-01-31", "menos de 1 dia"],
  ["2023-01-31", "2023-02-01", "1 dia"],
  ["2022-01-10", "2023-03-10", "1 ano e 2 meses"],
  ["2022-01-10", "2023-01-10", "1 ano"],
  ["2022-01-10", "2024-02-10", "2 anos e 1 mês"],
  ["2023-01-31", "2023-01-01", null],
  ["", "2023-01-01", null],
])("from %s to %s: %s", (start, end, text) => expect(formatElapsedPeriod(start, end)).toBe(text));

describe("lengths of time", () => {
  it.each([
    [14 * DAY, "2 sem."],
    [8 * DAY + 3 * HOUR, "1 sem. 1 d"],
    [DAY + 2 * HOUR, "1 d 2 h"],
    [90 * MINUTE, "1 h 30 min"],
    [2 * HOUR, "2 h"],
    [59_000, "< 1 min"],
    [-1, null],
    [Infinity, null],
  ])("%s ms in short: %s", (ms, text) => expect(formatDurationShort(ms)).toBe(text));

  it.each([
    [61_000, "1 min 01 s"],
    [HOUR, "1 h 0 min 00 s"],
    [DAY + 5 * MINUTE, "1 d 05 min"],
    [2 * DAY + 3 * HOUR, "2 d 3 h 00 min"],
    [1, "1 s"],
    [0, "0 s"],
    [-1, null],
  ])("%s ms left: %s", (ms, text) => expect(formatCountdown(ms)).toBe(text));
});
