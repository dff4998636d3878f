/** Rows of field, operator and value, as the editors of saved filters and of criteria lists show them. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import type { OperatorJson } from "#schema/metadata/filter_pb.js";
import type { FieldTypeJson, ValuesJson } from "#schema/metadata/metadata_pb.js";
import type { FilterCatalogField } from "./conditions";
import { captionOf, isDateType, isNumberType, splitList } from "./display";
import { conditionsToEntries, entriesToConditions } from "./entries";

export interface ConditionRow {
  field: string;
  operator: OperatorJson;
  /** Several values are joined with commas. */
  value: string;
  /** Name of the record chosen in a lookup. */
  lookupValue?: string;
}

export interface RowField {
  /** Key of the field. */
  key: string;
  label: string;
  group?: string;
  fieldType?: FieldTypeJson;
  values?: ValuesJson[];
  lookupComponent?: string;
  lookupFieldName?: string;
  lookupFilter?: Record<string, unknown>;
  operators: OperatorJson[];
}

export const operatorCaptions: Record<OperatorJson, string> = {
  EQUALS: "é igual a",
  CONTAINS: "contém",
  IN: "é um destes",
  BETWEEN: "no período",
  GTE: "a partir de",
  LTE: "até",
  GT: "maior que",
  LT: "menor que",
  NULL: "está vazio",
  NOT_NULL: "está preenchido",
};

type Typed = Pick<FilterCatalogField, "fieldType" | "values" | "operator">;

/** Operators that the filter bar can display: it would drop a saved condition with any other one. */
export function barOperators({ fieldType, values, operator }: Typed): OperatorJson[] {
  if (isDateType(fieldType)) return ["BETWEEN", "GTE", "LTE"];
  if (isNumberType(fieldType)) return ["GTE", "LTE"];
  if (fieldType === "BOOLEAN") return ["EQUALS"];
  return fieldType === "LOOKUP" || values?.length ? ["IN"] : [operator ?? "CONTAINS"];
}

/** Operators for a list of criteria. */
export function criteriaOperators({ fieldType, values }: Typed): OperatorJson[] {
  if (isDateType(fieldType)) return ["BETWEEN", "EQUALS", "GTE", "LTE"];
  if (isNumberType(fieldType)) return ["EQUALS", "GTE", "LTE", "GT", "LT"];
  if (fieldType === "BOOLEAN" || fieldType === "LOOKUP") return ["EQUALS"];
  return values?.length ? ["IN"] : ["CONTAINS", "EQUALS"];
}

export const emptyRow = ({ key, operators }: RowField): ConditionRow => ({
  field: key,
  operator: operators[0]!,
  value: "",
});

const isList = ({ operator }: ConditionRow) => operator === "IN";

/** Conditions on the same list field are joined by "or", all others by "and". */
export const joinWord = (row: ConditionRow, before: ConditionRow): "e" | "ou" =>
  isList(row) && isList(before) && row.field === before.field ? "ou" : "e";

/** The conditions of a saved filter as rows; each record chosen in a lookup has a row of its own. */
export function conditionsToRows(
  conditions: readonly FilterFieldJson[],
  catalog: readonly FilterCatalogField[],
): ConditionRow[] {
  // Convert to the bar's entries and back, so that the rows equal what the bar shows.
  return entriesToConditions(conditionsToEntries(conditions, catalog), catalog).flatMap((condition): ConditionRow[] => {
    const { fieldName: field = "", fieldType, value = "", values } = condition;
    if (fieldType === "LOOKUP") {
      return (values ?? []).map((record) => ({
        field,
        operator: "IN",
        value: record.value ?? "",
        lookupValue: record.label,
      }));
    }
    const known = catalog.find(({ fieldName }) => fieldName === field)!;
    const operators = barOperators(known);
    const operator = operators.includes(condition.operator!) ? condition.operator! : operators[0]!;
    return [{ field, operator, value }];
  });
}

/** The conditions to save; rows without a value drop out, and rows of one list field become one condition. */
export function rowsToConditions(
  rows: readonly ConditionRow[],
  catalog: readonly FilterCatalogField[],
): FilterFieldJson[] {
  const conditions: FilterFieldJson[] = [];
  for (const row of rows) {
    const field = catalog.find(({ fieldName }) => fieldName === row.field);
    if (!field || row.value.trim() === "") continue;
    const { fieldName, fieldType, label = "" } = field;
    if (!isList(row)) {
      conditions.push({ fieldName, fieldType, label, operator: row.operator, value: row.value });
      continue;
    }
    const values = splitList(row.value).map((value) => ({
      value,
      label: row.lookupValue ?? captionOf(field.values, value) ?? "",
    }));
    const same = conditions.find((condition) => condition.fieldName === fieldName);
    if (same) same.values!.push(...values.filter(({ value }) => !same.values!.some((known) => known.value === value)));
    else conditions.push({ fieldName, fieldType, label, operator: "IN", values });
  }
  return conditions.map((condition) =>
    condition.values ? { ...condition, value: condition.values.map(({ value }) => value).join(",") } : condition,
  );
}
