/** State and actions of the filter bar; the component draws them. */
import { computed, onBeforeUnmount, ref, watch } from "vue";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { $showMessage } from "@/core/dialogs";
import { buildFilterConditions, isEmptyValue, type FilterCatalogField, type ListConditions } from "./conditions";
import { calendarDay } from "./datePresets";
import { useSavedFilters } from "./useSavedFilters";
import { useToday } from "./useToday";
import {
  conditionsToEntries,
  entriesToChips,
  entriesToConditions,
  entriesToFilterValues,
  hasValue,
  usableEntries,
  type FilterEntry,
} from "./entries";
import { useFacetCounters } from "./facetCounters";
import { joinBounds } from "./legacyFilters";
import { restoreFilters, writeSession } from "./session";

export interface FilterBarProps {
  /** Module key of presets, saved filters and counts. */
  module?: string;
  /** What all records of the list have in common, where several lists share the module. */
  ownConditions?: FilterConditionJson[];
  /** The fields that can be filtered. While it is missing, the bar waits with everything but the main search. */
  conditions?: FilterCatalogField[];
  /** Under this key the filter lives for the browser session; empty: it is not kept. */
  sessionKey?: string;
  /** False: no state is kept even with a key. */
  persistent?: boolean;
  showMainFilter?: boolean;
  /** What the main search looks for. */
  mainLabel?: string;
  /** Names of the fields that stand ready in the bar. */
  pinnedFields?: string[];
  /** How many fields stand ready when none are named. */
  defaultPinnedCount?: number;
  /** Where the bar starts without a kept filter; its `main` text counts too. */
  initialFilter?: FilterJson | null;
  /** Start from the catalog's default values when there is neither a kept nor an initial filter. */
  seedDefaults?: boolean;
}

interface Emit {
  (event: "update:modelValue", filter: ListConditions): void;
  (event: "update:lasting", filter: ListConditions): void;
  (event: "search", filter: ListConditions): void;
  (event: "update:mainFilterValue", main: string): void;
}

/** Counts follow a choice at once and typing with the search, which waits for the end of a word too. */
const COUNT_DELAY = { choice: 200, typing: 1500 };

/** Where a list starts. With today's date it means the new day tomorrow, and not the old one. */
const startEntries = (
  conditions: readonly FilterConditionJson[],
  catalog: readonly FilterCatalogField[],
): FilterEntry[] =>
  conditionsToEntries(conditions, catalog).map((entry) =>
    entry.from === calendarDay() && entry.to === entry.from ? { field: entry.field, datePreset: "today" } : entry,
  );

/** The entries that the catalog's default values ask for. */
const defaultEntries = (catalog: readonly FilterCatalogField[]): FilterEntry[] =>
  startEntries(
    catalog.flatMap(({ fieldName, fieldType, operator, value, defaultValue = value, lookupValue }) =>
      isEmptyValue(defaultValue) || defaultValue === false
        ? []
        : [{ fieldName, fieldType, operator, value: String(defaultValue), lookupValue }],
    ),
    catalog,
  );

