/** The filter bar's entries: one per filtered field, and what they become for the list, the server and the screen. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ValuesJson } from "#schema/metadata/metadata_pb.js";
import type { FilterCatalogField, FilterValues } from "./conditions";
import { findDatePreset, resolveDatePreset } from "./datePresets";
import { captionOf, formatFilterDate, isDateType, isDayText, isNumberType, splitList } from "./display";

/**
 * The label is left out when unknown; the chip then looks for a caption in the catalog and at last
 * shows the value itself.
 */
export interface FilterOption {
  value: string;
  label?: string;
}

/**
 * One filtered field with its value in one of five forms. Should several be set, the first of this
 * order counts for the list, the saved filter and the chip alike: `datePreset`, `from`/`to`,
 * `min`/`max`, `text`, `values`. The three functions that read an entry must keep the same order,
 * or the chip would show something other than what is filtered.
 */
export interface FilterEntry {
  field: string;
  /**
   * The name of a period, not its dates; it is resolved only when list values are built.
   */
  datePreset?: string;
  from?: string;
  to?: string;
  min?: number;
  max?: number;
  text?: string;
  values?: FilterOption[];
}

export interface FilterChip {
  field: string;
  label: string;
  displayValue: string;
}

/**
 * Numbers are compared with null because 0 is a valid bound, whereas an empty text or an empty
 * list means no value.
 */
export const hasValue = (entry: FilterEntry): boolean =>
  Boolean(entry.datePreset || entry.from || entry.to || entry.text || entry.values?.length) ||
  entry.min != null ||
  entry.max != null;

type Usable = [entry: FilterEntry, field: FilterCatalogField];

/** Entries with a value, together with their fields; those of fields that left the catalog are dropped. */
const usable = (entries: readonly FilterEntry[], catalog: readonly FilterCatalogField[]): Usable[] =>
  entries.flatMap((entry): Usable[] => {
    const field = catalog.find(({ fieldName }) => fieldName === entry.field);
    return field && hasValue(entry) ? [[entry, field]] : [];
  });

export const usableEntries = (entries: readonly FilterEntry[], catalog: readonly FilterCatalogField[]): FilterEntry[] =>
  usable(entries, catalog).map(([entry]) => entry);

/** Whether several options of the field can be chosen. */
export const takesSeveral = ({ fieldType, operator }: FilterCatalogField): boolean =>
  fieldType === "LOOKUP" || fieldType === "MULTI_SELECT" || operator === "IN";

/**
 * Gives bounds the suffixes `_gte` and `_lte`, so `total` with a minimum of 10 becomes `total_gte:
 * 10`. The results of all entries are merged into one object, where a later entry replaces an
 * equal key. Expects an entry that passed `hasValue`.
 */
function valuesOf(entry: FilterEntry, field: FilterCatalogField, today?: string): FilterValues {
  const key = field.fieldName;
  // Spreading `false` adds no key, so a missing bound leaves no trace; 0 passes the test and is
  // kept.
  const bounds = (from: unknown, to: unknown): FilterValues => ({
    ...(from != null && from !== "" && { [`${key}_gte`]: from }),
    ...(to != null && to !== "" && { [`${key}_lte`]: to }),
  });
  if (entry.datePreset) {
    // An unknown preset has no range, which leaves both bounds out and the field unfiltered.
    const range = resolveDatePreset(entry.datePreset, today);
    return bounds(range?.start, range?.end);
  }
  if (entry.from || entry.to) return bounds(entry.from, entry.to);
  if (entry.min != null || entry.max != null) return bounds(entry.min, entry.max);
  if (entry.text) return { [key]: entry.text };

  // Not empty here: the entry has a value and every other form has been ruled out above.
  const options = entry.values!;
  if (field.fieldType === "LOOKUP") return { [key]: options.map(({ value, label = "" }) => ({ value, label })) };
  // False is expressed as `_not: true` rather than as a value of false. Only the first option is
  // looked at.
  if (field.fieldType === "BOOLEAN") return { [options[0].value === "false" ? `${key}_not` : key]: true };
  // A preset may choose several options even of a field that allows one.
  if (takesSeveral(field) || options.length > 1) return { [key]: options.map(({ value }) => value) };
  return { [key]: options[0].value };
}

