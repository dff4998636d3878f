/*
 * Rearranges a menu by a user's order, grouping, hidden entries and favourites. The nested menu is
 * flattened into entries by key, each move is checked against all the others, and the tree is
 * built anew from the parents that result. Only then are hidden entries left out and favourites
 * put in front, so hiding works on the user's grouping and not on the built-in one. The menu
 * passed in is not altered: changed items are copies.
 */
import { type MenuItem, menuKey } from "@/core/stores/menu";

export interface MenuPreferences {
  hiddenMenus?: string[];
  /** The user's order and grouping: place in the list = order among siblings; empty parent = top level. */
  menuLayout?: { key: string; parent: string }[];
  favoriteMenus?: string[];
}

export interface MenuNode {
  /**
   * The item as built: its own `items` still show the original arrangement, so take the children
   * from `filhos`.
   */
  item: MenuItem;
  key: string;
  /** Whether the entry can hold others. */
  grupo: boolean;
  filhos: MenuNode[];
}

interface Entry {
  key: string;
  item: MenuItem;
  grupo: boolean;
  parent: string;
}

function flatten(menu: readonly MenuItem[], parent = ""): Entry[] {
  return menu.flatMap((item) => {
    const key = menuKey(item);
    // An empty `items` array also makes a group, so entries can be moved into it.
    return [{ key, item, grupo: Boolean(item.items), parent }, ...flatten(item.items ?? [], key)];
  });
}

/** The menu in the user's layout. A move by which an entry would be lost is ignored. */
export function buildPersonalizedMenuTree(
  menu: readonly MenuItem[],
  menuLayout: MenuPreferences["menuLayout"] = [],
): { raiz: MenuNode[]; porChave: Map<string, MenuItem> } {
  const entries = new Map<string, Entry>();
  // The first entry with a key wins; children of a later group with that key end up under the
  // first one.
  for (const entry of flatten(menu)) if (!entries.has(entry.key)) entries.set(entry.key, entry);
  const layout = new Map<string, { place: number; parent: string }>();
  for (const [place, { key, parent }] of menuLayout.entries()) {
    if (!layout.has(key)) layout.set(key, { place, parent: parent || "" });
  }
  // An empty parent in the layout is kept as "top level", because `??` passes on only when the key
  // has no place. The key must belong to an entry or to the layout.
  const wantedParent = (key: string) => layout.get(key)?.parent ?? entries.get(key)!.parent;

  // Follows the wanted parents upwards. With A into B and B into A, the walk from A meets B, then
  // A again, and fails; an unknown parent or one that is no group fails too.
  function reachesTop(key: string): boolean {
    const seen = new Set([key]);
    for (let parent = wantedParent(key); parent; parent = wantedParent(parent)) {
      if (seen.has(parent) || !entries.get(parent)?.grupo) return false;
      seen.add(parent);
    }
    return true;
  }

  const children = new Map<string, Entry[]>();
  for (const entry of entries.values()) {
    // A failed move changes only the parent: the place from the layout still counts among the
    // siblings.
    const parent = reachesTop(entry.key) ? wantedParent(entry.key) : entry.parent;
    children.set(parent, [...(children.get(parent) ?? []), entry]);
  }
  // Entries without a place come last. Two of them compare as equal below, since Infinity minus
  // Infinity is NaN, and the stable sort keeps their built order.
  const place = ({ key }: Entry) => layout.get(key)?.place ?? Infinity;
  const nodesBelow = (parent: string): MenuNode[] =>
    (children.get(parent) ?? [])
      .sort((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))
      .map(({ key, item, grupo }) => ({ key, item, grupo, filhos: nodesBelow(key) }));

  // The map also holds entries that will be hidden, which lets a favourite survive the hiding of
  // its group.
  return { raiz: nodesBelow(""), porChave: new Map([...entries].map(([key, { item }]) => [key, item])) };
}

/** The menu to draw: favourites first, then the user's layout without hidden entries. */
export function applyMenuPreferences(menu: MenuItem[], preferences: MenuPreferences): MenuItem[] {
  const { hiddenMenus = [], menuLayout = [], favoriteMenus = [] } = preferences;
  // Without preferences the same array comes back, with its empty groups; otherwise groups with
  // nothing visible are dropped.
  if (!hiddenMenus.length && !menuLayout.length && !favoriteMenus.length) return menu;
  const { raiz, porChave } = buildPersonalizedMenuTree(menu, menuLayout);
  const hidden = new Set(hiddenMenus);

  const visible = (nodes: MenuNode[]): MenuItem[] =>
    nodes.flatMap(({ key, item, grupo, filhos }) => {
      if (hidden.has(key)) return [];
      if (!grupo && !filhos.length) return [item];
      const items = visible(filhos);
      return items.length ? [{ ...item, items }] : [];
    });

  const favorites = favoriteMenus.flatMap((key) => {
    const item = porChave.get(key);
    // Groups without a route and unknown keys are skipped. The entry also stays in its usual place
    // unless hidden, so the copy gets an id of its own.
    return item?.route ? [{ ...item, id: `fav:${key}` }] : [];
  });
  return [...favorites, ...visible(raiz)];
}
