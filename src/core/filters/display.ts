/** How filter values read in chips and editors. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ValuesJson } from "#schema/metadata/metadata_pb.js";
import { formatDatetime, type DateValue } from "@/core/format/dates";
import { isEmpty } from "@/core/services/records";
import { type FilterCatalogField, type ListConditions } from "./conditions";
import { findDatePreset } from "./datePresets";

const DAY = /^\d{4}-\d{2}-\d{2}$/;

export const isDayText = (value: unknown): value is string => typeof value === "string" && DAY.test(value);
/** Whether such dates may lie in the future, such as due dates; their filters then offer coming periods too. */
export const daysOf = (fieldName: string) => /venc|due|previs|expect|expir|valid/i.test(fieldName) && "either";
/** Whether such dates are always in the past, such as that of creation. */
export const isOfPast = (fieldName: string) => /^(created|updated)At$/.test(fieldName);
export const isDateType = (fieldType?: string) => fieldType === "DATE" || fieldType === "DATE_TIME";
export const isNumberType = (fieldType?: string) => fieldType === "INT" || fieldType === "FLOAT";

/** Splits the value of an "IN" condition, written as A,B or 'A','B'. */
export const splitList = (value: string): string[] =>
  value
    .split(",")
    .map((part) => part.trim().replace(/^'(.*)'$/, "$1"))
    .filter(Boolean);

/** Day/month/year; a text that is no date stays as it is. */
export const formatFilterDate = (value: unknown, pattern = "DD/MM/YYYY"): string =>
  formatDatetime(value as DateValue, pattern) || (typeof value === "string" ? value : "");

export function formatFilterValue(value: unknown): string {
  if (value == null) return "";
  if (value instanceof Date || isDayText(value)) return formatFilterDate(value);
  return typeof value === "number" ? value.toLocaleString("pt-BR", { maximumFractionDigits: 2 }) : String(value);
}

/** The caption of an option, or nothing when the list lacks it. */
export const captionOf = (options: readonly ValuesJson[] | undefined, value: unknown): string | undefined =>
  options?.find((option) => String(option.value ?? "") === String(value))?.label;

interface ConditionChip {
  key: string;
  label: string;
  displayValue: string;
  fieldName: string;
  operator: string;
}

const boundLabels: Record<string, string> = { GTE: " (A partir)", LTE: " (Até)" };

function displayValue(condition: FilterConditionJson, field: FilterCatalogField): string {
  const { value = "", operator } = condition;
  if (field.fieldType === "LOOKUP" && condition.lookupValue) return condition.lookupValue;
  const caption = (part: string) => captionOf(field.values, part) ?? part;
  if (operator === "IN") return splitList(value).map(caption).join(", ");
  if (field.values?.length) return caption(value);
  if (field.fieldType === "BOOLEAN") return value === "true" ? "Sim" : value === "false" ? "Não" : value;
  return isDateType(condition.fieldType) ? (findDatePreset(value)?.caption ?? formatFilterDate(value)) : value;
}

/** One chip for each condition of a list request. */
export function conditionsToChips(filter: ListConditions, catalog: readonly FilterCatalogField[]): ConditionChip[] {
  return [...filter.conditions, ...(filter.orConditions ?? [])].flatMap((condition) => {
    const field = catalog.find((entry) => entry.fieldName === condition.fieldName);
    if (!field || isEmpty(condition.value)) return [];
    const operator = condition.operator ?? "EQUALS";
    return [
      {
        key: `${field.fieldName}_${operator}`,
        label: (field.label || field.fieldName) + (boundLabels[operator] ?? ""),
        displayValue: displayValue(condition, field),
        fieldName: field.fieldName,
        operator,
      },
    ];
  });
}