/** Converts the entries for `buildFilterConditions`. */
export const entriesToFilterValues = (
  entries: readonly FilterEntry[],
  catalog: readonly FilterCatalogField[],
  today?: string,
): FilterValues =>
  Object.assign({}, ...usable(entries, catalog).map(([entry, field]) => valuesOf(entry, field, today)));

/**
 * Follows the same order of forms as `valuesOf`, but writes values as text and keeps a preset by
 * its name. A range becomes up to two conditions.
 */
function savedConditions(entry: FilterEntry, field: FilterCatalogField): FilterConditionJson[] {
  const { fieldName, fieldType, label = "" } = field;
  const condition = (operator: FilterConditionJson["operator"], value: string, values?: ValuesJson[]) => ({
    fieldName,
    fieldType,
    label,
    operator,
    value,
    ...(values && { values }),
  });
  // Numbers arrive here as text, so a minimum of 0 is "0", which is truthy and is not lost.
  const bounds = (from?: string, to?: string) => [
    ...(from ? [condition("GTE", from)] : []),
    ...(to ? [condition("LTE", to)] : []),
  ];
  if (entry.datePreset) return [condition("BETWEEN", entry.datePreset)];
  if (entry.from || entry.to) return bounds(entry.from, entry.to);
  if (entry.min != null || entry.max != null) return bounds(entry.min?.toString(), entry.max?.toString());
  if (entry.text) return [condition(field.operator ?? "CONTAINS", entry.text)];
  const options = entry.values!;
  // The options are saved twice: joined with commas in `value`, and one by one with their captions
  // in `values`. The second form keeps a value or caption that itself holds a comma intact.
  return [
    condition(
      fieldType === "LOOKUP" ? "IN" : (field.operator ?? "IN"),
      options.map(({ value }) => value).join(","),
      options.map(({ value, label: caption = "" }) => ({ value, label: caption })),
    ),
  ];
}

/** The conditions for a saved filter; periods are kept by name, so that they follow the calendar. */
export const entriesToConditions = (entries: readonly FilterEntry[], catalog: readonly FilterCatalogField[]) =>
  usable(entries, catalog).flatMap(([entry, field]) => savedConditions(entry, field));

/**
 * Leaves the key out for an empty caption, so an option saved with the label "" comes back without
 * one.
 */
const option = (value: string, label?: string): FilterOption => (label ? { value, label } : { value });

function listOptions(value: string, lookupValue = ""): FilterOption[] {
  const parts = splitList(value);
  // With a single value the whole text is its caption, since a name such as "Silva, Ana" may hold
  // the separator.
  const labels = parts.length === 1 ? [lookupValue] : lookupValue.split(", ");
  // When the counts differ nobody can tell which caption belongs to which value, so all of them
  // are left out.
  return parts.map((part, index) => option(part, labels.length === parts.length ? labels[index] : undefined));
}

