/*
 * Checks where a dragged entry lands, by pointer position and after its own removal.
 */
import { expect, it } from "vitest";
import { dropPlace, indexAfterMove } from "./sorting";

const entries = [0, 30, 60].map((start) => ({ start, end: start + 30 }));

// Entry middles lie at 15, 45 and 75, so 20 gives index 1. Dropping inside needs the middle half,
// 37.5 to 52.5 for the second entry.
it.each([
  [5, false, { index: 0, inside: false }],
  [20, false, { index: 1, inside: false }],
  [200, false, { index: 3, inside: false }],
  [45, true, { index: 1, inside: true }],
  [32, true, { index: 1, inside: false }],
])("a pointer at %i (inside allowed: %s) drops at %o", (pointer, inside, place) => {
  expect(dropPlace(entries, pointer, inside)).toEqual(place);
});

it("counts the gap that the entry itself leaves", () => {
  expect([indexAfterMove(0, 3), indexAfterMove(2, 0), indexAfterMove(1, 1), indexAfterMove(1, 2)]).toEqual([
    2, 0, 1, 1,
  ]);
});
