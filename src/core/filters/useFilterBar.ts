/** State and actions of the filter bar; the component draws them. */
import { computed, onBeforeUnmount, ref, watch } from "vue";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { $showMessage } from "@/core/dialogs";
import { isEmpty } from "@/core/services/records";
import { buildFilterConditions, type FilterCatalogField, type ListConditions } from "./conditions";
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
  /** Conditions that all records of this list meet, if several lists share the module. */
  ownConditions?: FilterConditionJson[];
  /** The fields that can be filtered. While it is missing, the bar waits with everything but the main search. */
  conditions?: FilterCatalogField[];
  /** Key under which the filter is kept for the browser session; empty: it is not kept. */
  sessionKey?: string;
  /** False: the filter is not kept, even with a key. */
  persistent?: boolean;
  showMainFilter?: boolean;
  /** Label of the main search box. */
  mainLabel?: string;
  /** Names of the fields that are always shown. */
  pinnedFields?: string[];
  /** Number of fields that are always shown if none are named. */
  defaultPinnedCount?: number;
  /** Initial filter if none was kept, with its `main` text. */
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

/** Debounce of the record counts: short after a choice, as long as that of the search after typing. */
const COUNT_DELAY = { choice: 200, typing: 1500 };

/** Entries of the initial filter. Today's date is kept by name, so that it means the new day tomorrow. */
const startEntries = (
  conditions: readonly FilterConditionJson[],
  catalog: readonly FilterCatalogField[],
): FilterEntry[] =>
  conditionsToEntries(conditions, catalog).map((entry) =>
    entry.from === calendarDay() && entry.to === entry.from ? { field: entry.field, datePreset: "today" } : entry,
  );

/** Entries for the catalog's default values. */
const defaultEntries = (catalog: readonly FilterCatalogField[]): FilterEntry[] =>
  startEntries(
    catalog.flatMap(({ fieldName, fieldType, operator, value, defaultValue = value, lookupValue }) =>
      isEmpty(defaultValue) || defaultValue === false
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

  // Lists stay open overnight: "Hoje" must then mean the new day.
  const today = useToday();
  watch(today, () => {
    if (entries.value.some((entry) => entry.datePreset)) tell();
  });

  const conditionsOf = (list: readonly FilterEntry[]) =>
    buildFilterConditions(entriesToFilterValues(list, catalog.value, today.value), catalog.value);
  /** The filter for storing: periods are kept by name, such as "Este mês", and follow the calendar. */
  function lastingOf(list: readonly FilterEntry[]): ListConditions {
    const { conditions, orConditions } = conditionsOf(list.filter(({ datePreset }) => !datePreset));
    const moving = list.filter(({ datePreset }) => datePreset);
    return { conditions: [...conditions, ...entriesToConditions(moving, catalog.value)], orConditions };
  }
  const filter = computed(() => conditionsOf(entries.value));
  /** The last emitted filter. If only the fields changed, such as by new tags, the same filter gets a new object. */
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
    // Keep what the user typed while the catalog was loading.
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
    // Emit the same object again, since the conditions have not changed.
    if (isStarted) emit("update:modelValue", told);
  }

  /** Sets the filter of one field; without a value it is removed. */
  function setEntry(entry: FilterEntry) {
    const known = entries.value.some(({ field }) => field === entry.field);
    const next = known
      ? entries.value.map((other) => (other.field === entry.field ? entry : other))
      : [...entries.value, entry];
    setEntries(next, saved.isPartOfActive(entry.field) ? null : activeId.value);
  }

  function apply(record: FilterDataJson) {
    // A saved filter replaces the typed text; a preset does so only if it has a text itself.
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

  /** Updates the list if the edited filter is the active one. */
  async function follow(record: FilterDataJson): Promise<void> {
    await saved.load();
    if (activeId.value === record.id) apply(record);
  }

  /** Reloads the saved filters, which colleagues may have changed, and updates the list if one of them is active. */
  async function reloadSaved(): Promise<void> {
    const active = () => userFilters.value.find(({ id }) => id === activeId.value);
    const before = JSON.stringify(active());
    await saved.load();
    const now = active();
    if (now && before && JSON.stringify(now) !== before) apply(now);
  }

  /** Search first: the rows are more urgent than the counts. */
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
    /** Number of records that match the filter; nothing if it is not counted. */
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
