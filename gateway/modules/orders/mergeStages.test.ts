/*
 * Checks the three-way merge of stage lists in a shorthand: `stages` parses the lists of each
 * table row, and `told` writes the merged result back for comparison. Cases about empty members
 * need whole objects, since the shorthand holds only ids and names.
 */
import { expect, it } from "vitest";
import type { StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import { mergeStages } from "./mergeStages.ts";

/** "a b:Nome +Nova": ids, some with a name, and stages that were not stored yet. */
const stages = (text: string): StageJson[] =>
  text
    .split(" ")
    .filter(Boolean)
    .map((part) =>
      part.startsWith("+") ? { name: part.slice(1) } : { id: part.split(":")[0], name: part.split(":")[1] ?? part },
    );
/**
 * A name equal to the id is left out, because `stages` fills in the id where no name was given.
 */
const told = (list: StageJson[]) =>
  list.map(({ id, name }) => (!id ? `+${name}` : name === id ? id : `${id}:${name}`)).join(" ");

// In the last row the sender's order wins, and x goes behind a, its predecessor in the stored
// list.
it.each([
  ["nobody else", "a b c", "a b c", "a b:B +N c", "a b:B +N c"],
  ["a colleague's new stage", "a b c", "a x b c", "a b c +N", "a x b c +N"],
  ["two names", "a b", "a:A b", "a b:B", "a:A b:B"],
  ["the later of two names for one", "a b", "a:A b", "a:O b", "a:O b"],
  ["a colleague's removal", "a b c", "a c", "a b c +N", "a c +N"],
  ["what was removed there and changed here", "a b c", "a c", "a b:B c", "a b:B c"],
  ["a removal here", "a b c", "a b c x", "a c", "a c x"],
  ["the order of the colleague", "a b c", "c a b", "a b:B c", "c a b:B"],
  ["the order from here", "a b c", "a x b c", "c b a", "c b a x"],
])("keeps %s", (_case, base, stored, sent, result) =>
  expect(told(mergeStages(stages(base), stages(stored), stages(sent)))).toBe(result),
);

it("takes an empty value for none: only what was typed counts as changed", () => {
  const base = [{ id: "a", name: "A" }];
  // `locked: false` equals the missing base value, so the stored `true` stays.
  expect(
    mergeStages(
      base,
      [{ id: "a", name: "A", locked: true }],
      [{ id: "a", name: "B", locked: false, code: "", regras: [] }],
    ),
  ).toEqual([{ id: "a", name: "B", locked: true, code: undefined, regras: undefined }]);
  // Empty members don't make the stage changed, so the colleague's removal holds.
  expect(mergeStages(base, [], [{ id: "a", name: "A", locked: false, regras: [] }])).toEqual([]);
});
