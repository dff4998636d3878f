type Row = Record<string, unknown>;

export const getLastItem = <T>(list?: T[] | null): T | Record<string, never> => list?.at(-1) ?? {};

/** The sum of one member over all rows. */
export const sum = <T extends object>(list: T[], member: keyof T & string): number =>
  list.reduce((total, row) => total + (Number(row[member]) || 0), 0);

/** Takes the first occurrence out of the given list itself. */
export function RemoveItem<T>(list: T[], element: T): T[] {
  const index = list.indexOf(element);
  if (index >= 0) list.splice(index, 1);
  return list;
}

/** Takes out the last row whose member equals that of the given row, or the given key itself. */
export function RemoveItemByKey<T extends object>(
  list: T[],
  element: T | string | number,
  member: keyof T & string,
): T[] {
  const key = typeof element === "object" ? element[member] : element;
  const index = list.findLastIndex((row) => row[member] === key);
  if (index >= 0) list.splice(index, 1);
  return list;
}

/** The elements as "a","b". */
export const ToString = (list: unknown[]): string => list.map((element) => `"${element}"`).join(",");

export const quoteStingArray = (object: Row): string[] => Object.values(object).map((value) => `"${value}"`);

/** Groups items by a key, in the order of each group's first item. */
export function groupBy<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

/** The list in lists of so many items; the last one may be shorter. */
export const inLists = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, place) => items.slice(place * size, (place + 1) * size));
