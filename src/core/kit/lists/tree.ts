/** A node that is in sight: all above it are open. */
export interface TreeRow<Item> {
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

/** The tree of a flat list whose rows name their parent. A row whose parent is not in the list stands at the first level. */
export function treeFromParents<Item>(items: readonly Item[], keyOf: (item: Item) => string, parentOf: (item: Item) => unknown): TreeShape<Item> {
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

/** The rows in sight, from top to bottom; `compare` orders each family by itself. */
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
