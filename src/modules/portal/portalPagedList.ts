import { ref, shallowRef } from "vue";

export interface Page<Item> {
  items: Item[];
  hasMore: boolean;
}

/** A list that grows page by page. Only the newest `reload` writes it. */
export function usePortalPagedList<Item>(fetchPage: (page: number) => Promise<Page<Item>>) {
  const rows = shallowRef<Item[]>([]);
  const loading = ref(true);
  const loadingMore = ref(false);
  const hasMore = ref(false);
  let lastPage = 1;
  let generation = 0;

  async function reload(): Promise<Page<Item> | null> {
    const own = ++generation;
    lastPage = 1;
    loading.value = true;
    try {
      const page = await fetchPage(1);
      if (own !== generation) return null;
      // More of the former list may have been asked for meanwhile.
      lastPage = 1;
      rows.value = page.items;
      hasMore.value = page.hasMore;
      return page;
    } catch (failure) {
      if (own === generation) {
        rows.value = [];
        hasMore.value = false;
      }
      throw failure;
    } finally {
      if (own === generation) loading.value = false;
    }
  }

  async function loadMore(): Promise<void> {
    if (loadingMore.value || !hasMore.value) return;
    const own = generation;
    loadingMore.value = true;
    try {
      const page = await fetchPage(lastPage + 1);
      if (own !== generation) return;
      lastPage++;
      rows.value = [...rows.value, ...page.items];
      hasMore.value = page.hasMore;
    } finally {
      loadingMore.value = false;
    }
  }

  return { rows, loading, loadingMore, hasMore, reload, loadMore };
}

type FetchDocuments<Item> = (page: number, status: string, pageSize?: number) => Promise<Page<Item>>;

/** What is pending; on the first page behind the newest document, whatever its state. */
export async function pendingFirstPage<Item extends { id: string }>(
  fetchDocuments: FetchDocuments<Item>,
  page: number,
): Promise<Page<Item>> {
  const pending = await fetchDocuments(page, "PENDENTE");
  if (page !== 1) return pending;
  const [newest] = (await fetchDocuments(1, "", 1)).items;
  return !newest || pending.items.some(({ id }) => id === newest.id)
    ? pending
    : { ...pending, items: [newest, ...pending.items] };
}

/** Of a list that was loaded whole: what is pending, and the newest one. */
export function pendingAndLatest<Item extends { situacao?: string }>(
  list: readonly Item[],
  dateOf: (item: Item) => Date | null | undefined,
): Item[] {
  const timeOf = (item: Item) => dateOf(item)?.getTime() || 0;
  const newest = list.reduce<Item | undefined>(
    (best, item) => (best === undefined || timeOf(item) > timeOf(best) ? item : best),
    undefined,
  );
  return list.filter((item) => item === newest || item.situacao?.toUpperCase() === "PENDENTE");
}
