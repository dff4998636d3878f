import { computed, ref, shallowRef } from "vue";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import type { ListConditions } from "@/core/filters/conditions";
import type { GridSort } from "@/core/kit/grid/types";
import { buildFindParameters, type FindRequest, type FindValues, valuesOfConditions } from "./findParameters";
import { hiddenValues, startConditions } from "./listCatalog";
import type { CrudService } from "./service";
import { useListFields } from "./useListFields";

/** Initial and fixed values of a search. */
export interface SearchOptions {
  /** Fixed values of the screen. */
  fixed: () => Record<string, unknown> | undefined;
  /** Search values with which another screen, or the address, opens this list. */
  start?: FindValues;
  startSort?: GridSort;
}

export const orderOf = (sort?: GridSort): OrderByJson[] =>
  sort ? [{ fieldName: sort.field, direction: sort.direction }] : [];

/** Builds the request of a list from text, conditions, order and fixed values. */
export function useListSearch(service: CrudService, { fixed, start, startSort }: SearchOptions) {
  const main = ref("");
  const filter = shallowRef<ListConditions>({ conditions: [] });
  const orderBy = shallowRef(orderOf(startSort));
  const fields = useListFields(service, start, filter);
  const { moduleFields, findFilters, startValues, catalog } = fields;

  /** The search values by name, for services and views beside the grid. */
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

  /** The conditions of the request. If the service's module has a filter catalog, only those on its fields; others are sent by name. */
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

  /** The request for the current search. */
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

  /** The user has narrowed the list, by a text or by filters that he can remove. */
  const isNarrowed = computed(
    () => main.value !== "" || filter.value.conditions.length > 0 || Boolean(filter.value.orConditions?.length),
  );

  /** The search as a list request, for views that fetch their own rows. */
  const parameters = computed(() => buildFindParameters(currentRequest()));

  return { main, filter, orderBy, fields, filtersValues, isNarrowed, currentRequest, parameters };
}
