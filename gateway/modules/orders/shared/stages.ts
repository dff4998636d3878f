/** Stages of the pipelines for sales documents. */
import {
  AcompanhamentoSchema,
  type AcompanhamentoJson,
  type StageJson,
} from "#schema/acompanhamento/acompanhamento_pb.js";
import type { OrderAcompanhamentoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { EtapaPublicaJson } from "#schema/pedido/public_pb.js";
import { endOfDay } from "../../../../src/core/format/dates.ts";
import { documentType, pipelineTypeOf } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { demandOpen, withEvent } from "./orders.ts";

/** With this begins what customers read of a document's way. */
export const STAGE = "Etapa: ";

/** Pipelines, the oldest first, so that a new one does not take over new documents. */
const pipelines = (context: Context): AcompanhamentoJson[] =>
  context.records(AcompanhamentoSchema).list({ orderBy: [{ fieldName: "fields.createdAt" }] });

function pipelinesFor(context: Context, tipo: string | undefined): AcompanhamentoJson[] {
  const { pipeline } = documentType(tipo);
  return pipeline ? pipelines(context).filter(({ active, type }) => active && type === pipeline) : [];
}

const asStage = (
  { id, code, name, color }: StageJson,
  enteredAt = new Date().toISOString(),
): OrderAcompanhamentoJson => ({ id, code, name, color, enteredAt });

/** The first active stage for new documents, without those that only a special step leads to, such as the laboratory. */
export function firstStage(context: Context, tipo: string | undefined): OrderAcompanhamentoJson | undefined {
  const starts = pipelinesFor(context, tipo).map(({ etapas = [] }) => etapas.find(({ active }) => active));
  const stage = starts.find((first) => first?.code !== "NO_LABORATORIO");
  return stage && asStage(stage);
}

/** Of the stages that these documents are in, the one that comes first in its pipeline. */
export function earliestStage(context: Context, documents: readonly PedidoJson[]): OrderAcompanhamentoJson | undefined {
  const order = pipelines(context).flatMap(({ etapas = [] }) => etapas.map(({ id }) => id));
  return documents
    .flatMap(({ acompanhamento }) => (order.includes(acompanhamento?.id) ? acompanhamento! : []))
    .toSorted((a, b) => order.indexOf(a.id) - order.indexOf(b.id))[0];
}

export const storedStage = (context: Context, id: string | undefined): StageJson | undefined =>
  id
    ? pipelines(context)
        .flatMap(({ etapas = [] }) => etapas)
        .find((stage) => stage.id === id)
    : undefined;

/** Finds a stage by its code. Several pipelines may have "ENTREGUE": the document's own counts first. */
function stageByCode(
  own: readonly AcompanhamentoJson[],
  current: string | undefined,
  code: string,
): StageJson | undefined {
  const holds = ({ etapas = [] }: AcompanhamentoJson) => etapas.some(({ id }) => id === current);
  const ordered = [...own.filter(holds), ...own.filter((pipeline) => pipeline.active && !holds(pipeline))];
  return ordered.flatMap(({ etapas = [] }) => etapas).find((stage) => stage.active && stage.code === code);
}

const makers: ((context: Context, order: PedidoJson, code: string) => void)[] = [];
/** Registers a function that creates missing stages for a kind of work, or says why there are none. */
export const makeStages = (maker: (typeof makers)[number]): void => void makers.push(maker);

/** Whether the document is finished: it no longer moves, and sends no messages about stages. */
export const isOver = ({ situacao }: PedidoJson): boolean =>
  situacao === "CANCELADO" || situacao === "USADO EM MESCLAGEM";

/**
 * When the goods go to the customer; nothing while nobody can tell. Without stages, a paid sale counts as handed over: at
 * once, or with the end of the day for which it was promised.
 */
export function handedOverAt(order: PedidoJson): string | undefined {
  const { dataHoraEntrega, dataHoraFechamento = "", previsaoEntrega, situacao, acompanhamento } = order;
  if (dataHoraEntrega) return dataHoraEntrega;
  if (situacao !== "FECHADO" || acompanhamento?.id) return undefined;
  const promised = endOfDay(previsaoEntrega)?.toISOString() ?? "";
  return (promised > dataHoraFechamento ? promised : dataHoraFechamento) || undefined;
}

/** Moves a document to another stage, given by id or code. A delivery stage also sets the delivery time. */
export function inStage(
  context: Context,
  order: PedidoJson,
  { id = "", code = "" }: { id?: string; code?: string },
): PedidoJson {
  if (!id && !code) throw invalid("Informe a etapa.", "acompanhamentoId");
  const find = () => {
    const own = pipelines(context).filter(({ type }) => type === pipelineTypeOf(order.tipo));
    return id
      ? own.flatMap(({ etapas = [] }) => etapas).find((candidate) => candidate.id === id)
      : stageByCode(own, order.acompanhamento?.id, code);
  };
  let stage = find();
  if (!stage && !id) {
    for (const make of makers) make(context, order, code);
    stage = find();
  }
  if (!stage) throw notFound("Esta etapa não existe mais. Atualize a lista de etapas.");
  if (order.acompanhamento?.id === stage.id) return order;
  if (isOver(order)) demandOpen(order);
  const acompanhamento = asStage(stage);
  const isDelivered = stage.code === "ENTREGUE";
  const moved: PedidoJson = { ...order, acompanhamento };
  if (isDelivered) moved.dataHoraEntrega ??= acompanhamento.enteredAt;
  // Leaving a delivery stage clears the time, unless it was typed.
  else if (order.acompanhamento?.code === "ENTREGUE") delete moved.dataHoraEntrega;
  return withEvent(
    context,
    moved,
    isDelivered ? "PEDIDO_EVENT_TYPE_DELIVERED" : "PEDIDO_EVENT_TYPE_STAGE_CHANGED",
    `${STAGE}${stage.name}`,
    { etapa: stage.id },
  );
}

/** Moves a quote to the stage of its customer's answer, where the company has one. */
export const answeredStage = (context: Context, order: PedidoJson, code: "APROVADO" | "RECUSADO"): PedidoJson =>
  pipelinesFor(context, "orc").some(({ etapas = [] }) => etapas.some((stage) => stage.active && stage.code === code))
    ? inStage(context, order, { code })
    : order;

/** Automatic move: only forwards, and only if the document's own pipeline has the stage. */
export function movedOn(context: Context, order: PedidoJson, code: string): PedidoJson {
  if (isOver(order)) return order;
  const isHere = ({ id }: StageJson) => id === order.acompanhamento?.id;
  const { etapas = [] } = pipelines(context).find((pipeline) => pipeline.etapas?.some(isHere)) ?? {};
  const target = etapas.findIndex((stage) => stage.active && stage.code === code);
  return target > etapas.findIndex(isHere) ? inStage(context, order, { id: etapas[target].id }) : order;
}

const entered = ({ events = [] }: PedidoJson, { id }: StageJson): string | undefined =>
  events.findLast(({ details }) => details?.includes(`"etapa":"${id}"`))?.createdAt;

/** When a document has last come into a stage, wherever it is by now. */
export const lastIn = (context: Context, order: PedidoJson, code: string): string | undefined =>
  pipelines(context)
    .flatMap(({ etapas = [] }) => etapas.flatMap((stage) => (stage.code === code && entered(order, stage)) || []))
    .toSorted()
    .at(-1);

/** The stages of the document's pipeline, as shown to its customer. */
export function publicStages(context: Context, order: PedidoJson): EtapaPublicaJson[] {
  const { acompanhamento, createdAt } = order;
  const { etapas = [] } =
    pipelines(context).find((pipeline) => pipeline.etapas?.some(({ id }) => id === acompanhamento?.id)) ?? {};
  const current = etapas.find(({ id }) => id === acompanhamento?.id);
  // A quote is approved or refused, and not one after the other.
  const other = current?.code === "RECUSADO" ? "APROVADO" : "RECUSADO";
  const shown = etapas.filter((stage) => stage === current || (stage.active && stage.code !== other));
  const place = shown.findIndex(({ id }) => id === acompanhamento?.id);
  return shown.map((stage, index) => ({
    name: stage.name,
    color: stage.color,
    concluida: index < place,
    atual: index === place,
    // Ignore later stages that the document has left again.
    enteredAt:
      index > place
        ? undefined
        : index === place
          ? acompanhamento?.enteredAt
          : (entered(order, stage) ?? (index === 0 ? createdAt : undefined)),
  }));
}
