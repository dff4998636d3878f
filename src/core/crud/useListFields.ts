import { computed, ref, type ShallowRef, shallowRef } from "vue";
import { fillTagFieldValues, isTagField, loadModuleFilters, normalizeFilterField } from "@/core/filters/catalog";
import type { FilterCatalogField, ListConditions } from "@/core/filters/conditions";
import { legacyFiltersToCatalog } from "@/core/filters/legacyFilters";
import { afterPaint } from "@/core/kit/afterPaint";
import { type FindValues, initialFindValues } from "./findParameters";
import { joinCatalogs, readyFields, startConditions } from "./listCatalog";
import type { CrudService } from "./service";

/** The fields by which a list can be filtered: those of its module, and those that its service describes. */
export function useListFields(service: CrudService, start: FindValues | undefined, filter: ShallowRef<ListConditions>) {
  const moduleFields = shallowRef<FilterCatalogField[] | undefined>(service.filterModule ? undefined : []);

  const findFilters = computed(() =>
    (service.findFilters ?? []).filter(({ visible, readonly }) => visible !== false && !readonly),
  );
  const startValues = initialFindValues(service.findFilters ?? [], service.filtersModel, start);
  const ownFields = computed(() => legacyFiltersToCatalog(findFilters.value));

  /** The fields of the filter bar; nothing while they are loading. */
  const catalog = computed(() => moduleFields.value && joinCatalogs(moduleFields.value, ownFields.value));
  const pinnedFields = computed(() =>
    moduleFields.value?.length ? undefined : readyFields(findFilters.value, service.keepAdditionalFiltersVisible),
  );
  const initialFilter = computed(() => {
    const conditions = startConditions(startValues, findFilters.value, catalog.value ?? []);
    const text = String(startValues.main ?? "");
    return conditions.length > 0 || text ? { main: text, conditions } : undefined;
  });

  /** The first search has been started. */
  const hasBegun = ref(false);
  let showedRows!: () => void;
  const firstRows = new Promise<void>((resolve) => (showedRows = resolve));

  async function loadCatalog(module: string) {
    const catalog = (await loadModuleFilters(module, { withTags: false }))?.catalog;
    const show = () => {
      const fields = catalog?.conditions.map(normalizeFilterField) ?? [];
      moduleFields.value = (service.onFilterConditions?.(fields as never) as typeof fields | undefined) ?? fields;
    };
    // Load the company's tags only when a tag filter is opened, or if the list starts with one.
    const asksForTag = catalog?.conditions.some(
      (field) =>
        isTagField(field) &&
        !field.values?.length &&
        filter.value.conditions.some(({ fieldName }) => fieldName === field.fieldName),
    );
    if (hasBegun.value && !asksForTag) {
      show();
      await firstRows.then(afterPaint);
    }
    const hasTags = catalog && (await fillTagFieldValues(catalog));
    if (!hasBegun.value || asksForTag || hasTags) show();
  }
  if (service.filterModule) void loadCatalog(service.filterModule);

  return {
    moduleFields,
    findFilters,
    startValues,
    catalog,
    pinnedFields,
    initialFilter,
    hasBegun,
    /** Resolves once the first rows are shown; less urgent requests wait for it. */
    showedRows,
  };
}
