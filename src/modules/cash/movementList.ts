/** Which movements a list asks for: those of one account, of today unless another day is named. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { today } from "../../core/money/days.ts";

export interface MovementFilter extends FilterJson {
  /** Name of the account. */
  caixa?: string;
  caixaId?: string;
}

const isAbout =
  (name: string) =>
  ({ fieldName }: FilterConditionJson) =>
    fieldName === name;

/** The filter with today's bounds, if it says nothing of a day. */
export function garanteDataHoje<Filter extends MovementFilter | undefined>(filter: Filter): Filter {
  if (!filter || filter.conditions?.some(isAbout("createdAt"))) return filter;
  const bound = (operator: "GTE" | "LTE"): FilterConditionJson => ({
    fieldName: "createdAt",
    fieldType: "DATE",
    operator,
    value: today(),
    label: "Dia",
  });
  return { ...filter, conditions: [...(filter.conditions ?? []), bound("GTE"), bound("LTE")] };
}

/** A search from which the day was taken out looks through all of them. */
export const allDays = (conditions: FilterConditionJson[]): FilterConditionJson[] =>
  conditions.some(isAbout("createdAt"))
    ? conditions
    : [...conditions, { fieldName: "createdAt", fieldType: "DATE", operator: "GTE", value: "2000-01-01" }];

export function accountName(filter?: MovementFilter): string | undefined {
  const condition = filter?.conditions?.find(isAbout("caixa"));
  return filter?.caixa || condition?.lookupValue || condition?.value || undefined;
}

/** The account that the device remembers; one that names neither id nor value changes nothing. */
export function accountToRemember(filter?: MovementFilter): { id: string; nome: string } | undefined {
  if (filter?.caixaId) return { id: filter.caixaId, nome: filter.caixa ?? "" };
  const condition = filter?.conditions?.find(isAbout("caixa"));
  return condition?.value ? { id: condition.value, nome: condition.lookupValue || condition.value } : undefined;
}

export interface Group {
  name: string;
  total: number;
}

/** What left the account, added up by a key, the largest first; beyond six groups the small ones become one. */
export function largestExits<Row extends { valor?: unknown }>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
): Group[] {
  const cents = new Map<string, number>();
  for (const row of rows) {
    const amount = Math.round((Number(row.valor) || 0) * 100);
    if (amount < 0) cents.set(keyOf(row), (cents.get(keyOf(row)) ?? 0) - amount);
  }
  const groups = [...cents].map(([name, total]) => ({ name, total: total / 100 })).sort((a, b) => b.total - a.total);
  if (groups.length <= 6) return groups;
  const rest = groups.slice(5).reduce((total, group) => total + Math.round(group.total * 100), 0) / 100;
  return [...groups.slice(0, 5), { name: "Outros", total: rest }];
}
