/** What lists can be filtered by, and their presets: plain data, one `<name>.catalog.ts` for each register. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { FilterDataJson, FilterFieldJson } from "#schema/filter/filter_pb.js";
import { collect } from "./collect.ts";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { findRegister, registerByRecord, type Register } from "./schema.ts";

export interface CatalogPreset {
  /** Unique in its module; users' sessions remember it. */
  id: string;
  name: string;
  description?: string;
  /**
   * Only what the filter bar can hold, else the preset shows everything: "GTE" and "LTE" for numbers and dates,
   * "BETWEEN" with a date preset for dates, "IN" and "EQUALS" for the rest.
   */
  conditions: FilterFieldJson[];
  /** Some companies have no use for it. */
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
   * What a filter that only this list knows stands for, such as "late"; any other comes back as it is. Alternatives
   * among them have a `filterOperator`, the first "AND_GROUP".
   */
  meaning?: (condition: FilterConditionJson) => FilterConditionJson[];
  /** What records without a value in a field count as, such as reais; `meaning` finds them by it. */
  emptyAs?: Readonly<Record<string, string>>;
  /** Asked by a list of its own, where the register names none. */
  permission?: string;
  /** The records themselves, where they come from elsewhere; it refuses users who may not see them. */
  list?: (context: Context) => object[];
  /** What a record belongs to that no sum counts, such as "canceladas"; nothing for all others. */
  leftOut?: (record: JsonObject) => string | undefined;
}

const files = (await collect("catalog")) as { default: Catalog | Catalog[] }[];

export const catalogs = new Map(files.flatMap((file) => file.default).map((catalog) => [catalog.module, catalog]));

/** The register with the module's list. Several may keep the same kind of record, as deals and messages do. */
export function registerOf({ module, record }: Pick<Catalog, "module" | "record">): Register | undefined {
  const named = findRegister(module);
  return named?.record === record ? named : registerByRecord.get(record.typeName);
}

/** The filter as the register's records can be asked. */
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
