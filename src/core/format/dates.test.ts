/*
 * Checks how dates are read, written, counted and turned into the bounds of a request. The groups
 * before the last one expect a local zone three hours behind UTC. The last one switches the zone
 * itself and checks that a stored day stays the same day everywhere.
 */
import { afterEach, describe, expect, it } from "vitest";
import {
  dayBound,
  dayEdge,
  DiffInDays,
  formatDatetime,
  formatDatetimeFromList,
  toDate,
  toDayText,
  toDayTimestamp,
  toStringIso,
  toTimestamp,
} from "./dates";
import { dayOf, startOf } from "../money/days";

describe("reading", () => {
  // Local midnight is 03:00 in UTC here, but a zone in the text wins. The nanos are 1.5 ms,
  // floored to .001. An object without seconds becomes NaN and thus no date.
  it.each([
    ["2024-05-31", "2024-05-31T03:00:00.000Z"],
    ["31/05/2024", "2024-05-31T03:00:00.000Z"],
    ["31/05/2024 14:30", "2024-05-31T17:30:00.000Z"],
    ["2024-05-31T14:30:15", "2024-05-31T17:30:15.000Z"],
    ["2024-05-31T14:30:15.5Z", "2024-05-31T14:30:15.500Z"],
    ["2024-05-31T00:00:00-03:00", "2024-05-31T03:00:00.000Z"],
    [{ seconds: "1717124400", nanos: 1_500_000 }, "2024-05-31T03:00:00.001Z"],
    ["31/02/2024", undefined],
    ["amanhã", undefined],
    ["", undefined],
    [{}, undefined],
    [new Date(Number.NaN), undefined],
  ])("%j", (value, timestamp) => expect(toTimestamp(value)).toBe(timestamp));
});

describe("writing", () => {
  const moment = toDate("2024-05-31T17:05:09Z");

  it("uses local time and leaves other characters alone", () => {
    expect(formatDatetime(moment)).toBe("31/05/2024 14:05:09");
    expect(formatDatetime(moment, "YYYY-MM-DDTHH:mm:ssZ, às HHh")).toBe("2024-05-31T14:05:09-03:00, às 14h");
    expect(toStringIso(moment)).toBe("2024-05-31T14:05:09-03:00");
    expect(formatDatetime("sem data")).toBe("");
  });

  it("turns the date columns of rows into texts", () => {
    // The column without a type is skipped, so "nome" keeps its ISO text.
    const holder = { grid: [{ name: "dia", type: "date" }, { name: "hora", type: "datetime" }, { name: "nome" }] };
    const rows = [{ dia: "2024-05-31T17:05:09Z", hora: "2024-05-31T17:05:09Z", nome: "2024-05-31" }];
    formatDatetimeFromList.call(holder, rows);
    expect(rows).toEqual([{ dia: "31/05/2024", hora: "31/05/2024 14:05:09", nome: "2024-05-31" }]);
  });
});

// The second pair is 23 hours apart, which truncates to 0: full days count, not changes of date.
it.each([
  ["2024-06-01", "2024-05-31", 1],
  ["2024-06-01 09:00", "2024-05-31 10:00", 0],
  ["2024-05-31", "2024-06-02", -2],
])("from %s back to %s: %s days", (a, b, days) => expect(DiffInDays(a, b)).toBe(days));

describe("bounds of a list request", () => {
  // Four forms of one local midnight; months count from 0 in the constructor, so 4 is May.
  const forms = ["2024-05-31", "2024-05-31T00:00:00-03:00", "2024-05-31T03:00:00.000Z", new Date(2024, 4, 31)];

  it.each(forms)("take in the whole day of %s", (day) => {
    expect(dayBound(day, "from")).toBe("2024-05-31T00:00:00Z");
    expect(dayBound(day, "to")).toBe("2024-05-31T23:59:59Z");
  });

  it("keep a time of day that somebody chose", () => {
    // The Z marks no conversion: 14:30 local time is written as 14:30.
    expect(dayBound("2024-05-31T14:30:00-03:00", "to")).toBe("2024-05-31T14:30:00Z");
    expect(dayBound("2024-05-31T23:59:59-03:00", "to")).toBe("2024-05-31T23:59:59Z");
    expect(dayBound("", "to")).toBeUndefined();
  });
});

describe.each([
  "America/Sao_Paulo",
  "America/Manaus",
  "America/Rio_Branco",
  "America/Noronha",
  "Europe/Lisbon",
  "Asia/Tokyo",
])("a day without a time, seen from %s", (zone) => {
  const usual = process.env.TZ;
  // Takes a function, so that its dates are computed only after the zone has changed.
  const there = <T>(work: () => T): T => {
    process.env.TZ = zone;
    return work();
  };
  afterEach(() => void (process.env.TZ = usual));

  it("stays the same day", () => {
    // Midnight in Brasília. In Manaus it is still 23:00 on 31 December, so a plain local reading
    // would give the day before.
    const kept = "2027-01-01T03:00:00.000Z";
    expect(there(() => [toDayTimestamp("01/01/2027"), startOf("2027-01-01"), toDayTimestamp(kept)])).toEqual([
      kept,
      kept,
      kept,
    ]);
    expect(there(() => [formatDatetime(kept, "DD/MM/YYYY"), toDayText(kept), dayOf(kept)])).toEqual([
      "01/01/2027",
      "2027-01-01",
      "2027-01-01",
    ]);
    expect(there(() => [dayBound(kept, "to"), dayEdge(kept, "from"), dayEdge(kept, "to")])).toEqual([
      "2027-01-01T23:59:59Z",
      "2027-01-01T00:00:00-03:00",
      "2027-01-01T23:59:59-03:00",
    ]);
    // Edges can be fed back: both forms with -03:00 are recognised by their text, before local
    // time could move the day.
    expect(there(() => [dayBound(dayEdge(kept, "from"), "from"), dayBound(dayEdge(kept, "to"), "to")])).toEqual([
      "2027-01-01T00:00:00Z",
      "2027-01-01T23:59:59Z",
    ]);
    expect(there(() => DiffInDays(kept, "2026-12-31"))).toBe(1);
  });

  it("stays the same day where its last second is kept", () => {
    // In Brasília this is the last second of 1 January, so a day is taken off the UTC date.
    for (const kept of ["2027-01-02T02:59:59.999Z", "2027-01-02T02:59:59Z"])
      expect(there(() => [formatDatetime(kept, "DD/MM/YYYY"), dayOf(kept)])).toEqual(["01/01/2027", "2027-01-01"]);
  });
});
