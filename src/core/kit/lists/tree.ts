/** A visible node: all its ancestors are open. */
interface TreeRow<Item> {
  item: Item;
  key: string;
  level: number;
  hasChildren: boolean;
  isOpen: boolean;
}

export interface TreeShape<Item> {
  keyOf: (item: Item) => string;
  roots: readonly Item[];
  childrenOf: (item: Item) => readonly Item[];
}

/** Builds a tree from a flat list whose rows name their parent. Rows without a known parent are at the first level. */
export function treeFromParents<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  parentOf: (item: Item) => unknown,
): TreeShape<Item> {
  const keys = new Set(items.map(keyOf));
  const children = new Map<string, Item[]>();
  const roots: Item[] = [];
  for (const item of items) {
    const parent = String(parentOf(item) ?? "");
    if (!parent || !keys.has(parent)) roots.push(item);
    else if (children.has(parent)) children.get(parent)!.push(item);
    else children.set(parent, [item]);
  }
  return { keyOf, roots, childrenOf: (item) => children.get(keyOf(item)) ?? [] };
}

/** The visible rows from top to bottom; `compare` sorts siblings. */
export function visibleRows<Item>(
  { keyOf, roots, childrenOf }: TreeShape<Item>,
  isOpen: (key: string) => boolean,
  compare?: (a: Item, b: Item) => number,
): TreeRow<Item>[] {
  const rows: TreeRow<Item>[] = [];
  const add = (family: readonly Item[], level: number) => {
    for (const item of compare ? family.toSorted(compare) : family) {
      const key = keyOf(item);
      const children = childrenOf(item);
      const open = children.length > 0 && isOpen(key);
      rows.push({ item, key, level, hasChildren: children.length > 0, isOpen: open });
      if (open) add(children, level + 1);
    }
  };
  add(roots, 0);
  return rows;
}

export type DropZone = "before" | "into" | "after";
/** New position of a moved row: the keys of its parent and of the sibling before it; empty: none. */
export interface TreePlace {
  parentKey: string;
  afterKey: string;
}

/** The new position of a row that is dropped on another one; nothing if it would be inside itself. */
export function dropPlace<Item>(
  { keyOf, roots, childrenOf }: TreeShape<Item>,
  rows: readonly TreeRow<Item>[],
  moved: string,
  target: string,
  zone: DropZone,
): TreePlace | undefined {
  const parentOf = (key: string): TreeRow<Item> | undefined => {
    const at = rows.findIndex((row) => row.key === key);
    return rows.slice(0, at).findLast(({ level }) => level === rows[at]!.level - 1);
  };
  for (let above = rows.find(({ key }) => key === target); above; above = parentOf(above.key))
    if (above.key === moved) return undefined;
  const row = rows.find(({ key }) => key === target);
  if (!row) return undefined;
  const family = (items: readonly Item[]) => items.map(keyOf).filter((key) => key !== moved);
  if (zone === "into") return { parentKey: target, afterKey: family(childrenOf(row.item)).at(-1) ?? "" };
  // After an open row comes its first child.
  if (zone === "after" && row.isOpen) return { parentKey: target, afterKey: "" };
  const parent = parentOf(target);
  const siblings = family(parent ? childrenOf(parent.item) : roots);
  return {
    parentKey: parent?.key ?? "",
    afterKey: zone === "after" ? target : (siblings[siblings.indexOf(target) - 1] ?? ""),
  };
}
