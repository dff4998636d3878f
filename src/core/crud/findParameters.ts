import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { splitList } from "@/core/filters/display";
import { resolveRelativeDate } from "@/core/filters/datePresets";
import { dayEdge, toDate, toDayDate, toStringIso, type DateValue } from "@/core/format/dates";
import type { FindFilter, ListParams } from "@/core/services/BaseService";
import { isEmpty } from "@/core/services/records";

/** Values of the search by filter name, with the companions of lookups under the two endings below. */
export type FindValues = Record<string, unknown>;

const lookupTextKey = (name: string) => `${name}_input`;
export const lookupIdKey = (name: string) => `${name}_lookup-value-id`;
export const isCompanion = (name: string) => /_(?:input|lookup-value-id)$/.test(name);

const hasValue = (value: unknown) => !isEmpty(value) && value !== 0;
const isDate = ({ type }: { type?: string }) => type === "date" || type === "datetime";
const isMidnight = (date: Date) => date.getHours() + date.getMinutes() + date.getSeconds() === 0;
const withoutBackslashes = (value: unknown) => (typeof value === "string" ? value.replaceAll("\\", "") : value);

const boundEnding = /_?([gl]te)$/i;

/**
 * The date as a list request carries it: local time with its offset. A bound that names a day takes in all of it,
 * because the services that read it further on move an upper bound only when it is written in UTC.
 */
function findDate(value: unknown, { name, type }: { name: string; type?: string }): string | undefined {
  const read = type === "date" ? toDayDate : toDate;
  const date = read((typeof value === "string" ? resolveRelativeDate(value) : value) as DateValue);
  if (!date) return undefined;
  const bound = type === "date" || isMidnight(date) ? boundEnding.exec(name)?.[1].toLowerCase() : undefined;
  if (bound) return dayEdge(date, bound === "lte" ? "to" : "from");
  return type === "date" && isMidnight(date) ? dayEdge(date, "from") : toStringIso(date);
}

function fieldParameters(filter: FindFilter, values: FindValues): ListParams {
  const { name, type } = filter;
  const value = values[name];
  if (!hasValue(value)) return {};
  if (name === "main") return { main: withoutBackslashes(value) as string };
  if (isDate(filter)) return { [name]: findDate(value, filter) };
  if (type === "lookup")
    return filter.lookupFieldName ? { [`${name}Id`]: values[lookupIdKey(name)], [name]: value } : {};
  if (type === "textbox" || type === "combobox") return { [name]: withoutBackslashes(value) };
  return type === "tagbox" || type === "tag" ? { [name]: value } : {};
}

/** Parameters that services read by name, for filters without a form of their own. */
function plainParameters({ name, type = "textbox" }: FindFilter, values: FindValues): ListParams {
  if (type === "lookup" && name.endsWith("Id")) return { [name]: values[lookupIdKey(name)] };
  const isPlain = ["number", "currency", "checkbox"].includes(type) && !isEmpty(values[name]);
  return isPlain ? { [name]: values[name] } : {};
}

const withoutMissing = (parameters: ListParams): ListParams =>
  Object.fromEntries(Object.entries(parameters).filter(([, value]) => value != null));

export interface FindRequest {
  /** Conditions, order and further parameters of the request, sent unchanged. */
  parameters?: ListParams;
  filters?: readonly FindFilter[];
  values?: FindValues;
  internalFilters?: readonly { name: string; type?: string; value?: unknown }[];
  /** Fixed values of the screen, which override all others. */
  fixed?: Record<string, unknown>;
  /** Page number, from 1. */
  page?: number;
  /** False for services without `crudList`, which read the page number from the main text. */
  pagesByParameter?: boolean;
}

/** Rows for each page. A longer search text finds few records, so more of them may be loaded at once. */
export const pageSize = (main: unknown) => (typeof main === "string" && main.length >= 2 ? 150 : 50);

export function buildFindParameters(request: FindRequest): ListParams {
  const { filters = [], values = {}, internalFilters = [], fixed = {}, page = 1, pagesByParameter = true } = request;
  const result = withoutMissing(request.parameters ?? {});
  for (const filter of filters) {
    Object.assign(result, withoutMissing({ ...fieldParameters(filter, values), ...plainParameters(filter, values) }));
  }
  for (const filter of internalFilters) {
    const value = values[filter.name] ?? filter.value;
    if (hasValue(value)) result[filter.name] = isDate(filter) ? findDate(value, filter) : value;
  }
  for (const [name, value] of Object.entries(fixed)) if (value) result[name] = value;

  result.limit = pageSize(result.main);
  if (page > 1 && pagesByParameter) result.page = page;
  if (page > 1 && !pagesByParameter) result.main = `${result.main ?? ""}[page=${page}]`;
  return result;
}

/** The values that the search starts from: the presets of the fields, then what the service or another screen left. */
export function initialFindValues(filters: readonly FindFilter[], ...further: (FindValues | undefined)[]): FindValues {
  const values: FindValues = {};
  for (const filter of filters) {
    const { name, lookupValueId } = filter;
    const value = filter.value ?? filter.default;
    if (isEmpty(value)) continue;
    values[name] = isDate(filter) && typeof value === "string" ? resolveRelativeDate(value) : value;
    if (filter.type === "lookup" && lookupValueId) {
      values[lookupTextKey(name)] = value;
      values[lookupIdKey(name)] = lookupValueId;
    }
  }
  return Object.assign(values, ...further);
}

/** The option's value in its original type, found by its text. */
function optionValue({ options, opcoes }: FindFilter, text: string): unknown {
  const option = (options ?? opcoes)?.find(({ value }) => String(value) === text);
  return option ? option.value : text;
}

function valueOfCondition(filter: FindFilter, { value = "" }: FilterConditionJson): unknown {
  switch (filter.type) {
    case "number":
    case "currency":
      return Number(value);
    case "checkbox":
      return value === "true";
    case "tagbox":
    case "tag":
      return splitList(value);
    default:
      return optionValue(filter, value);
  }
}

/** The values by filter name that stand in the conditions of the filter bar. */
export function valuesOfConditions(
  conditions: readonly FilterConditionJson[],
  filters: readonly FindFilter[],
): FindValues {
  const values: FindValues = {};
  for (const filter of filters) {
    const { name, type } = filter;
    const bound = isDate(filter) || type === "number" || type === "currency" ? boundEnding.exec(name) : null;
    const field = filter.campoFiltro ?? (bound ? name.slice(0, bound.index) : name);
    const condition = conditions.find(
      ({ fieldName, operator = "EQUALS" }) => fieldName === field && (!bound || operator === bound[1].toUpperCase()),
    );
    if (!condition) continue;
    if (type === "lookup") {
      values[name] = values[lookupTextKey(name)] = condition.lookupValue || condition.value;
      values[lookupIdKey(name)] = condition.value;
    } else {
      values[name] = valueOfCondition(filter, condition);
    }
  }
  return values;
}
