/** Filter catalogs, presets and saved filters of a module, and record counts for them. */
import type { DescMessage, DescService } from "@bufbuild/protobuf";
import {
  FilterDataSchema,
  FilterService,
  type FilterDataJson,
  type FilterFieldJson,
} from "#schema/filter/filter_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { isEmail } from "../../src/core/format/text.ts";
import { catalogs, registerOf, systemFilters, type Catalog, understood } from "./catalogs.ts";
import type { Context } from "./context.ts";
import { forbidden, notFound, unavailable } from "./errors.ts";
import { applyConditions, checkSize, countValues as countInList, findPath } from "./filter.ts";
import { guardRecords } from "./guards.ts";
import type { JsonObject } from "./protoJson.ts";
import { rule, rules } from "./rules.ts";
import { actionOf, findRegister, registers, type Register } from "./schema.ts";
import { tellTakenAlong } from "./takenAlong.ts";

const isOwn = (filter: FilterDataJson, context: Context) => filter.fields?.userId === context.user.id;

const isOpen = (filter: FilterDataJson, context: Context) => filter.shared || isOwn(filter, context);
guardRecords(FilterDataSchema, ({ user }) => ({
  orConditions: [
    { fieldName: "shared", value: "true" },
    { fieldName: "fields.userId", value: user.id },
  ],
}));

function find(id: string, context: Context): FilterDataJson {
  const system = [...catalogs.values()]
    .flatMap((catalog) => systemFilters(catalog, context))
    .find((filter) => filter.id === id);
  if (system) return system;
  const filter = context.records(FilterDataSchema).get(id);
  if (!isOpen(filter, context)) throw notFound();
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
  const saved = (generic(request).filterDataList ?? []).filter((own) => isOpen(own, context));
  const catalog = catalogs.get(module);
  // A search for saved filters does not include the presets.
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

/** Whether the list has a rule of its own, so that users may see different records. */
const hasOwnList = (service: DescService, { record }: Register) =>
  service.methods.some((method) => actionOf(method, record) === "list" && rules.has(method));

/** Counts the records that pass a filter, in all or by the values of a field. */
interface Counts {
  count: (filter: FilterJson) => number;
  /** Counts by value, the most frequent first. */
  countValues: (field: FilterFieldJson, filter: FilterJson) => Map<string, number>;
}

const countsInList = (record: DescMessage, records: JsonObject[]): Counts => ({
  count: (filter) => applyConditions(record, records, filter).length,
  countValues: (field, filter) => countInList(findPath(record, field), applyConditions(record, records, filter)),
});

type Where = (filter: FilterJson) => FilterConditionJson[];

function countsInRegister(
  record: DescMessage,
  context: Context,
  where: Where,
  { meaning, emptyAs = {} }: Partial<Catalog> = {},
): Counts {
  const records = context.records(record);
  const all = (filter: FilterJson, shown = filter) => {
    const asked = understood(filter, meaning);
    return { ...asked, conditions: [...where(shown), ...(asked.conditions ?? [])] };
  };
  const count = (filter: FilterJson) => records.count(all(filter));
  const isOwnWord = ({ fieldName = "" }: FilterFieldJson) =>
    Boolean(meaning) && !record.fields.some(({ jsonName }) => jsonName === /^\w+/.exec(fieldName)?.[0]);
  return {
    count,
    countValues(field, filter) {
      const by = (condition: FilterConditionJson) => ({
        ...filter,
        conditions: [...(filter.conditions ?? []), condition],
      });
      if (!isOwnWord(field)) {
        const counted = records.countValues(field, all(filter, by({ fieldName: field.fieldName })));
        const same = emptyAs[field.fieldName ?? ""];
        const empty = same ? count(by({ fieldName: field.fieldName, operator: "NULL" })) : 0;
        return empty
          ? new Map([[same!, empty + (counted.get(same!) ?? 0)], ...[...counted].filter(([value]) => value !== same)])
          : counted;
      }
      return new Map(["true", "false"].map((value) => [value, count(by({ fieldName: field.fieldName, value }))]));
    },
  };
}

/** The counts of a module's list; refuses users who may not see it. */
function countsOf(module: string, context: Context, ownConditions: FilterConditionJson[]): Counts {
  const catalog = catalogs.get(module);
  const register = catalog ? registerOf(catalog) : findRegister(module);
  const found = [...registers].find(([, own]) => own === register);
  const permission = found?.[1].permission;
  if (permission) context.demandKey(`${permission}.consulta`);
  if (catalog?.list) return countsInList(catalog.record, catalog.list(context) as JsonObject[]);
  if (catalog?.where) {
    const where = (filter: FilterJson) => [...(catalog.where!(context, filter).conditions ?? []), ...ownConditions];
    return countsInRegister(catalog.record, context, where, catalog);
  }
  if (!found || hasOwnList(...found)) throw unavailable(`A contagem de registros de "${module}"`);
  return countsInRegister(found[1].record, context, () => ownConditions);
}

const MOST_VALUES = 200;

/** Addresses, telephones and numbers of people: no screen groups by them, so whoever asks takes a register along. */
const isPersonal = (value: string): boolean => isEmail(value) || /^\d{10,14}$/.test(value.replace(/[\s()+./-]/g, ""));

rule(FilterService.method.facets, (request, context) => {
  const { module = "", filter = {}, facetFields = [], presets = [], ownConditions = [] } = request;
  // Each count runs its filter anew; together they may ask as much as one filter.
  const asked = [...presets.map((preset) => preset.filter ?? {}), ...facetFields.map(() => filter)];
  checkSize({
    conditions: asked.flatMap(({ conditions = [] }) => [...conditions, ...ownConditions]),
    orConditions: asked.flatMap(({ orConditions = [] }) => orConditions),
  });
  const { count, countValues } = countsOf(module, context, ownConditions);
  const catalog = catalogs.get(module);
  const known = [...(catalog?.fields ?? []), ...(catalog?.ownFields?.(context) ?? [])];
  const fields = facetFields.map((fieldName) => {
    const field = known.find((candidate) => candidate.fieldName === fieldName) ?? { fieldName };
    const labelOf = (text: string) => field.values?.find(({ value }) => value === text)?.label;
    const values = [...countValues(field, filter)].slice(0, MOST_VALUES);
    return {
      fieldName,
      values: values.map(([value, number]) => ({ value, count: String(number), label: labelOf(value) })),
    };
  });
  const personal = fields.flatMap(({ values }) => values.flatMap(({ value }) => (isPersonal(value) ? [value] : [])));
  if (personal.length)
    tellTakenAlong(
      context,
      "people",
      personal.map((id) => ({ id })),
    );
  return {
    total: String(count({})),
    filteredTotal: String(count(filter)),
    fields,
    presets: presets.map((preset) => ({ id: preset.id, count: String(count(preset.filter ?? {})) })),
  };
});
