/** Products and services come as two lists, page by page; visitors read one. */
import type { StoreItemJson } from "#schema/ecommerce/store_pb.js";

interface ItemList {
  items: readonly StoreItemJson[];
  /** Further pages can be asked for. */
  hasMore: boolean;
}

const price = ({ valorUnitario }: StoreItemJson): number => Number(valorUnitario ?? 0);
const orders: Record<string, (one: StoreItemJson, other: StoreItemJson) => number> = {
  price_asc: (one, other) => price(one) - price(other),
  price_desc: (one, other) => price(other) - price(one),
  name: (one, other) => (one.nome ?? "").localeCompare(other.nome ?? "", "pt-BR"),
};

/**
 * One list in the order of both; where only the server knows it, they take turns. It ends where a further page may hold what
 * comes next, so that "Ver mais" adds below and never above.
 */
export function mixItems(lists: readonly ItemList[], sort: string): StoreItemJson[] {
  const mixed: StoreItemJson[] = [];
  const places = lists.map(() => 0);
  for (;;) {
    const isUnknown = lists.some(({ items, hasMore }, list) => hasMore && places[list] === items.length);
    const open = lists.flatMap(({ items }, list) => (places[list]! < items.length ? [list] : []));
    if (isUnknown || !open.length) return mixed;
    const next = (list: number) => lists[list]!.items[places[list]!]!;
    const first = open.reduce((best, list) => {
      const order = orders[sort]?.(next(list), next(best)) ?? places[list]! - places[best]!;
      return order < 0 ? list : best;
    });
    mixed.push(next(first));
    places[first]!++;
  }
}
