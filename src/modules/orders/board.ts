/** The board of sales documents by stage: what it asks for, and what stands in which column. */
import type { AcompanhamentoJson, StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ListParams } from "@/core/services/BaseService";

export const BOARD_LIMIT = 500;
/** Members that no card shows, and that are most of a document's size. */
const boardExcludes = [
  "produtos",
  "servicos",
  "pagamentos",
  "files",
  "pedidosVinculados",
  "recorrencias",
  "billing",
  "transactionsOnline",
  "cupomAplicado",
  "descontoAplicado",
];

const startOfToday = () => new Date(new Date().setHours(0, 0, 0, 0)).toISOString();
const since = (fieldName: string, value: string): FilterConditionJson => ({
  fieldName,
  fieldType: "DATE",
  operator: "GTE",
  value,
});

/** The host's search with what the board adds: work that is still to be done, and what was done today. */
export function boardParameters(search: ListParams, isOffer: boolean, codes?: readonly string[]): ListParams {
  const { conditions: given = [], orConditions: alternatives = [] } = search as {
    conditions?: FilterConditionJson[];
    orConditions?: FilterConditionJson[];
  };
  const asks = (field: string) => given.some(({ fieldName }) => fieldName === field) || Boolean(search[field]);
  const conditions = [...given];
  if (!asks("situacao")) conditions.push({ fieldName: "situacao", operator: "IN", value: "PENDENTE,FECHADO" });
  // What has no column on a board of certain stages takes no room from those that have.
  if (codes) conditions.push({ fieldName: "acompanhamento.code", operator: "IN", value: codes.join(",") });
  const doneAt = isOffer ? "dataHoraFechamento" : "dataHoraEntrega";
  const groups: FilterConditionJson[][] = [alternatives];
  // Finished documents show on their day only, unless the search names another date.
  if (!asks(doneAt)) groups.push([{ fieldName: doneAt, operator: "NULL" }, since(doneAt, startOfToday())]);
  // What was handed over at the counter waits for nothing, unless its delivery was promised.
  if (!isOffer)
    groups.push([
      { fieldName: "deviceInfo.appType", value: "APP_TYPE_PDV", not: true },
      { fieldName: "previsaoEntrega", operator: "NOT_NULL" },
    ]);
  const orConditions = groups
    .filter(({ length }) => length)
    .flatMap(([first, ...others], index) => [index ? { ...first, filterOperator: "AND_GROUP" } : first!, ...others]);
  // Where not all have room, open work comes first.
  const orderBy = [{ fieldName: doneAt }, { fieldName: "createdAt", direction: "DESC" }];
  return {
    ...search,
    conditions,
    ...(orConditions.length && { orConditions }),
    orderBy,
    excludeFields: boardExcludes,
    limit: BOARD_LIMIT,
    page: 1,
  };
}

/** What was delivered today in one of these stages; nothing where the pipeline has none. */
export function deliveredToday(search: ListParams, stages: readonly StageJson[] = []): ListParams | undefined {
  const ids = stages.filter(({ code }) => code === "ENTREGUE").map(({ id }) => id);
  if (!ids.length) return undefined;
  const own: FilterConditionJson[] = [
    { fieldName: "acompanhamento.id", operator: "IN", value: ids.join(",") },
    since("dataHoraEntrega", startOfToday()),
  ];
  return {
    ...search,
    conditions: [...((search.conditions as FilterConditionJson[] | undefined) ?? []), ...own],
    excludeFields: boardExcludes,
    limit: BOARD_LIMIT,
    page: 1,
  };
}

export interface BoardColumn {
  /** The stage; empty for documents without one. */
  key: string;
  title: string;
  color: string;
  items: PedidoJson[];
}

/** Pipelines with stages. For a board of certain codes the one that has most of them: "ENTREGUE" alone stands in many. */
export function pipelinesOf(pipelines: readonly AcompanhamentoJson[], codes?: readonly string[]): AcompanhamentoJson[] {
  if (!codes) return pipelines.filter(({ etapas = [] }) => etapas.length > 0);
  const count = ({ etapas = [] }: AcompanhamentoJson) =>
    etapas.filter(({ active, code }) => active && codes.includes(code ?? "")).length;
  const most = Math.max(...pipelines.map(count));
  return most > Math.min(1, codes.length - 1)
    ? pipelines.filter((pipeline) => count(pipeline) === most).slice(0, 1)
    : [];
}

/** The stages in their order. Documents whose stage is gone come first, and those of another pipeline stay on its own board. */
export function boardColumns(
  pipeline: AcompanhamentoJson | undefined,
  pipelines: readonly AcompanhamentoJson[],
  orders: readonly PedidoJson[],
  codes?: readonly string[],
): BoardColumn[] {
  if (!pipeline) return [];
  const byStage = Map.groupBy(orders, ({ acompanhamento }) => acompanhamento?.id ?? "");
  const known = new Set(pipelines.flatMap(({ etapas = [] }) => etapas.map(({ id }) => id)));
  const lost = orders.filter(({ acompanhamento }) => !known.has(acompanhamento?.id));
  const columns = (pipeline.etapas ?? [])
    .filter(({ id = "", active, code = "" }) => (codes ? active && codes.includes(code) : active || byStage.has(id)))
    .map(({ id = "", name = "", color = "" }) => ({ key: id, title: name, color, items: byStage.get(id) ?? [] }));
  return lost.length ? [{ key: "", title: "Sem etapa", color: "", items: lost }, ...columns] : columns;
}
