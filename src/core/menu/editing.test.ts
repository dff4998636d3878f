import { describe, expect, it } from "vitest";
import type { MenuItem } from "@/core/stores/menu";
import { editRows, layoutOf, moveRow, stepRow } from "./editing";
import { buildPersonalizedMenuTree, type MenuNode } from "./personalize";

const screen = (id: string): MenuItem => ({ id, text: id, route: `/${id}` });
const menu: MenuItem[] = [
  { id: "A", text: "A", items: [screen("a"), { id: "B", text: "B", items: [screen("b")] }, screen("c")] },
  { id: "D", text: "D", items: [screen("d")] },
];
const rows = editRows(menu);
const outline = (nodes: MenuNode[]): string =>
  nodes.map(({ key, grupo, filhos }) => (grupo ? `${key}(${outline(filhos)})` : key)).join(",");
/** The menu as it will be drawn from what is stored. */
const stored = (edited: typeof rows) => outline(buildPersonalizedMenuTree(menu, layoutOf(edited, menu)).raiz);

describe("arranging the menu", () => {
  it.each([
    ["a screen before a group", moveRow(rows, "d", "A", "before"), "d,A(a,B(b),c),D()"],
    ["a group with its screens into another", moveRow(rows, "A", "D", "into"), "D(A(a,B(b),c),d)"],
    ["after a group that holds others", moveRow(rows, "d", "B", "after"), "A(a,B(b),d,c),D()"],
    ["a group into itself", moveRow(rows, "A", "b", "after"), "A(a,B(b),c),D(d)"],
    ["into a screen", moveRow(rows, "d", "a", "into"), "A(a,B(b),c),D(d)"],
    ["up at the top", stepRow(rows, "A", "up"), "A(a,B(b),c),D(d)"],
    ["down past a group", stepRow(rows, "a", "down"), "A(B(b),a,c),D(d)"],
    ["out of a group", stepRow(rows, "b", "out"), "A(a,B(),b,c),D(d)"],
    ["into the group above", stepRow(rows, "c", "in"), "A(a,B(c,b)),D(d)"],
  ])("%s", (_, edited, expected) => {
    expect(stored(edited)).toBe(expected);
  });

  it("stores nothing for the built order", () => {
    expect(layoutOf(stepRow(stepRow(rows, "c", "up"), "c", "down"), menu)).toEqual([]);
  });
});
