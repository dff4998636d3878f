/** Filters and presets of lists: plain data, one `<name>.catalog.ts` for each register. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { FilterDataJson, FilterFieldJson } from "#schema/filter/filter_pb.js";
import { collect } from "./collect.ts";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { findRegister, registerByRecord, type Register } from "./schema.ts";

export interface CatalogPreset {
  /** Id of the preset, unique in its module; users' sessions remember it. */
  id: string;
  name: string;
  description?: string;
  /**
   * Conditions of the preset. The filter bar supports only "GTE" and "LTE" for numbers and dates, "BETWEEN" with a date
   * preset for dates, "IN" and "EQUALS" for the rest; otherwise the preset shows everything.
   */
  conditions: FilterFieldJson[];
  /** Whether the company is offered the preset; missing: always. */
  isOffered?: (context: Context) => boolean;
}

export interface Catalog {
  /** Module key, the `filterModule` of the service. */
  module: string;
  record: DescMessage;
  /** Text fields take "CONTAINS", fields with several choices "IN". */
  fields: FilterFieldJson[];
  /** Further fields, which differ from company to company. */
  ownFields?: (context: Context) => FilterFieldJson[];
  presets?: CatalogPreset[];
  /**
   * Which records of its register the module lists for a filter. Without `where` or `list`, a list with a rule of its own
   * has no counts.
   */
  where?: (context: Context, filter: FilterJson) => FilterJson;
  /**
   * Translates a condition that only this list knows, such as "late", into conditions on stored fields; any other comes back
   * unchanged. Alternatives among them have a `filterOperator`, the first "AND_GROUP".
   */
  meaning?: (condition: FilterConditionJson) => FilterConditionJson[];
  /** What an empty field counts as, such as reais for a missing currency; `meaning` finds the records by it. */
  emptyAs?: Readonly<Record<string, string>>;
  /** The permission that reading the list needs, if its register names none. */
  permission?: string;
  /** The records, if they come from elsewhere than the store; refuses users who may not see them. */
  list?: (context: Context) => object[];
  /** The group of a record that no sum counts, such as "canceladas"; nothing for records that count. */
  leftOut?: (record: JsonObject) => string | undefined;
  /** What reports say of a record otherwise than it is stored. */
  told?: (record: JsonObject) => object;
}

const files = (await collect("catalog")) as { default: Catalog | Catalog[] }[];

export const catalogs = new Map(files.flatMap((file) => file.default).map((catalog) => [catalog.module, catalog]));

/** The register behind the module's list. Several may keep the same kind of record, as deals and messages do. */
export function registerOf({ module, record }: Pick<Catalog, "module" | "record">): Register | undefined {
  const named = findRegister(module);
  return named?.record === record ? named : registerByRecord.get(record.typeName);
}

/** The filter with its conditions translated by `meaning`, so that the store can answer it. */
export function understood(filter: FilterJson, meaning?: Catalog["meaning"]): FilterJson {
  if (!meaning || !filter.conditions) return filter;
  const { all = [], any = [] } = Object.groupBy(filter.conditions.flatMap(meaning), ({ filterOperator }) =>
    filterOperator ? "any" : "all",
  );
  return { ...filter, conditions: all, orConditions: [...(filter.orConditions ?? []), ...any] };
}

/** The catalog and the presets as the records that clients read. */
export function systemFilters(
  { module, fields, ownFields, presets = [] }: Catalog,
  context: Context,
): FilterDataJson[] {
  const own = { module, padraoSistema: true, shared: true };
  return [
    { ...own, id: `${module}.catalog`, name: "Filtros", conditions: [...fields, ...(ownFields?.(context) ?? [])] },
    ...presets
      .filter(({ isOffered }) => isOffered?.(context) ?? true)
      .map(({ id, isOffered: _, ...preset }) => ({ ...own, ...preset, id: `${module}.${id}`, preset: true })),
  ];
}
