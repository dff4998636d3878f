import { computed, onBeforeUnmount, ref, watch } from "vue";
import type { GridSort } from "@/core/kit/grid/types";
import { useAppStore } from "@/core/stores/app";
import type { ListConditions } from "@/core/filters/conditions";
import type { FilterBarState } from "@/core/filters/session";
import { endFirstReads } from "@/core/services/firstReads";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { autoFindOff } from "./autoFind";
import { buildFindParameters, type FindRequest } from "./findParameters";
import type { AnyRecord, CrudService, ListParams } from "./service";
import { orderOf, type SearchOptions, useListSearch } from "./useListSearch";
import { useRecordPages } from "./useRecordPages";

/** After the last key in the search box, unless the user's settings leave it to Enter. */
const TYPING_PAUSE = 1500;

interface FindOptions extends SearchOptions {
  schema: () => CrudService;
  onLoaded: (filter: ListParams, records: AnyRecord[]) => void;
}

/** The search of a list: what the filter bar holds becomes requests, and their answers the rows. */
export function useFind({ schema, onLoaded, ...options }: FindOptions) {
  const store = useAppStore();
  const service = schema();
  const { main, filter, orderBy, fields, currentRequest, ...search } = useListSearch(service, options);
  const failure = ref("");
  /** The bar has told with which filter the list starts; until then no row is shown. */
  const isFilterKnown = ref(false);

  // Further pages belong to the search that began them, not to what was typed since.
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

  /** Runs the search now. True when its rows are the ones shown. */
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
      if ((error as ErrorRecord).code !== "CANCELED")
        failure.value = getErrorMessage(error, "A lista não pôde ser carregada.");
      return false;
    }
  }

  async function more(): Promise<void> {
    try {
      await pages.more();
    } catch (error) {
      failure.value = getErrorMessage(error, "A lista não pôde ser carregada até o fim.");
    }
  }

  /** Brings the rows that are still missing; false when they could not all come. */
  async function all(count: number): Promise<boolean> {
    try {
      return await pages.all(count);
    } catch (error) {
      failure.value = getErrorMessage(error, "A lista não pôde ser carregada até o fim.");
      return false;
    }
  }

  /** Searches again only when the answer could be another. */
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

  /** While the user types, the bar repeats the filter that it had. */
  function setFilter(next: ListConditions) {
    const isStart = !isFilterKnown.value;
    if (next === filter.value && !isStart) return;
    filter.value = next;
    isFilterKnown.value = true;
    const isOther = findIfChanged();
    if (!isStart) return;
    // Rows of another filter than the one that the bar shows now are none of this list.
    if (isOther) pages.rows.value = [];
    else if (pages.page.value > 0) report();
  }

  function sort(order: GridSort | undefined) {
    orderBy.value = orderOf(order);
    findIfChanged();
  }

  /**
   * The first request leaves before the module's fields are here, with the filter that the list had last or usually
   * has. Where the bar starts with another one after all, it is asked for again.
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
  // A list in a window may go on to the rows of another record.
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
    all,
    sort,
    setMain,
    setFilter,
  };
}
