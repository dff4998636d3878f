/*
 * Checks that `readState` restores exactly what `olderState` stored, with each pair of texts taken
 * in both directions.
 */
import { expect, it } from "vitest";
import { olderState, readState } from "./versions.ts";

it.each([
  ["a new balance", '{"nome":"Café","saldo":10,"em":"10h"}', '{"nome":"Café","saldo":9.5,"em":"11h"}'],
  [
    "changes here and there",
    '{"a":1,"b":"x, y","c":[1,1,2],"z":0}',
    '{"a":2,"n":"y","b":"x, y","c":[1,2,1],"d":3,"z":0}',
  ],
  ["what was longer", "aaaa", "aa"],
  ["what was shorter", "aa", "aaaa"],
  ["another half of the same sign", "x😀y", "x😁y"],
  ["a whole text", `{"a":"${"é".repeat(5000)}"}`, "{}"],
  ["nothing", "", "{}"],
])("an older version comes back after %s", (_, older, newer) => {
  // Of the 5000 letters, only this direction exceeds `SHORT` and is compressed; the reverse is a
  // short patch.
  expect(readState(olderState(older, newer), newer)).toBe(older);
  expect(readState(olderState(newer, older), older)).toBe(newer);
});
