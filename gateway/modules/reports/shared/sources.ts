/** Data sources of reports: records of a register by a filter, or data calculated by an area. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { ReportOrgJson } from "#schema/report/report_pb.js";
import { DataSourceSchema, type DataSourceJson } from "#schema/datasource/datasource_pb.js";
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { LEFT_OUT } from "../../../../src/modules/reports/shared/values.ts";
import { resolveDatePreset } from "../../../../src/core/filters/datePresets.ts";
import { formatDatetime } from "../../../../src/core/format/dates.ts";
import { catalogs, registerOf, type Catalog } from "../../../core/catalogs.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { applyFilter } from "../../../core/filter.ts";
import { mayReach } from "../../../core/guards.ts";
import { withoutSecrets, type JsonObject } from "../../../core/protoJson.ts";
import { MOST_RECORDS, readOutside } from "./outsideSources.ts";

export interface Source {
  /** Required permission, such as "cadastros.pessoa.consulta". */
  permission: string;
  /** Default conditions for fields that the filter does not name. They are printed with the filter. */
  implied?: (context: Context, isNamed: (fieldName: string) => boolean) => FilterConditionJson[];
  /** Answers the rows, or an object with the names that layouts use. */
  run: (context: Context, filter: FilterJson) => unknown;
}

const sources = new Map<string, Source>();

/** Registers calculated data for reports: `defineSource("vendasPorDia", { permission, run })`. */
export const defineSource = (key: string, source: Source): void => void sources.set(key, source);

/** Removes the page limits: a report shows all matching records. */
const whole = (filter: FilterJson): FilterJson => ({ ...filter, limit: 0, page: 0, skip: 0 });

/** Converts a named period, such as "currentmonth", into days. */
function inDays(condition: FilterConditionJson): FilterConditionJson[] {
  const range = condition.operator === "BETWEEN" && !condition.not ? resolveDatePreset(condition.value) : undefined;
  return range
    ? [
        { ...condition, operator: "GTE", value: range.start },
        { ...condition, operator: "LTE", value: range.end },
      ]
    : [condition];
}

/** The filter with the default conditions of its source. */
export function fullFilter(context: Context, datasource: string, filter: FilterJson): FilterJson {
  const given = (filter.conditions ?? []).flatMap(inDays);
  const isNamed = (name: string) => given.some(({ fieldName }) => fieldName === name);
  const implied = sources.get(datasource)?.implied?.(context, isNamed) ?? [];
  return { ...filter, conditions: [...implied, ...given] };
}

/** Keep currency codes, which format the amounts beside them. */
const CURRENCIES = ["tipoMoeda", "caixaTipoMoeda"];

/** Replaces coded values by their captions: "Ativo", not "PERSON_STATUS_ACTIVE". */
function withCaptions(records: readonly object[], fields: readonly FilterFieldJson[]): object[] {
  const captions = fields
    .filter(
      ({ fieldName = "", values }) =>
        values?.length && /^\w+(\.\w+)?$/.test(fieldName) && !CURRENCIES.includes(fieldName),
    )
    .map(
      ({ fieldName = "", values = [] }) =>
        [fieldName, new Map(values.map(({ value, label }) => [value, label]))] as const,
    );
  if (!captions.length) return [...records];
  return records.map((record) => {
    const copy = { ...record } as JsonObject;
    for (const [path, labels] of captions) {
      const [name = "", inner] = path.split(".");
      const place = inner ? { ...(copy[name] as JsonObject | undefined) } : copy;
      const member = inner ?? name;
      if (place[member] === undefined) continue;
      place[member] = labels.get(String(place[member])) ?? place[member]!;
      if (inner) copy[name] = place;
    }
    return copy;
  });
}

/** Calls the register's list like a screen, so that its own permissions apply. */
async function listRegister(context: Context, resource: string, filter: FilterJson): Promise<object[]> {
  // Import later: routes are created after all rules are loaded.
  const { findRoute } = await import("../../../core/routes.ts");
  const found = findRoute("POST", `/${resource}/list`);
  if (!found) throw notFound("Este cadastro não tem lista.");
  context.admit(found.route);
  const answer = (await found.route.run({ filter: filter as JsonObject }, {}, context)) as JsonObject;
  return (Object.values(answer).find(Array.isArray) ?? []) as object[];
}

/** The record as reports tell it. Cancelled ones are marked: they are listed, but not included in totals. */
const marked = ({ leftOut, told }: Catalog, record: object): object => {
  const kind = leftOut?.(record as JsonObject);
  return { ...record, ...told?.(record as JsonObject), ...(kind && { [LEFT_OUT]: kind }) };
};

async function listCatalog(context: Context, catalog: Catalog, filter: FilterJson): Promise<object[]> {
  const { record, fields, list, where } = catalog;
  const register = registerOf(catalog);
  if (register?.permission) context.demandKey(`${register.permission}.consulta`);
  const asked = {
    ...whole(filter),
    conditions: [...(where?.(context, filter).conditions ?? []), ...(filter.conditions ?? [])],
  };
  const own =
    list && applyFilter(record, list(context) as JsonObject[], asked).map((entry) => withoutSecrets(record, entry));
  const found = own ?? (await listRegister(context, register?.names[0] ?? "", asked));
  return withCaptions(
    found.map((entry) => marked(catalog, entry)),
    fields,
  );
}

