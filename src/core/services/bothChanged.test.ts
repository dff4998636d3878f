/*
 * Merges values that two sides edited from one starting point and compares the outcome with the
 * expected join. Each table case gives the start, both edits and their join. The last test covers
 * a list that can't be joined.
 */
import { expect, it } from "vitest";
import { joinChanges } from "./bothChanged";

/**
 * `personId` ends in "Id" and differs between the rows, so the merge pairs them by it.
 */
const [ana, bia] = [
  { personId: "ana", goal: 1 },
  { personId: "bia", goal: 1 },
];
/**
 * No member here ends in "Id", so only the place in the list pairs these rows.
 */
const [mon, tue] = [
  { day: 1, from: "08:00" },
  { day: 1, from: "13:00" },
];

it.each<[what: string, before: unknown, mine: unknown, theirs: unknown, joined: unknown]>([
  ["tags that both added, and one taken out", ["a", "b"], ["a", "b", "c"], ["a", "d"], ["a", "c", "d"]],
  ["numbers, of which one is 0", [0], [0, 5], [0, 7], [0, 5, 7]],
  ["the first entry of each", undefined, ["a"], ["b"], ["a", "b"]],
  ["the order in which a colleague has put them", ["a", "b"], ["a", "b", "c"], ["b", "a"], ["b", "a", "c"]],
  [
    "rows that name a record each",
    [ana, bia],
    [{ ...ana, goal: 2 }, bia, { personId: "rui" }],
    [{ ...bia, goal: 3 }],
    [{ ...ana, goal: 2 }, { ...bia, goal: 3 }, { personId: "rui" }],
  ],
  [
    "rows that keep their places",
    [mon, tue],
    [{ ...mon, from: "09:00" }, tue, { day: 2 }],
    [mon, { ...tue, from: "14:00" }, { day: 3 }],
    [{ ...mon, from: "09:00" }, { ...tue, from: "14:00" }, { day: 2 }, { day: 3 }],
  ],
  ["members of a part", { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, b: 3 }, { a: 2, b: 3 }],
])("joins %s", (_, before, mine, theirs, joined) => {
  const conflicts: string[][] = [];
  expect(joinChanges(before, mine, theirs, (path) => conflicts.push(path))).toEqual(joined);
});

it("names a list whose rows can't be told apart", () => {
  const conflicts: unknown[] = [];
  const mine = { hours: [{ ...mon, from: "09:00" }, tue] };
  const theirs = { hours: [{ ...mon, from: "10:00" }, tue] };
  const tell = (path: string[], isList?: boolean) => conflicts.push([path, isList]);
  // Both sides changed place 0, to 09:00 and to 10:00, so the merge gives up on the whole list:
  // mine is kept and `hours` is reported once, not the single row.
  expect(joinChanges({ hours: [mon, tue] }, mine, theirs, tell)).toEqual(mine);
  expect(conflicts).toEqual([[["hours"], true]]);
});
