/** Fills a short list of items without showing again what stands further up on the page. */
interface Item {
  id?: string;
  Id?: string;
  ID?: string;
}

const idOf = ({ id, Id, ID }: Item): string => String(id ?? Id ?? ID ?? "").trim();

export const coletaIdsProdutos = (...lists: unknown[]): Set<string> =>
  new Set(lists.flatMap((list) => (Array.isArray(list) ? (list as Item[]).map(idOf) : [])).filter(Boolean));

export function completaListaProdutos<T extends Item>(
  list: readonly T[] | null | undefined,
  shown: ReadonlySet<string> | readonly string[],
  limit?: number,
): T[] {
  if (!list?.length) return [];
  // A limit of 2.7 counts as 2; without a limit, or with 0, a negative number or NaN, the whole
  // list may come back.
  const most = Number.isFinite(limit) && Math.trunc(limit!) > 0 ? Math.trunc(limit!) : list.length;
  const known = new Set(shown);
  const [fresh, reserve]: [T[], T[]] = [[], []];
  // Both piles keep the order of the list. Items already shown are set aside, not dropped, and
  // fill up the end when the new ones are too few.
  for (const item of list) {
    if (fresh.length === most) break;
    (known.has(idOf(item)) ? reserve : fresh).push(item);
  }
  return [...fresh, ...reserve].slice(0, most);
}
