import { describe, expect, it } from "vitest";
import { toDayText } from "@/core/format/dates";
import { makeInstalments, sumOfInstalments } from "./instalments";

const first = "2027-01-31";
const values = (total: number | null, count: unknown) =>
  makeInstalments({ total, count, first }).map(({ valor }) => valor);
const days = (interval?: number | string | null) =>
  makeInstalments({ total: 90, count: 3, first, interval }).map(({ vencimento }) => toDayText(vencimento));

describe("instalments", () => {
  it.each([
    [100, 3, [33.33, 33.33, 33.34]],
    [602, 3, [200.66, 200.66, 200.68]],
    [100, 1, [100]],
    [100, 0, [100]],
    [100, "x", [100]],
    [100, -4, [100]],
    [100, 2.7, [50, 50]],
    [null, 2, [0, 0]],
  ])("%s in %s", (total, count, expected) => expect(values(total, count)).toEqual(expected));

  it("fall due so many calendar days apart", () => {
    expect(days()).toEqual(["2027-01-31", "2027-03-02", "2027-04-01"]);
    for (const none of [0, "", null]) expect(days(none)).toEqual([first, first, first]);
    expect(makeInstalments({ total: 10, first: "31/02/2027" })).toEqual([]);
  });

  it("add up in whole cents", () => {
    expect(sumOfInstalments([{ valor: 0.1 }, { valor: 0.2 }])).toBe(0.3);
    expect(sumOfInstalments()).toBe(0);
  });
});
