/*
 * Checks which rows of a tree are in sight and where a dragged row ends up, using trees built from
 * flat lists of accounts.
 */
import { describe, expect, it } from "vitest";
import { dropPlace, treeFromParents, visibleRows, type DropZone } from "./tree";

interface Account {
  id: string;
  parent?: string;
}
const shape = (accounts: Account[]) =>
  treeFromParents(
    accounts,
    ({ id }) => id,
    ({ parent }) => parent,
  );
/**
 * Writes each visible row as its key after one dash per level, so order and depth show in one
 * list.
 */
const sight = (accounts: Account[], open: string[], compare?: (a: Account, b: Account) => number) =>
  visibleRows(shape(accounts), (key) => open.includes(key), compare).map(({ key, level }) => "-".repeat(level) + key);

const accounts = [
  { id: "1" },
  { id: "1.1", parent: "1" },
  { id: "1.1.1", parent: "1.1" },
  { id: "2" },
  { id: "9.1", parent: "9" },
];

describe("rows in sight of a tree", () => {
  it("shows the children of open rows only", () => {
    expect(sight(accounts, [])).toEqual(["1", "2", "9.1"]);
    // An open row below a closed one stays hidden, since the walk never gets to it.
    expect(sight(accounts, ["1.1"])).toEqual(["1", "2", "9.1"]);
    expect(sight(accounts, ["1", "1.1"])).toEqual(["1", "-1.1", "--1.1.1", "2", "9.1"]);
  });

  it("orders each family by itself", () => {
    const downwards = (a: Account, b: Account) => b.id.localeCompare(a.id);
    expect(sight(accounts, ["1"], downwards)).toEqual(["9.1", "2", "1", "-1.1"]);
  });

  // Both ring members have a known parent, so neither is a root and the walk from the roots never
  // enters the ring.
  it("ends with parents that form a ring", () => {
    expect(sight([{ id: "a", parent: "b" }, { id: "b", parent: "a" }, { id: "c" }], ["a", "b", "c"])).toEqual(["c"]);
  });
});

// An empty side of "after" means first level or first child. Without a place, the drop is refused
// because the row would land inside itself.
it.each<[moved: string, target: string, zone: DropZone, place?: string]>([
  ["2", "1.1", "before", "1 after "],
  ["2", "1.1", "after", "1.1 after "],
  ["2", "1.1", "into", "1.1 after 1.1.1"],
  ["9.1", "2", "after", " after 2"],
  ["2", "9.1", "before", " after 1"],
  ["1.1.1", "1.1", "into", "1.1 after "],
  ["1", "1.1.1", "into"],
  ["1", "1", "into"],
])("drops %s on %s, %s", (moved, target, zone, place) => {
  const tree = shape(accounts);
  const found = dropPlace(
    tree,
    visibleRows(tree, () => true),
    moved,
    target,
    zone,
  );
  expect(found && `${found.parentKey} after ${found.afterKey}`).toBe(place);
});
