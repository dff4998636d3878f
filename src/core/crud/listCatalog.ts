/** What a list can be filtered by: the module's catalog, and the find filters that its service describes. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { plainText } from "@/core/kit/fields/options";
import { type FilterCatalogField, legacyValuesToConditions } from "@/core/filters/conditions";
import { legacyFiltersToCatalog, legacyFilterToField } from "@/core/filters/legacyFilters";
import type { FindFilter } from "@/core/services/BaseService";
import { type FindValues, isCompanion, lookupIdKey } from "./findParameters";

const sameLabel = (a?: string, b?: string) => Boolean(a && b) && plainText(a!) === plainText(b!);

/** The module's fields, and after them the service's own filters that it does not cover. */
export function joinCatalogs(
  module: readonly FilterCatalogField[],
  own: readonly FilterCatalogField[],
): FilterCatalogField[] {
  const isCovered = ({ fieldName, label }: FilterCatalogField) =>
    module.some((field) => field.fieldName === fieldName || sameLabel(field.label, label));
  return [...module, ...own.filter((field) => !isCovered(field))];
}

/** Names of the fields that are always shown; those marked as extra are behind a button. */
export const readyFields = (filters: readonly FindFilter[], keepAll = false): string[] =>
  legacyFiltersToCatalog(keepAll ? filters : filters.filter(({ extraFilter }) => !extraFilter)).map(
    ({ fieldName }) => fieldName,
  );

function startCondition(filter: FindFilter, values: FindValues): FilterConditionJson | undefined {
  const { name } = filter;
  const lookupValueId = values[lookupIdKey(name)] as string | undefined;
  const field = legacyFilterToField({ ...filter, default: undefined, value: values[name], lookupValueId });
  if (!field || field.value == null || field.value === "") return undefined;
  const { fieldName, fieldType, operator, label, lookupValue } = field;
  const value = Array.isArray(field.value) ? field.value.join(",") : String(field.value);
  return { fieldName, fieldType, operator, label, value, ...(lookupValue && { lookupValue }) };
}

/** The conditions that the start values of a search ask for. */
export function startConditions(
  values: FindValues,
  filters: readonly FindFilter[],
  catalog: readonly FilterCatalogField[],
): FilterConditionJson[] {
  const own = filters.filter(({ name }) => name !== "main" && name in values);
  const others = Object.entries(values).filter(([name]) => !filters.some((filter) => filter.name === name));
  return [
    ...own.flatMap((filter) => startCondition(filter, values) ?? []),
    ...legacyValuesToConditions(Object.fromEntries(others), catalog),
  ];
}

/** Initial values that no field shows; they are sent with every request. */
export function hiddenValues(
  values: FindValues,
  filters: readonly FindFilter[],
  catalog: readonly FilterCatalogField[],
): FindValues {
  const isKnown = (name: string) =>
    name === "main" ||
    isCompanion(name) ||
    filters.some((filter) => filter.name === name) ||
    catalog.some((field) => field.fieldName === name);
  return Object.fromEntries(
    Object.entries(values).filter(([name, value]) => !isKnown(name) && value != null && value !== ""),
  );
}
