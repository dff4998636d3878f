/** What filter editors fill, and the conditions that a list request carries. */
import type { FilterConditionJson, OperatorJson } from "#schema/metadata/filter_pb.js";
import type { FieldTypeJson, OrderByJson, ValuesJson } from "#schema/metadata/metadata_pb.js";
import { isEmpty } from "@/core/services/records";

/**
 * One key per filled input: a field name, alone or with one of the endings `_gte`, `_lte`, `_gt`, `_lt`, `_equals`,
 * `_not` or `__lookupId`; besides these `__orderByField` and `__orderByDirection`.
 */
export type FilterValues = Record<string, unknown>;

/** One field by which the records of a module can be filtered. */
export interface FilterCatalogField {
  fieldName: string;
  label?: string;
  /** "STRING" when missing. */
  fieldType?: FieldTypeJson;
  /** "EQUALS" when missing. */
  operator?: OperatorJson;
  /** "OR" joins the field's conditions with those of its neighbours as alternatives. */
  filterOperator?: string;
  values?: ValuesJson[];
  /** "/ui/" and a screen's name, or "/tags/" and a tag type. */
  lookupUrl?: string;
  lookupComponent?: string;
  /** Member of the chosen record that is shown; "name" when missing. */
  lookupFieldName?: string;
  lookupFilter?: Record<string, unknown>;
  value?: unknown;
  defaultValue?: unknown;
  lookupValue?: string;
  /** Displayed only, not offered as a filter. */
  viewOnly?: boolean;
  /** The filter is for one day: one date is enough, and a second one makes it a period. */
  isDay?: boolean;
  pin?: boolean;
}

export interface ListConditions {
  conditions: FilterConditionJson[];
  orConditions?: FilterConditionJson[];
  orderBy?: OrderByJson[];
}

const suffixOperators: Record<string, OperatorJson> = {
  _gte: "GTE",
  _lte: "LTE",
  _gt: "GT",
  _lt: "LT",
  _equals: "EQUALS",
};
const suffixPattern = /_(?:gte|lte|gt|lt|equals|not)$/;

/** The field that a key of the filter values belongs to. */
export const fieldOfKey = (key: string) => key.replace(/__lookupId$/, "").replace(suffixPattern, "");

const isAlternative = (field: FilterCatalogField) => field.filterOperator?.toUpperCase() === "OR";

function encodeValue(value: unknown, operator: OperatorJson, fieldType: FieldTypeJson): string {
  if (value instanceof Date) return value.toISOString();
  if (!Array.isArray(value)) return String(value);
  return operator === "IN" && fieldType === "STRING" ? value.map((item) => `'${item}'`).join(",") : value.join(",");
}

/** Use "IN" for several values, since no record equals or contains a whole list. */
const operatorFor = (value: unknown, operator: OperatorJson): OperatorJson =>
  Array.isArray(value) && (operator === "EQUALS" || operator === "CONTAINS") ? "IN" : operator;

function conditionOf(key: string, field: FilterCatalogField, values: FilterValues): FilterConditionJson | undefined {
  const { fieldName, fieldType = "STRING", label = "" } = field;
  const suffix = suffixPattern.exec(key)?.[0] ?? "";
  if (suffix === "_not") {
    const operator = field.operator?.toUpperCase() === "NOT_NULL" ? "NULL" : "EQUALS";
    return { fieldName, fieldType, operator, label, value: "false", values: [] };
  }

  let value = values[key];
  // A switch that is off means no filter; "Não" has a key of its own.
  if (fieldType === "BOOLEAN" && value === false) return undefined;
  if (value instanceof Date && Number.isNaN(value.getTime())) return undefined;

  let operator = suffixOperators[suffix] ?? field.operator ?? "EQUALS";
  let lookupValue: string | undefined;
  if (fieldType === "LOOKUP") {
    const id = values[`${key}__lookupId`];
    if (!isEmpty(id)) {
      lookupValue = String(value);
      value = id;
    } else if (Array.isArray(value) && value[0] && typeof value[0] === "object") {
      const records = value as ValuesJson[];
      lookupValue = records.map((record) => record.label || record.value).join(", ");
      value = records.map((record) => record.value);
      operator = "IN";
    }
  }
  operator = operatorFor(value, operator);

  return {
    fieldName,
    fieldType,
    operator,
    label,
    value: encodeValue(value, operator, fieldType),
    values: [],
    ...(lookupValue !== undefined && { lookupValue }),
  };
}

/** The conditions, alternatives and order that the filled inputs ask for. Keys of unknown fields ask for nothing. */
export function buildFilterConditions(values: FilterValues, catalog: readonly FilterCatalogField[]): ListConditions {
  const conditions: FilterConditionJson[] = [];
  const alternatives: FilterConditionJson[] = [];
  for (const key of Object.keys(values)) {
    if (key.includes("__lookupId") || key.startsWith("__orderBy") || isEmpty(values[key])) continue;
    const name = fieldOfKey(key);
    const field = catalog.find((entry) => entry.fieldName === name);
    const condition = field && conditionOf(key, field, values);
    if (!condition) continue;
    (isAlternative(field) && !key.endsWith("_not") ? alternatives : conditions).push(condition);
  }

  const result: ListConditions = { conditions };
  if (alternatives.length > 0) result.orConditions = groupOrConditions(alternatives, catalog);
  if (values.__orderByField) {
    const direction = (values.__orderByDirection as OrderByJson["direction"]) || "ASC";
    result.orderBy = [{ fieldName: String(values.__orderByField), direction }];
  }
  return result;
}

/**
 * Orders alternatives by group: neighbouring "OR" fields of the catalog are one group. Each group after the first
 * opens with "AND_GROUP", because the groups hold together.
 */
export function groupOrConditions(
  conditions: readonly FilterConditionJson[],
  catalog: readonly FilterCatalogField[],
): FilterConditionJson[] {
  const groups = new Map<string | undefined, number>();
  let group = 0;
  catalog.forEach((field, index) => {
    if (!isAlternative(field)) return;
    if (index > 0 && !isAlternative(catalog[index - 1])) group++;
    groups.set(field.fieldName, group);
  });
  const groupOf = (condition: FilterConditionJson) => groups.get(condition.fieldName) ?? group + 1;
  const sorted = conditions.toSorted((a, b) => groupOf(a) - groupOf(b));
  return sorted.map((condition, index) =>
    index > 0 && groupOf(condition) !== groupOf(sorted[index - 1])
      ? { ...condition, filterOperator: "AND_GROUP" }
      : condition,
  );
}

const notFields = new Set(["main", "limit", "page"]);

/** The conditions of a find bar's values, whose keys are plain field names. */
export function legacyValuesToConditions(
  values: FilterValues | null | undefined,
  catalog: readonly FilterCatalogField[],
): FilterConditionJson[] {
  if (!values || catalog.length === 0) return [];
  const find = (name: string) => catalog.find((field) => field.fieldName === name);
  return Object.entries(values).flatMap(([key, content]): FilterConditionJson[] => {
    if (isEmpty(content) || notFields.has(key)) return [];
    const field = (key === "type" && find("tags[*].value")) || find(key);
    const value = Array.isArray(content)
      ? content.filter((item) => !isEmpty(item)).join(",")
      : encodeValue(content, "EQUALS", "STRING");
    if (!field || value === "") return [];
    const { fieldName, fieldType = "STRING", label } = field;
    const operator = operatorFor(content, field.operator ?? (fieldType === "MULTI_SELECT" ? "IN" : "EQUALS"));
    return [{ fieldName, fieldType, operator, value, label: label || fieldName }];
  });
}