/** Refuse a partial answer, whose totals would be wrong. */
async function listOutside(
  context: Context,
  source: DataSourceJson,
  { conditions = [] }: FilterJson,
): Promise<object[]> {
  context.demand("relatorios.fonte.consulta");
  const parameters = Object.fromEntries(conditions.map(({ fieldName = "", value = "" }) => [fieldName, value]));
  const records = await readOutside(context, source, {
    query: source.query ?? "",
    parameters,
    limit: MOST_RECORDS + 1,
  });
  if (records.length > MOST_RECORDS)
    throw invalid(
      `A fonte de dados "${source.name}" traz mais de ${MOST_RECORDS.toLocaleString("pt-BR")} registros. Deixe a consulta dela menor.`,
    );
  return records;
}

/** Whether the user may read the report's data, so that it is offered. */
export function mayRead(context: Context, datasource: string): boolean {
  const catalog = catalogs.get(datasource);
  const permission = sources.get(datasource)?.permission || catalog?.permission;
  if (permission) return context.canKey(permission);
  if (!catalog) return sources.has(datasource) || context.can("relatorios.fonte.consulta");
  const register = registerOf(catalog);
  return !register || mayReach(context, register, "consulta");
}

export async function readSource(context: Context, datasource: string, filter: FilterJson): Promise<unknown> {
  const source = sources.get(datasource);
  if (source) {
    if (source.permission) context.demandKey(source.permission);
    return source.run(context, whole(fullFilter(context, datasource, filter)));
  }
  const full = fullFilter(context, datasource, filter);
  const catalog = catalogs.get(datasource);
  if (catalog) return listCatalog(context, catalog, full);
  const outside = context.records(DataSourceSchema).find(datasource);
  if (outside) return listOutside(context, outside, full);
  throw notFound(`A fonte de dados "${datasource}" não existe.`);
}

const operators: Record<string, string> = {
  GT: "acima de ",
  GTE: "a partir de ",
  LT: "abaixo de ",
  LTE: "até ",
  NOT_NULL: "preenchido",
  NULL: "vazio",
};

function conditionInWords(
  { fieldName, label, value = "", lookupValue, operator = "EQUALS", not }: FilterConditionJson,
  fields: readonly FilterFieldJson[],
) {
  const field = fields.find((entry) => entry.fieldName === fieldName);
  const parts = value.split(",").map((part) => part.replace(/^'(.*)'$/, "$1"));
  const captions = parts.map(
    (part) =>
      field?.values?.find((option) => option.value === part)?.label ??
      (/^\d{4}-\d\d-\d\d/.test(part) ? formatDatetime(part.replace("Z", ""), "DD/MM/YYYY") : part),
  );
  return `${field?.label || label || fieldName}: ${not ? "exceto " : ""}${operators[operator] ?? ""}${lookupValue || captions.join(", ")}`;
}

/** The filter as text: "Cidade: Ouro Preto; Cadastro: a partir de 01/01/2026". */
export function filterInWords(context: Context, datasource: string, filter: FilterJson): string {
  const { main, conditions = [], orConditions = [] } = fullFilter(context, datasource, filter);
  const catalog = catalogs.get(datasource);
  const fields = catalog ? [...catalog.fields, ...(catalog.ownFields?.(context) ?? [])] : [];
  const outside = catalog || sources.has(datasource) ? undefined : context.records(DataSourceSchema).find(datasource);
  const isDatabase = outside?.type === "DATA_SOURCE_TYPE_DATABASE";
  // An external query applies only the parameters that it names.
  const isApplied = (name: string) =>
    !isDatabase || (outside?.query ?? "").match(/:[\p{L}\d_.]+/gu)?.includes(`:${name}`);
  const words = [...conditions, ...orConditions]
    .filter(({ fieldName }) => fieldName && isApplied(fieldName))
    .map((condition) => conditionInWords(condition, fields));
  return [...(main ? [`"${main}"`] : []), ...words].join("; ");
}

/** The company's data for the header of reports. */
export function reportOrg(context: Context): ReportOrgJson {
  const org = context.orgs.get(context.orgId);
  const street = [org.endEndereco, org.endNumero].filter(Boolean).join(", ");
  const city = [org.endCidade, org.endUf].filter(Boolean).join("/");
  return {
    id: org.id,
    name: org.orgCodinome || org.name2 || org.name,
    legalName: org.name,
    cpfCnpj: org.cpfCnpj,
    ie: org.ie,
    phone: org.telefone,
    email: org.email,
    address: [street, org.endBairro, city].filter(Boolean).join(" - "),
    city: org.endCidade,
    logo: org.logoLink || org.logoBase64,
  };
}
