/** Find-bar definitions, as many services describe their filters, turned into a filter catalog. */
import type { OperatorJson } from "#schema/metadata/filter_pb.js";
import type { FieldTypeJson } from "#schema/metadata/metadata_pb.js";
import type { FindFilter, FindFilterType } from "@/core/services/BaseService";
import { isEmpty } from "@/core/services/records";
import { type FilterCatalogField } from "./conditions";
import { findDatePreset, resolveRelativeDate } from "./datePresets";

/**
 * Where no operator is given, `legacyFilterToField` uses EQUALS. Tags count as plain text here and
 * become a multiple choice only when they bring options.
 */
const types: Record<FindFilterType, [fieldType: FieldTypeJson, operator?: OperatorJson]> = {
  textbox: ["STRING", "CONTAINS"],
  text: ["STRING", "CONTAINS"],
  combobox: ["SELECT"],
  lookup: ["LOOKUP"],
  date: ["DATE"],
  datetime: ["DATE_TIME"],
  number: ["FLOAT"],
  currency: ["FLOAT"],
  checkbox: ["BOOLEAN"],
  tagbox: ["STRING", "CONTAINS"],
  tag: ["STRING", "CONTAINS"],
};

const typeOf = ({ type = "textbox" }: FindFilter) => types[type];
const isDate = ({ type }: FindFilter) => type === "date" || type === "datetime";

/**
 * Case matters: "valorLte" and "valor_lte" are bounds, but "consulte" is an ordinary name.
 */
const bound = /(?:_gte|_lte|Gte|Lte)$/;
const baseName = (name: string) => name.replace(bound, "");
/**
 * Both spellings give the same result: "_gte" and "Gte" become "GTE". A name without a suffix
 * gives undefined.
 */
const boundOf = (name: string) => bound.exec(name)?.[0].replace("_", "").toUpperCase() as "GTE" | "LTE" | undefined;

interface DatePair {
  lower: FindFilter;
  upper: FindFilter;
}

/** Pairs of date filters that are the two bounds of one field, by its name. A single bound is no pair. */
export function pairLegacyDateFilters(filters: readonly FindFilter[]): Map<string, DatePair> {
  const pairs = new Map<string, DatePair>();
  for (const lower of filters) {
    if (!isDate(lower) || boundOf(lower.name) !== "GTE") continue;
    const base = baseName(lower.name);
    // Searches the whole list, so the upper bound may stand before the lower one.
    const upper = filters.find(
      (other) => isDate(other) && boundOf(other.name) === "LTE" && baseName(other.name) === base,
    );
    if (upper) pairs.set(base, { lower, upper });
  }
  return pairs;
}

/**
 * Matches the words that tell two bounds apart, in brackets or bare at the end: "Valor de" and
 * "Emissão (Até)" lose their last part.
 */
const ending = /\s*\((?:a partir|até|de|inicial|final|início|fim|mínimo|máximo)\)\s*$|\s+(?:de|inicial|at[eé]|final)$/i;

/** Common caption of two bounds: "Emissão (A partir)" and "Emissão (Até)" become "Emissão". */
function pairLabel(lower: { label?: string }, upper: { label?: string }, name: string): string {
  const [a, b] = [lower, upper].map(({ label = "" }) => label.replace(ending, ""));
  // Equal captions are used once and differing ones joined as "A / B". If one is empty the other
  // stands alone, and if both are, the field name is used.
  return a === b || !b ? a || name : a ? `${a} / ${b}` : b;
}

/** Joins catalog entries that are the two bounds of one field, for editors that show both together. */
export const joinBounds = (catalog: readonly FilterCatalogField[]): FilterCatalogField[] =>
  catalog.flatMap((field, index) => {
    const isSame = ({ fieldName }: FilterCatalogField) => fieldName === field.fieldName;
    // Any entry after the first of its name is dropped, as the first one already stands for the
    // field.
    if (catalog.findIndex(isSame) < index) return [];
    const upper = catalog.slice(index + 1).find(isSame);
    // The copy keeps all other properties of the first entry; the catalog passed in is not
    // changed.
    return [upper ? { ...field, label: pairLabel(field, upper, field.fieldName), operator: "BETWEEN" } : field];
  });

