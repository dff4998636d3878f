import { endOfDay, startOfDay, toDate, toStringIso, type DateValue } from "@/core/format/dates";
import { resolveRelativeDate } from "@/core/filters/datePresets";
import type { FindFilter, FindParameters } from "./service";

/** Values of the search by filter name, with the companions of lookups under the two endings below. */
export type FindValues = Record<string, unknown>;

export const lookupTextKey = (name: string) => `${name}_input`;
export const lookupIdKey = (name: string) => `${name}_lookup-value-id`;

const hasValue = (value: unknown) =>
  value != null && value !== "" && value !== 0 && !(Array.isArray(value) && value.length === 0);

const withoutBackslashes = (value: unknown) => (typeof value === "string" ? value.replaceAll("\\", "") : value);

const isMidnight = (date: Date) => date.getHours() + date.getMinutes() + date.getSeconds() === 0;

/**
 * The date as a list request carries it: local time with its offset. A bound that names a day takes in all of it,
 * because later readers of the text move an upper bound only if it is written in UTC.
 */
export function findDate(value: unknown, name: string, type = "date"): string | undefined {
  const date = toDate((typeof value === "string" ? resolveRelativeDate(value) : value) as DateValue);
  if (!date) return undefined;
  const wholeDay = type === "date" || isMidnight(date);
  if (wholeDay && /_?lte$/i.test(name)) return toStringIso(endOfDay(date));
  if (wholeDay && /_?gte$/i.test(name)) return toStringIso(startOfDay(date));
  return toStringIso(date);
}

function fieldParameters(filter: FindFilter, values: FindValues): FindParameters {
  const { name, type } = filter;
  const value = values[name];
  if (!hasValue(value)) return {};
  if (name === "main") return { main: withoutBackslashes(value) as string };
  switch (type) {
    case "lookup": {
      if (!filter.lookupFieldName) return {};
      return { [`${name}Id`]: values[lookupIdKey(name)], [name]: value };
    }
    case "date":
    case "datetime":
      return { [name]: findDate(value, name, type) };
    case "textbox":
    case "combobox":
      return { [name]: withoutBackslashes(value) };
    case "tagbox":
    case "tag":
      return { [name]: value };
    default:
      return {};
  }
}

/** Filters whose value the services read by name though the search has no rule of its own for them. */
function plainParameters(filter: FindFilter, values: FindValues): FindParameters {
  const { name, type } = filter;
  if (type === "lookup" && name.endsWith("Id")) return { [name]: values[lookupIdKey(name)] };
  return type === "number" || type === "currency" || type === "checkbox" ? { [name]: values[name] } : {};
}

const withoutMissing = (parameters: FindParameters): FindParameters =>
  Object.fromEntries(Object.entries(parameters).filter(([, value]) => value != null && value !== ""));

export interface FindRequest {
  /** What the caller asks for: conditions, order and anything else that travels as it is. */
  parameters?: FindParameters;
  filters?: readonly FindFilter[];
  values?: FindValues;
  internalFilters?: readonly { name: string; type?: string; value?: unknown }[];
  /** Fixed values of the screen; they win. */
  fixed?: Record<string, unknown>;
  /** Counted from 1. */
  page?: number;
  /** False for services without `crudList`, which read the page from the main text. */
  pagesByParameter?: boolean;
}

/** A longer text finds few records, so all of them may come at once. */
export const pageSize = (main: unknown) => (typeof main === "string" && main.length >= 2 ? 150 : 50);

export function buildFindParameters(request: FindRequest): FindParameters {
  const { filters = [], values = {}, internalFilters = [], fixed = {}, page = 1, pagesByParameter = true } = request;
  const result = withoutMissing(request.parameters ?? {});
  for (const filter of filters) {
    Object.assign(result, withoutMissing({ ...fieldParameters(filter, values), ...plainParameters(filter, values) }));
  }
  for (const { name, type, value: own } of internalFilters) {
    const value = values[name] ?? own;
    if (!hasValue(value)) continue;
    result[name] = type === "date" || type === "datetime" ? findDate(value, name, type) : value;
  }
  for (const [name, value] of Object.entries(fixed)) if (value) result[name] = value;

  result.limit = pageSize(result.main);
  if (page > 1 && pagesByParameter) result.page = page;
  if (page > 1 && !pagesByParameter) result.main = `${result.main ?? ""}[page=${page}]`;
  return result;
}

/** The values that the search starts from: the presets of the fields, then what another screen left for this one. */
export function initialFindValues(filters: readonly FindFilter[], ...further: (FindValues | undefined)[]): FindValues {
  const values: FindValues = {};
  for (const filter of filters) {
    const value = filter.value ?? filter.default;
    if (!hasValue(value)) continue;
    const isDate = filter.type === "date" || filter.type === "datetime";
    values[filter.name] = isDate && typeof value === "string" ? resolveRelativeDate(value) : value;
    if (filter.type === "lookup" && filter.lookupValueId) {
      values[lookupTextKey(filter.name)] = value;
      values[lookupIdKey(filter.name)] = filter.lookupValueId;
    }
  }
  return Object.assign(values, ...further.map((more) => more ?? {}));
}
