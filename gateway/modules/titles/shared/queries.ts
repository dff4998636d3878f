/** Turns a list request for titles into a filter of the store. */
import type { ListContasRequestJson } from "#schema/contas/operations_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { LOCAL } from "../../../../src/core/money/currencies.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { readList } from "../../../core/filter.ts";
import { namedDay } from "../../../core/zone.ts";
import { visibleKinds } from "../rights.ts";

/**
 * Takes whatever namedDay can resolve first; a bound for which it answers null or undefined is
 * read by dayOf instead.
 */
export const boundDay = (bound: string): string => namedDay(bound) ?? dayOf(bound);

/**
 * Pairs the stem of two request members with the stored field: "emissao" stands for emissaoGte and
 * emissaoLte, which both filter createdAt. The cast lets any text pass as a stem, so a misspelt
 * one would add no condition and raise no error.
 */
const days: [member: keyof ListContasRequestJson, field: string][] = [
  ["emissao", "createdAt"],
  ["vencimento", "vencimento"],
  ["quitacao", "dataHoraQuitacao"],
  ["importadaEm", "importadaEm"],
].map(([member, field]) => [member as keyof ListContasRequestJson, field]);

/**
 * In these three lists a name serves both as the request's member and as the stored field, so it
 * has to be the same in both.
 */
const equals = ["numDocumento", "pessoaId", "pessoaReferenciaId", "planoContaId", "centroCustoId"] as const;
const contains = ["descricao", "planoContaNome", "centroCustoNome"] as const;
const lists = ["situacao", "tipoMoeda", "origem", "origemId"] as const;

/** Titles without a currency are in reais: a filter for reais includes them. */
export function currencyMeaning(condition: FilterConditionJson): FilterConditionJson[] {
  const { fieldName, operator = "EQUALS", value = "" } = condition;
  const values = readList(value);
  // A condition without an operator counts as EQUALS. Other operators stay as they are, even if
  // they name the local currency.
  if (fieldName !== "tipoMoeda" || !["EQUALS", "IN"].includes(operator) || !values.includes(LOCAL)) return [condition];
  // EQUALS has to become IN here, since the value is now a list with one entry more than was asked
  // for.
  return [{ ...condition, operator: "IN", value: [...values, ""].join(",") }];
}

/** Conditions from the request's own members. Empty, 0 and false mean no condition. */
function titleConditions(request: ListContasRequestJson): FilterConditionJson[] {
  const conditions: FilterConditionJson[] = [];
  const add = (
    fieldName: string,
    operator: FilterConditionJson["operator"],
    value: unknown,
    further: FilterConditionJson = {},
  ) => {
    if (value) conditions.push({ fieldName, operator, value: String(value), ...further });
  };
  for (const [member, field] of days) {
    for (const side of ["Gte", "Lte"] as const) {
      const bound = request[`${member}${side}` as keyof ListContasRequestJson] as string | undefined;
      if (bound) add(field, side === "Gte" ? "GTE" : "LTE", boundDay(bound), { fieldType: "DATE" });
    }
  }
  for (const member of equals) add(member, "EQUALS", request[member]);
  for (const member of contains) add(member, "CONTAINS", request[member]);
  // An empty list joins to an empty text, which add drops: it means no condition, not that nothing
  // matches.
  for (const member of lists) add(member, "IN", request[member]?.join(","));
  add("valor", "GTE", request.totalGte);
  add("valor", "LTE", request.totalLte);
  // Pushed directly, because add skips a condition that has no value.
  if (request.somenteComPlanoConta) conditions.push({ fieldName: "planoContaId", operator: "NOT_NULL" });
  if (request.semPlanoConta) conditions.push({ fieldName: "planoContaId", operator: "NULL" });
  if (request.somenteComCentroCusto) conditions.push({ fieldName: "centroCustoId", operator: "NOT_NULL" });
  if (request.comBaixaAutomatica) add("baixaAutomatica", "EQUALS", "true");
  // The text "false" gets past the check in add, where the boolean would be dropped.
  if (request.semBaixaAutomatica) add("baixaAutomatica", "EQUALS", "false");
  return conditions;
}

export function titleFilter(context: Context, request: ListContasRequestJson): FilterJson {
  const { filter = {}, ids = [], orderBy = [], orderDirection = [] } = request;
  const wanted = [...new Set([...(filter.ids ?? []), ...ids])];
  // Directions belong to the orders by position. Only "desc", in upper or lower case, changes
  // anything; otherwise the entry keeps its own direction.
  const named = orderBy.map((order, index) => ({
    ...order,
    ...(/^desc$/i.test(orderDirection[index] ?? "") && { direction: "DESC" as const }),
  }));
  // The filter's own orders rank before the request's. Entries without a field name fall away, so
  // that a list of nothing else still gets the default order.
  const order = [...(filter.orderBy ?? []), ...named].filter(({ fieldName }) => fieldName);
  // The filter is spread first, so that the members below replace its own. The condition on the
  // visible kinds is added even if ids are given, and a condition on "tipo" in the filter joins it
  // without replacing it.
  return {
    ...filter,
    ids: wanted,
    // If ids are given, return all of them without paging.
    ...(wanted.length && { limit: 0, page: 0, skip: 0 }),
    conditions: [
      { fieldName: "tipo", operator: "IN", value: visibleKinds(context, request.tipo).join(",") },
      ...[...(filter.conditions ?? []), ...titleConditions(request)].flatMap(currencyMeaning),
    ],
    // Sort by due date.
    orderBy: order.length ? order : [{ fieldName: "vencimento" }],
  };
}
