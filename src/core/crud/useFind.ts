import { computed, onBeforeUnmount, ref, watch } from "vue";
import type { GridSort } from "@/core/kit/grid/types";
import { useAppStore } from "@/core/stores/app";
import type { ListConditions } from "@/core/filters/conditions";
import type { FilterBarState } from "@/core/filters/session";
import { endFirstReads } from "@/core/services/firstReads";
import { getErrorMessage, hasGoneBack } from "@/core/services/errors";
import { autoFindOff } from "./autoFind";
import { buildFindParameters, type FindRequest } from "./findParameters";
import type { AnyRecord, CrudService, ListParams } from "./service";
import { orderOf, type SearchOptions, useListSearch } from "./useListSearch";
import { useRecordPages } from "./useRecordPages";

/** Debounce of the search box. Users can choose to search with Enter instead. */
const TYPING_PAUSE = 1500;

interface FindOptions extends SearchOptions {
  schema: () => CrudService;
  onLoaded: (filter: ListParams, records: AnyRecord[]) => void;
}

/** The search of a list: sends the filter bar's conditions as requests, and holds the rows. */
export function useFind({ schema, onLoaded, ...options }: FindOptions) {
  const store = useAppStore();
  const service = schema();
  const { main, filter, orderBy, fields, currentRequest, ...search } = useListSearch(service, options);
  const failure = ref("");
  /** The filter bar has reported its initial filter; until then no rows are shown. */
  const isFilterKnown = ref(false);

  // The request of the current rows; further pages use it, whatever has been typed since.
  let running: FindRequest = {};
  const pages = useRecordPages(async (page, limit) => {
    const parameters = { ...buildFindParameters({ ...running, page }), ...(limit && { limit }) };
    const rows = (await (service.crudList ? service.crudList(parameters) : service.find(parameters))) ?? [];
    return { rows, limit: parameters.limit! };
  });
  function report() {
    fields.showedRows();
    endFirstReads();
    onLoaded(buildFindParameters(running), pages.rows.value);
  }

  const mayFind = () => Boolean(store.currentOrg.id) || service.allowFindWithoutCurrentOrg === true;

  let timer: ReturnType<typeof setTimeout> | undefined;
  const forget = () => clearTimeout(timer);
  onBeforeUnmount(forget);

  /** Searches now. True if its rows are shown, false if a later search replaced it. */
  async function find(page = 1): Promise<boolean> {
    forget();
    if (!mayFind()) return false;
    failure.value = "";
    running = currentRequest();
    try {
      const isNewest = (await pages.query(page)) !== undefined;
      if (isNewest && isFilterKnown.value) report();
      return isNewest;
    } catch (error) {
      fields.showedRows();
      if (!hasGoneBack(error)) failure.value = getErrorMessage(error, "A lista não pôde ser carregada.");
      return false;
    }
  }

  /** Waits for rows; if they don't come, the shown ones stay, and the list says why. */
  async function orTell<Answer>(
    loading: Promise<Answer>,
    text = "A lista não pôde ser carregada até o fim.",
  ): Promise<Answer | undefined> {
    try {
      return await loading;
    } catch (error) {
      failure.value = getErrorMessage(error, text);
      return undefined;
    }
  }

  const more = () => orTell(pages.more());
  /** Brings the shown rows up to date. After a failure the whole list is asked for anew, and the message goes. */
  const renew = (): Promise<unknown> =>
    failure.value ? find() : orTell(pages.renew(), "A lista não pôde ser atualizada.");
  /** Loads up to `count` rows; false if that failed or was overtaken. */
  const all = async (count: number): Promise<boolean> => (await orTell(pages.all(count))) ?? false;

  /** Searches, unless the request is the same as the last one. */
  function findIfChanged(): boolean {
    const isSame = JSON.stringify(currentRequest()) === JSON.stringify(running) && !failure.value;
    if (!isSame) void find();
    return !isSame;
  }

  function setMain(text: string) {
    main.value = text;
    forget();
    if (isFilterKnown.value && !autoFindOff()) timer = setTimeout(findIfChanged, TYPING_PAUSE);
  }

  /** Takes over the bar's filter. While the user types, the bar sends the same object again. */
  function setFilter(next: ListConditions) {
    const isStart = !isFilterKnown.value;
    if (next === filter.value && !isStart) return;
    filter.value = next;
    isFilterKnown.value = true;
    const isOther = findIfChanged();
    if (!isStart) return;
    // Clear the rows if they belong to another filter than the one now shown.
    if (isOther) pages.rows.value = [];
    else if (pages.page.value > 0) report();
  }

  function sort(order: GridSort | undefined) {
    orderBy.value = orderOf(order);
    findIfChanged();
  }

  /**
   * Sends the first request before the filter catalog has loaded, with the last or the default filter. If the bar then starts with another
   * filter, the search is repeated.
   */
  function begin(kept?: Partial<FilterBarState>) {
    if (isFilterKnown.value || fields.initialFilter.value) return;
    const isKept = Boolean(kept?.main || kept?.filters?.length);
    if (isKept && !kept?.asked) return;
    if (isKept) {
      main.value = kept!.main ?? "";
      filter.value = kept!.asked!;
    } else if (!kept) filter.value = { conditions: service.usualFilter ?? [] };
    fields.hasBegun.value = true;
    void find();
  }
  // A list in a window may be given another parent record.
  watch(
    () => JSON.stringify(options.fixed()),
    () => isFilterKnown.value && void find(),
  );
  watch(
    () => store.currentOrg.id,
    (id, before) => id && !before && void find(),
  );

  return {
    ...pages,
    rows: computed(() => (isFilterKnown.value ? pages.rows.value : [])),
    isQuerying: computed(() => pages.isQuerying.value || !isFilterKnown.value),
    main,
    filter,
    failure,
    catalog: fields.catalog,
    pinnedFields: fields.pinnedFields,
    initialFilter: fields.initialFilter,
    ...search,
    begin,
    find,
    more,
    renew,
    all,
    sort,
    setMain,
    setFilter,
  };
}
