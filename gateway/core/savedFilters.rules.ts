/** Filter catalogs, presets and saved filters of a module, and record counts for them. */
import type { DescMessage, DescService } from "@bufbuild/protobuf";
import { FilterDataSchema, FilterService, type FacetValueJson, type FilterDataJson, type FilterFieldJson } from "#schema/filter/filter_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { catalogs, systemFilters } from "./catalogs.ts";
import type { Context } from "./context.ts";
import { forbidden, notFound, unavailable } from "./errors.ts";
import { applyConditions, findPath } from "./filter.ts";
import type { JsonObject } from "./protoJson.ts";
import { rule, rules } from "./rules.ts";
import { actionOf, registers, type Register } from "./schema.ts";

const isOwn = (filter: FilterDataJson, context: Context) => filter.fields?.userId === context.user.id;

function find(id: string, context: Context): FilterDataJson {
  const system = [...catalogs.values()].flatMap((catalog) => systemFilters(catalog, context)).find((filter) => filter.id === id);
  if (system) return system;
  const filter = context.records(FilterDataSchema).get(id);
  if (!filter.shared && !isOwn(filter, context)) throw notFound();
  return filter;
}

/** Others may use a shared filter; only its author and administrators change it. */
function demandOwner(id: string, context: Context): void {
  const filter = find(id, context);
  if (filter.padraoSistema) throw forbidden("Este filtro faz parte do sistema e não pode ser alterado.");
  if (!isOwn(filter, context) && !context.can("*")) throw forbidden("Somente quem salvou este filtro pode alterá-lo.");
}

rule(FilterService.method.list, (request, context, generic) => {
  const { module = "", ids = [], name, filter } = request;
  const saved = (generic(request).filterDataList ?? []).filter((own) => own.shared || isOwn(own, context));
  const catalog = catalogs.get(module);
  // A search among the saved filters is no question for the catalog.
  const isSearch = Boolean(ids.length > 0 || name || filter?.main || filter?.conditions?.length);
  return { filterDataList: [...(catalog && !isSearch ? systemFilters(catalog, context) : []), ...saved] };
});

rule(FilterService.method.get, ({ id = "" }, context) => ({ filterData: find(id, context) }));

rule(FilterService.method.update, (request, context, generic) => {
  demandOwner(request.id || request.filterData?.id || "", context);
  return generic(request);
});

rule(FilterService.method.delete, (request, context, generic) => {
  demandOwner(request.id ?? "", context);
  return generic(request);
});

/** A list with a rule of its own may show each user something else. */
const hasOwnList = (service: DescService, { record }: Register) =>
  service.methods.some((method) => actionOf(method, record) === "list" && rules.has(method));

/** What a module lists, for users who may see its list. */
function recordsOf(module: string, context: Context): { record: DescMessage; records: JsonObject[] } {
  const catalog = catalogs.get(module);
  const found = [...registers].find(([, { record, names }]) => (catalog ? record === catalog.record : names.includes(module)));
  const permission = found?.[1].permission;
  if (permission) context.demand(`${permission}.consulta`);
  if (catalog?.list) return { record: catalog.record, records: catalog.list(context) as JsonObject[] };
  if (!found || hasOwnList(...found)) throw unavailable(`A contagem de registros de "${module}"`);
  const [, { record }] = found;
  return { record, records: context.records(record).list() as JsonObject[] };
}

const MOST_VALUES = 200;

/** How many records carry each value, the most frequent first. */
function countValues(record: DescMessage, records: readonly JsonObject[], field: FilterFieldJson): FacetValueJson[] {
  const { read } = findPath(record, field);
  const counts = new Map<string, number>();
  for (const entry of records) {
    const values = new Set(read(entry).map((value) => (typeof value === "object" ? "" : String(value ?? ""))));
    for (const value of values) if (value) counts.set(value, (counts.get(value) ?? 0) + 1);
  }
  return [...counts]
    .toSorted(([a, countA], [b, countB]) => countB - countA || a.localeCompare(b))
    .slice(0, MOST_VALUES)
    .map(([value, count]) => ({ value, count: String(count) }));
}

rule(FilterService.method.facets, (request, context) => {
  const { module = "", filter = {}, facetFields = [], presets = [] } = request;
  const { record, records } = recordsOf(module, context);
  const matching = (conditions: FilterJson) => applyConditions(record, records, conditions);
  const filtered = matching(filter);
  const catalog = catalogs.get(module);
  const known = [...(catalog?.fields ?? []), ...(catalog?.ownFields?.(context) ?? [])];
  return {
    total: String(records.length),
    filteredTotal: String(filtered.length),
    fields: facetFields.map((fieldName) => {
      const field = known.find((candidate) => candidate.fieldName === fieldName) ?? { fieldName };
      const values = countValues(record, filtered, field);
      return {
        fieldName,
        values: values.map((entry) => ({ ...entry, label: field.values?.find(({ value }) => value === entry.value)?.label })),
      };
    }),
    presets: presets.map((preset) => ({ id: preset.id, count: String(matching(preset.filter ?? {}).length) })),
  };
});
