import { expect, it } from "vitest";
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { relocated } from "./blockEditor";

const clause = (id: string, ...children: string[]): LegalBlockJson => ({
  id,
  type: "BLOCK_TYPE_CLAUSE",
  children: children.map((child) => ({ id: child, type: "BLOCK_TYPE_TEXT" })),
});
const shown = (blocks: readonly LegalBlockJson[]): string =>
  blocks.map(({ id, children = [] }) => `${id}${children.length ? `(${shown(children)})` : ""}`).join(" ");

it.each([
  ["a", "c", true, "b(x y) c a"],
  ["c", "a", false, "c a b(x y)"],
  ["x", "y", true, "a b(y x) c"],
  ["x", "c", true, "a b(y) c x"],
  ["b", "x", false, "a b(x y) c"],
  ["a", "x", false, "a b(x y) c"],
  ["x", "x", true, "a b(x y) c"],
])("a block dragged beside another one, also out of its clause: %s to %s", (id, target, isAfter, result) => {
  expect(shown(relocated([clause("a"), clause("b", "x", "y"), clause("c")], id, target, isAfter))).toBe(result);
});