/**
 * The default counts only if `value` is null or undefined, so an empty text set as the value is
 * kept.
 */
const startValue = (filter: FindFilter): unknown => {
  const value = filter.value ?? filter.default;
  return isDate(filter) && typeof value === "string" ? resolveRelativeDate(value) : value;
};

export function legacyFilterToField(filter: FindFilter): FilterCatalogField {
  const type = typeOf(filter);
  const options = (filter.options?.length ? filter.options : filter.opcoes) ?? [];
  const field: FilterCatalogField = {
    fieldName: filter.campoFiltro || filter.name,
    label: filter.label || filter.name,
    fieldType: type[0],
    operator: type[1] ?? "EQUALS",
    pin: filter.pin === true,
  };
  if (options.length > 0) {
    // Option values become text, so 1 turns into "1" and a missing value into "", which serves as
    // caption too if there is no other.
    field.values = options.map(({ value, text, label }) => ({
      value: String(value ?? ""),
      label: text ?? label ?? String(value ?? ""),
    }));
    if (filter.type === "tagbox" || filter.type === "tag")
      Object.assign(field, { fieldType: "MULTI_SELECT", operator: "IN" });
  }
  if (filter.type === "lookup") {
    field.lookupComponent = filter.tela;
    field.lookupFieldName = filter.lookupFieldName;
    field.lookupFilter = filter.lookupFilter;
    if (filter.tela) field.lookupUrl = `/ui/${filter.tela.toLowerCase()}`;
  }

  if (filter.isDay) field.isDay = true;

  const value = startValue(filter);
  if (!isEmpty(value)) field.value = field.defaultValue = value;
  // For a chosen record `value` is the caption and `lookupValueId` the actual value. This must
  // follow the general assignment above, which has stored the caption as the value.
  if (filter.type === "lookup" && filter.lookupValueId) {
    field.value = field.defaultValue = filter.lookupValueId;
    field.lookupValue = String(filter.value ?? "");
  }
  if (isDate(filter) || filter.type === "number" || filter.type === "currency") {
    const operator = boundOf(filter.name);
    // An explicit `campoFiltro` is already the real field name and keeps its ending; otherwise
    // "valorGte" becomes "valor", which lets `joinBounds` find both bounds by name.
    if (operator && !filter.campoFiltro) field.fieldName = baseName(filter.name);
    // A bound in the name decides first; without one, a period needs BETWEEN and a single value
    // EQUALS.
    field.operator = operator ?? (findDatePreset(value) ? "BETWEEN" : "EQUALS");
  }
  return field;
}

/** The catalog of a service that describes its filters as find-bar definitions. */
export function legacyFiltersToCatalog(filters: readonly FindFilter[] | null | undefined): FilterCatalogField[] {
  if (!filters) return [];
  const pairs = pairLegacyDateFilters(filters);
  return filters.flatMap((filter): FilterCatalogField[] => {
    if (filter.name === "main" || filter.visible === false) return [];
    const pair = isDate(filter) && boundOf(filter.name) ? pairs.get(baseName(filter.name)) : undefined;
    if (!pair) return [legacyFilterToField(filter)];
    // Of the two bounds the upper is left out, so the joined field stands where the lower one was
    // and takes its value, pin and `campoFiltro`.
    if (filter === pair.upper) return [];
    const value = startValue(filter);
    return [
      {
        fieldName: filter.campoFiltro || baseName(filter.name),
        label: pairLabel(pair.lower, pair.upper, baseName(filter.name)),
        fieldType: typeOf(filter)[0],
        operator: "BETWEEN",
        pin: filter.pin === true,
        ...(!isEmpty(value) && { value }),
      },
    ];
  });
}
