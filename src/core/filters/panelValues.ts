/** The values of the filter panel and its field editors. All functions return a new object. */
import { fieldOfKey, type FilterCatalogField, type FilterValues } from "./conditions";
import { findDatePreset, resolveDatePreset, resolveRelativeDate } from "./datePresets";
import { captionOf, formatFilterDate, formatFilterValue, isDateType, isNumberType } from "./display";
import { isEmpty } from "@/core/services/records";

const signs: Record<string, string> = { GT: ">", GTE: "≥", LT: "<", LTE: "≤", EQUALS: "=" };

const operatorOf = (field: FilterCatalogField) => (field.operator ?? "EQUALS").toUpperCase();
const isCompared = (field: FilterCatalogField) => operatorOf(field) in signs;
const lookupKey = (field: FilterCatalogField) => `${field.fieldName}__lookupId`;

/** Key of a field's value. For dates and numbers it includes the operator. */
export const valueKey = (field: FilterCatalogField): string =>
  isCompared(field) && (isDateType(field.fieldType) || isNumberType(field.fieldType))
    ? `${field.fieldName}_${operatorOf(field).toLowerCase()}`
    : field.fieldName;

const keysOf = (values: FilterValues, fieldName: string) =>
  Object.keys(values).filter((key) => key === fieldName || fieldOfKey(key) === fieldName);

export interface OrderDefault {
  fieldName: string;
  direction?: "ASC" | "DESC";
}

/** The kept values, completed with the catalog's defaults. */
export function withDefaults(
  kept: FilterValues,
  catalog: readonly FilterCatalogField[],
  defaultOrderBy?: OrderDefault,
): FilterValues {
  const values = { ...kept };
  for (const field of catalog) {
    if (field.defaultValue == null || field.defaultValue === "") continue;
    if (keysOf(kept, field.fieldName).some((key) => kept[key] != null)) continue;
    values[valueKey(field)] = field.lookupValue || field.defaultValue;
    if (field.lookupValue) values[lookupKey(field)] = field.defaultValue;
  }
  if (defaultOrderBy && !values.__orderByField) {
    values.__orderByField = defaultOrderBy.fieldName;
    values.__orderByDirection = defaultOrderBy.direction ?? "ASC";
  }
  return values;
}

/** The initial values of a catalog, for editors that start empty. */
export function seedValues(catalog: readonly FilterCatalogField[]): FilterValues {
  const values: FilterValues = {};
  for (const field of catalog) {
    const { fieldName, value } = field;
    if (isEmpty(value)) continue;
    if (!isDateType(field.fieldType)) {
      values[valueKey(field)] = field.lookupValue || value;
      if (field.lookupValue) values[lookupKey(field)] = value;
      continue;
    }
    const day = resolveRelativeDate(String(value));
    const { start, end } = resolveDatePreset(value) ?? { start: day, end: day };
    if (operatorOf(field) === "BETWEEN")
      Object.assign(values, { [`${fieldName}_gte`]: start, [`${fieldName}_lte`]: end });
    else values[valueKey(field)] = operatorOf(field).startsWith("LT") ? end : start;
  }
  return values;
}

/** Removes all keys of a field, with any operator. Accepts one of the keys as well as the name. */
export function withoutField(values: FilterValues, keyOrName: string): FilterValues {
  const gone = new Set([...keysOf(values, keyOrName), ...keysOf(values, fieldOfKey(keyOrName))]);
  return Object.fromEntries(Object.entries(values).filter(([key]) => !gone.has(key)));
}

/** Sets a value under a key of the field; an empty one removes the key. */
export function withValue(values: FilterValues, field: FilterCatalogField, key: string, value: unknown): FilterValues {
  const next = { ...values, [key]: value };
  // Setting a single bound replaces a period chosen by name.
  if (key !== field.fieldName) delete next[field.fieldName];
  if (isEmpty(value)) delete next[key];
  return next;
}

/** "Não" has a key of its own, since a switch that is off filters nothing. */
export const withAnswer = (
  values: FilterValues,
  { fieldName }: FilterCatalogField,
  answer: boolean | null,
): FilterValues => ({
  ...withoutField(values, fieldName),
  ...(answer !== null && { [answer ? fieldName : `${fieldName}_not`]: true }),
});

export const answerOf = (values: FilterValues, { fieldName }: FilterCatalogField): boolean | null =>
  values[`${fieldName}_not`] ? false : values[fieldName] === true || values[fieldName] === "true" ? true : null;

/** The record that a lookup found, by id and text; without a record the field is empty. */
export function withRecord(
  values: FilterValues,
  field: FilterCatalogField,
  record: Record<string, unknown> | null | undefined,
): FilterValues {
  if (!record) return withoutField(values, field.fieldName);
  const name = field.lookupFieldName || "name";
  const text = record[name] || (name === "name" ? record.nome : undefined) || "";
  return { ...values, [field.fieldName]: text, [lookupKey(field)]: record.id ?? "" };
}

export const isFieldActive = (values: FilterValues, { fieldName }: FilterCatalogField): boolean =>
  fieldName !== "main" && keysOf(values, fieldName).some((key) => !isEmpty(values[key]) && values[key] !== false);

/** What a field is filtered by, as text. */
export function fieldText(values: FilterValues, field: FilterCatalogField): string {
  const { fieldName, fieldType } = field;
  const isDate = isDateType(fieldType);
  const value = values[valueKey(field)];
  const show = isDate ? formatFilterDate : formatFilterValue;

  if (isDate && findDatePreset(values[fieldName])) return findDatePreset(values[fieldName])!.caption;
  if (isDate && operatorOf(field) === "BETWEEN") {
    const [from, to] = [values[`${fieldName}_gte`], values[`${fieldName}_lte`]].map((bound) => formatFilterDate(bound));
    if (from && to) return `${from} - ${to}`;
    return from ? `A partir de ${from}` : to ? `Até ${to}` : "";
  }
  if (isDate || isNumberType(fieldType)) {
    return isEmpty(value) ? "" : [signs[operatorOf(field)], show(value)].filter(Boolean).join(" ");
  }
  if (fieldType === "BOOLEAN")
    return { true: "Sim", false: "Não", null: "" }[String(answerOf(values, field)) as "true"];
  const caption = (item: unknown) => captionOf(field.values, item) ?? formatFilterValue(item);
  return Array.isArray(value) ? value.map(caption).join(", ") : caption(value ?? "");
}