export function useFilterBar(props: FilterBarProps, emit: Emit) {
  const entries = ref<FilterEntry[]>([]);
  const main = ref("");
  const catalog = computed(() => joinBounds(props.conditions ?? []));
  const saved = useSavedFilters(() => props.module, catalog, refreshCounts);
  const { activeId, presets, userFilters } = saved;
  const counters = useFacetCounters(props.module ?? "", props.ownConditions);

  const chips = computed(() => entriesToChips(entries.value, catalog.value));

  // Lists stay open overnight: "Hoje" means the new day then.
  const today = useToday();
  watch(today, () => {
    if (entries.value.some((entry) => entry.datePreset)) tell();
  });

  const conditionsOf = (list: readonly FilterEntry[]) =>
    buildFilterConditions(entriesToFilterValues(list, catalog.value, today.value), catalog.value);
  /** For whoever stores the filter to use it later: a period by name, such as "Este mês", moves with the calendar. */
  function lastingOf(list: readonly FilterEntry[]): ListConditions {
    const { conditions, orConditions } = conditionsOf(list.filter(({ datePreset }) => !datePreset));
    const moving = list.filter(({ datePreset }) => datePreset);
    return { conditions: [...conditions, ...entriesToConditions(moving, catalog.value)], orConditions };
  }
  const filter = computed(() => conditionsOf(entries.value));
  /** What the list was told last. New tags among the fields make another object of the same filter. */
  let told: ListConditions = { conditions: [] };
  function tell() {
    emit("update:lasting", lastingOf(entries.value));
    emit("update:modelValue", (told = filter.value));
  }
  const storageKey = () => (props.persistent === false ? "" : (props.sessionKey ?? ""));

  let isStarted = false;
  function start(fields: FilterCatalogField[]) {
    isStarted = true;
    const kept = restoreFilters(storageKey(), fields);
    const { conditions = [], orConditions = [], main: initialMain = "" } = props.initialFilter ?? {};
    if (kept) {
      entries.value = kept.filters;
      activeId.value = kept.presetId;
    } else if (props.initialFilter) {
      entries.value = startEntries([...conditions, ...orConditions], fields);
    } else if (props.seedDefaults) {
      entries.value = defaultEntries(fields);
    }
    // Whoever typed while the catalog was on its way keeps the text.
    main.value ||= kept?.main ?? initialMain;
    if (main.value) emit("update:mainFilterValue", main.value);
    tell();
    refreshCounts();
  }

  const presetFilter = (preset: FilterDataJson): FilterJson => {
    const { conditions, orConditions } = conditionsOf(conditionsToEntries(preset.conditions ?? [], catalog.value));
    return { main: preset.main || main.value, conditions, orConditions };
  };

  let countTimer: ReturnType<typeof setTimeout> | undefined;
  function refreshCounts() {
    clearTimeout(countTimer);
    if (!isStarted || presets.value.length === 0) return;
    const { conditions, orConditions } = filter.value;
    void counters.refreshSummary(
      { main: main.value, conditions, orConditions },
      presets.value.map((preset) => ({ id: preset.id!, filter: presetFilter(preset) })),
    );
  }
  function refreshCountsIn(delay: number) {
    clearTimeout(countTimer);
    countTimer = setTimeout(refreshCounts, delay);
  }
  onBeforeUnmount(() => clearTimeout(countTimer));

  watch([entries, main, activeId], () => {
    if (isStarted)
      writeSession(storageKey(), {
        filters: entries.value,
        main: main.value,
        presetId: activeId.value,
        asked: filter.value,
      });
  });

  function setEntries(next: FilterEntry[], id: string | null) {
    entries.value = next.filter(hasValue);
    activeId.value = id;
    refreshCountsIn(COUNT_DELAY.choice);
    tell();
  }

  function setMain(text: string) {
    if (text === main.value) return;
    main.value = text;
    refreshCountsIn(COUNT_DELAY.typing);
    emit("update:mainFilterValue", text);
    // This is the same object as before: the conditions did not change.
    if (isStarted) emit("update:modelValue", told);
  }

  /** Puts one field's entry in place; without a value the field is filtered no more. */
  function setEntry(entry: FilterEntry) {
    const known = entries.value.some(({ field }) => field === entry.field);
    const next = known
      ? entries.value.map((other) => (other.field === entry.field ? entry : other))
      : [...entries.value, entry];
    setEntries(next, saved.isPartOfActive(entry.field) ? null : activeId.value);
  }

  function apply(record: FilterDataJson) {
    // A saved filter is the whole search; a preset leaves the typed text unless it brings its own.
    if (!record.padraoSistema || record.main) setMain(record.main ?? "");
    const lost = saved.lostConditions(record).map(({ label, fieldName }) => `"${label || fieldName}"`);
    if (lost.length > 0) {
      const message = `O filtro "${record.name}" foi aplicado sem ${lost.join(", ")}: esta lista não tem mais esse filtro.`;
      $showMessage({ title: "Filtros", type: "warning", message });
    }
    setEntries(
      usableEntries(conditionsToEntries(record.conditions ?? [], catalog.value), catalog.value),
      record.id ?? null,
    );
  }

  const save = ({ name, shared }: { name: string; shared: boolean }): Promise<boolean> =>
    saved.save({
      name,
      shared,
      conditions: entriesToConditions(entries.value, catalog.value),
      main: main.value,
    });

  /** A saved filter was edited; where it is the active one, the list follows. */
  async function follow(record: FilterDataJson): Promise<void> {
    await saved.load();
    if (activeId.value === record.id) apply(record);
  }

  /** Colleagues may have changed what they share. The list follows where it shows one of these. */
  async function reloadSaved(): Promise<void> {
    const active = () => userFilters.value.find(({ id }) => id === activeId.value);
    const before = JSON.stringify(active());
    await saved.load();
    const now = active();
    if (now && before && JSON.stringify(now) !== before) apply(now);
  }

  /** The rows come first; the counts follow them. */
  function search() {
    emit("search", filter.value);
    refreshCountsIn(COUNT_DELAY.choice);
  }

  watch(
    () => props.conditions,
    (fields) => fields && !isStarted && start(fields),
    { immediate: true },
  );
  void saved.load();

  return {
    catalog,
    entries,
    main,
    activeId,
    presets,
    userFilters,
    chips,
    filter,
    presetCounts: counters.presetCounts,
    /** How many records pass the filter; nothing where that is not counted. */
    filteredTotal: counters.filteredTotal,
    fieldFacets: counters.fieldFacets,
    conditionsOf,
    setMain,
    setEntry,
    apply,
    clear: () => setEntries([], null),
    save,
    remove: saved.remove,
    follow,
    reloadSaved,
    search,
    refreshCounts,
  };
}