/** The part of an entry that comes from one saved condition. */
function entryPart(condition: FilterConditionJson, field?: FilterCatalogField): Partial<FilterEntry> {
  const { operator = "EQUALS", value = "", lookupValue } = condition;
  // The condition's own type wins over that of the catalog, which may lack the field altogether.
  const fieldType = condition.fieldType ?? field?.fieldType ?? "STRING";
  if (isDateType(fieldType)) {
    // The preset test must come first, as the next line takes any other BETWEEN value for a start
    // date.
    if (operator === "BETWEEN" && findDatePreset(value)) return { datePreset: value };
    if (operator === "GTE" || operator === "BETWEEN") return { from: value };
    if (operator === "LTE") return { to: value };
    // A single day becomes a range that starts and ends on it; operators without a matching form
    // add nothing.
    return operator === "EQUALS" ? { from: value, to: value } : {};
  }
  if (isNumberType(fieldType)) {
    // `Number("")` is 0, so an empty value has to be ruled out first or it would turn into a bound
    // of 0.
    const number = value === "" ? Number.NaN : Number(value);
    if (Number.isNaN(number)) return {};
    if (operator === "GTE") return { min: number };
    if (operator === "LTE") return { max: number };
    return operator === "EQUALS" ? { min: number, max: number } : {};
  }
  // Comes before the splitting of `value`, because this list needs no guess about commas or
  // captions.
  if (condition.values?.length) {
    return { values: condition.values.map((item) => option(item.value ?? "", item.label)) };
  }
  if (operator === "IN" && value) return { values: listOptions(value, lookupValue) };
  if (fieldType === "BOOLEAN") {
    return { values: [operator === "NULL" || value === "false" ? option("false", "Não") : option("true", "Sim")] };
  }
  if (value && (field?.values?.length || fieldType === "LOOKUP")) return { values: [option(value, lookupValue)] };
  // May be an empty text; `conditionsToEntries` drops such an entry at the end.
  return { text: value };
}

/** The entries of a preset, a saved filter or an initial filter. */
export function conditionsToEntries(
  conditions: readonly FilterConditionJson[],
  catalog: readonly FilterCatalogField[],
): FilterEntry[] {
  // A map keeps the order in which the fields first appear, and gives each field one entry.
  const entries = new Map<string, FilterEntry>();
  for (const condition of conditions) {
    const name = condition.fieldName;
    if (!name) continue;
    const field = catalog.find(({ fieldName }) => fieldName === name);
    // Merging lets GTE and LTE of one field meet in one entry: `from` comes from the first and
    // `to` from the second. Where two conditions fill the same key, the later one wins.
    entries.set(name, { field: name, ...entries.get(name), ...entryPart(condition, field) });
  }
  return [...entries.values()].filter(hasValue);
}

/** A day as day/month/year; a moment with its time where the field has one. */
const showDate = (value: string, { fieldType }: FilterCatalogField) =>
  formatFilterDate(value, fieldType === "DATE_TIME" && !isDayText(value) ? "DD/MM/YYYY HH:mm" : undefined);

/**
 * At least one side must be given. Words are used only for an open range: "a partir de
 * 01/01/2024", but "01/01/2024 – 31/01/2024".
 */
function showRange(from: string | undefined, to: string | undefined, words: [from: string, to: string]): string {
  if (from && to) return `${from} – ${to}`;
  return from ? `${words[0]} ${from}` : `${words[1]} ${to}`;
}

function displayValue(entry: FilterEntry, field: FilterCatalogField): string {
  if (entry.datePreset) return findDatePreset(entry.datePreset)?.caption ?? entry.datePreset;
  if (entry.from || entry.to) {
    const [from, to] = [entry.from, entry.to].map((value) => (value ? showDate(value, field) : undefined));
    // Compares the formatted texts, so two equal days are shown once instead of as a range.
    return from && from === to ? from : showRange(from, to, ["a partir de", "até"]);
  }
  if (entry.min != null || entry.max != null) {
    return showRange(entry.min?.toLocaleString("pt-BR"), entry.max?.toLocaleString("pt-BR"), ["≥", "≤"]);
  }
  if (entry.text) return entry.text;
  if (field.fieldType === "BOOLEAN") return entry.values![0].value === "false" ? "Não" : "Sim";
  // The entry's own caption comes first, as the catalog may not list the chosen record.
  return entry.values!.map(({ value, label }) => label || captionOf(field.values, value) || value).join(", ");
}

export const entriesToChips = (entries: readonly FilterEntry[], catalog: readonly FilterCatalogField[]): FilterChip[] =>
  usable(entries, catalog).map(([entry, field]) => ({
    field: field.fieldName,
    label: field.label || field.fieldName,
    displayValue: displayValue(entry, field),
  }));
