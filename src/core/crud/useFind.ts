import { computed, onBeforeUnmount, ref, shallowRef, watch } from "vue";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import type { GridSort } from "@/core/kit/grid/types";
import { useAppStore } from "@/core/stores/app";
import { fillTagFieldValues, isTagField, loadModuleFilters, normalizeFilterField } from "@/core/filters/catalog";
import type { FilterCatalogField, ListConditions } from "@/core/filters/conditions";
import { legacyFiltersToCatalog } from "@/core/filters/legacyFilters";
import type { FilterBarState } from "@/core/filters/session";
import { afterPaint } from "@/core/kit/afterPaint";
import { endFirstReads } from "@/core/services/firstReads";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { autoFindOff } from "./autoFind";
import {
  buildFindParameters,
  type FindRequest,
  type FindValues,
  initialFindValues,
  valuesOfConditions,
} from "./findParameters";
import { hiddenValues, joinCatalogs, readyFields, startConditions } from "./listCatalog";
import type { AnyRecord, CrudService, ListParams } from "./service";
import { useRecordPages } from "./useRecordPages";

/** After the last key in the search box, unless the user's settings leave it to Enter. */
const TYPING_PAUSE = 1500;

export interface FindOptions {
  schema: () => CrudService;
  /** Fixed values of the screen. */
  fixed: () => Record<string, unknown> | undefined;
  /** What another screen, or the address, asks this list to start with. */
  start?: FindValues;
  startSort?: GridSort;
  onLoaded: (filter: ListParams, records: AnyRecord[]) => void;
}

const orderOf = (sort?: GridSort): OrderByJson[] =>
  sort ? [{ fieldName: sort.field, direction: sort.direction }] : [];

/** The search of a list: what the filter bar holds becomes requests, and their answers the rows. */
export function useFind({ schema, fixed, start, startSort, onLoaded }: FindOptions) {
  const store = useAppStore();
  const service = schema();

  const moduleFields = shallowRef<FilterCatalogField[] | undefined>(service.filterModule ? undefined : []);
  const main = ref("");
  const filter = shallowRef<ListConditions>({ conditions: [] });
  const orderBy = shallowRef(orderOf(startSort));
  const failure = ref("");
  /** The bar has told with which filter the list starts; until then no row is shown. */
  const isFilterKnown = ref(false);

  const findFilters = computed(() =>
    (service.findFilters ?? []).filter(({ visible, readonly }) => visible !== false && !readonly),
  );
  const startValues = initialFindValues(service.findFilters ?? [], service.filtersModel, start);
  const ownFields = computed(() => legacyFiltersToCatalog(findFilters.value));

  /** The fields of the filter bar; nothing while the module's catalog is on its way. */
  const catalog = computed(() => moduleFields.value && joinCatalogs(moduleFields.value, ownFields.value));
  const pinnedFields = computed(() =>
    moduleFields.value?.length ? undefined : readyFields(findFilters.value, service.keepAdditionalFiltersVisible),
  );
  const initialFilter = computed(() => {
    const conditions = startConditions(startValues, findFilters.value, catalog.value ?? []);
    const text = String(startValues.main ?? "");
    return conditions.length > 0 || text ? { main: text, conditions } : undefined;
  });

  let isBegun = false;
  let showedRows!: () => void;
  const firstRows = new Promise<void>((resolve) => (showedRows = resolve));
  async function loadCatalog(module: string) {
    const catalog = (await loadModuleFilters(module, { withTags: false }))?.catalog;
    const show = () => {
      const fields = catalog?.conditions.map(normalizeFilterField) ?? [];
      moduleFields.value = (service.onFilterConditions?.(fields as never) as typeof fields | undefined) ?? fields;
    };
    // The company's tags are needed only once somebody wants to choose one, unless the list starts with one of them.
    const asksForTag = catalog?.conditions.some(
      (field) =>
        isTagField(field) &&
        !field.values?.length &&
        filter.value.conditions.some(({ fieldName }) => fieldName === field.fieldName),
    );
    if (isBegun && !asksForTag) {
      show();
      await firstRows.then(afterPaint);
    }
    const hasTags = catalog && (await fillTagFieldValues(catalog));
    if (!isBegun || asksForTag || hasTags) show();
  }
  if (service.filterModule) void loadCatalog(service.filterModule);

  /** The values by name, as services and views beside the grid read them. */
  const filtersValues = computed<FindValues>(() => {
    const { conditions, orConditions = [] } = filter.value;
    const all = service.findFilters ?? [];
    const readonly = all.filter(({ readonly: isFixed }) => isFixed).map(({ name }) => [name, startValues[name]]);
    return {
      ...Object.fromEntries(readonly),
      ...valuesOfConditions([...conditions, ...orConditions], all),
      main: main.value,
      conditions,
    };
  });

  /** A service with a module of its own takes conditions on the module's fields; the others reach it by name. */
  function conditions() {
    const known = new Set(moduleFields.value?.map(({ fieldName }) => fieldName));
    const own =
      service.filterModule && known.size > 0
        ? filter.value.conditions.filter(({ fieldName }) => known.has(fieldName!))
        : filter.value.conditions;
    const always = startConditions(fixed() ?? {}, findFilters.value, catalog.value ?? []);
    const all = [...own, ...always];
    return service.onFilterConditions?.(all) ?? all;
  }

  /** What the search asks for as it stands now. */
  function currentRequest(): FindRequest {
    const { main: text, conditions: _conditions, ...values } = filtersValues.value;
    const { orConditions } = filter.value;
    return {
      parameters: {
        ...hiddenValues(startValues, service.findFilters ?? [], catalog.value ?? []),
        conditions: conditions(),
        ...(orConditions?.length && { orConditions }),
        ...(orderBy.value.length && { orderBy: orderBy.value }),
      },
      filters: [{ name: "main" }, ...(service.findFilters ?? []).filter(({ name }) => name !== "main")],
      values: { ...values, main: text },
      internalFilters: service.internalFilters,
      fixed: fixed(),
      pagesByParameter: Boolean(service.crudList),
    };
  }

  /** The user narrows the list himself: with a text, or with filters that he can take away. */
  const isNarrowed = computed(
    () => main.value !== "" || filter.value.conditions.length > 0 || Boolean(filter.value.orConditions?.length),
  );

  /** The search as a list request, for views that fetch their own rows. */
  const parameters = computed(() => buildFindParameters(currentRequest()));

  // Further pages belong to the search that began them, not to what was typed since.
  let running: FindRequest = {};
  const pages = useRecordPages(async (page, limit) => {
    const parameters = { ...buildFindParameters({ ...running, page }), ...(limit && { limit }) };
    const rows = (await (service.crudList ? service.crudList(parameters) : service.find(parameters))) ?? [];
    return { rows, limit: parameters.limit! };
  });
  function report() {
    showedRows();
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
      showedRows();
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
    if (isFilterKnown.value || initialFilter.value) return;
    const isKept = Boolean(kept?.main || kept?.filters?.length);
    if (isKept && !kept?.asked) return;
    if (isKept) {
      main.value = kept!.main ?? "";
      filter.value = kept!.asked!;
    } else if (!kept) filter.value = { conditions: service.usualFilter ?? [] };
    isBegun = true;
    void find();
  }
  // A list in a window may go on to the rows of another record.
  watch(
    () => JSON.stringify(fixed()),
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
    catalog,
    pinnedFields,
    initialFilter,
    filtersValues,
    isNarrowed,
    parameters,
    begin,
    find,
    more,
    all,
    sort,
    setMain,
    setFilter,
  };
}
