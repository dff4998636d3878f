/** Stages of the pipelines through which documents pass. */
import {
  AcompanhamentoSchema,
  type AcompanhamentoJson,
  type StageJson,
} from "#schema/acompanhamento/acompanhamento_pb.js";
import type { OrderAcompanhamentoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { EtapaPublicaJson } from "#schema/pedido/public_pb.js";
import { documentType, pipelineTypeOf } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { demandOpen, withEvent } from "./orders.ts";

/** The oldest first: another pipeline beside it does not draw the new documents to itself. */
const pipelines = (context: Context): AcompanhamentoJson[] =>
  context.records(AcompanhamentoSchema).list({ orderBy: [{ fieldName: "fields.createdAt" }] });

export function pipelinesFor(context: Context, tipo: string | undefined): AcompanhamentoJson[] {
  const { pipeline } = documentType(tipo);
  return pipeline ? pipelines(context).filter(({ active, type }) => active && type === pipeline) : [];
}

const asStage = (
  { id, code, name, color }: StageJson,
  enteredAt = new Date().toISOString(),
): OrderAcompanhamentoJson => ({ id, code, name, color, enteredAt });

/** New documents start at the first stage that is in use. None starts where only a step of its own leads, such as the laboratory. */
export function firstStage(context: Context, tipo: string | undefined): OrderAcompanhamentoJson | undefined {
  const starts = pipelinesFor(context, tipo).map(({ etapas = [] }) => etapas.find(({ active }) => active));
  const stage = starts.find((first) => first?.code !== "NO_LABORATORIO");
  return stage && asStage(stage);
}

export const storedStage = (context: Context, id: string | undefined): StageJson | undefined =>
  id
    ? pipelines(context)
        .flatMap(({ etapas = [] }) => etapas)
        .find((stage) => stage.id === id)
    : undefined;

/** Several pipelines may end in "ENTREGUE": the one in which the document stands comes first. */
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
/** Makes the stages of a kind of work when a document is first sent there, or says why there are none. */
export const makeStages = (maker: (typeof makers)[number]): void => void makers.push(maker);

/** The document's work is over: nobody moves it on, and nobody hears of its stages. */
export const isOver = ({ situacao }: PedidoJson): boolean =>
  situacao === "CANCELADO" || situacao === "USADO EM MESCLAGEM";

/** The document in another stage, named by its id or by its code. A stage of delivery says when it was delivered. */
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
  // Back from there it was not delivered after all; a time that somebody typed stays.
  else if (order.acompanhamento?.code === "ENTREGUE") delete moved.dataHoraEntrega;
  return withEvent(
    context,
    moved,
    isDelivered ? "PEDIDO_EVENT_TYPE_DELIVERED" : "PEDIDO_EVENT_TYPE_STAGE_CHANGED",
    `Etapa: ${stage.name}`,
    { etapa: stage.id },
  );
}

/** Moved by the system: forwards only, where the document's own pipeline has a stage for it. */
export function movedOn(context: Context, order: PedidoJson, code: string): PedidoJson {
  if (isOver(order)) return order;
  const isHere = ({ id }: StageJson) => id === order.acompanhamento?.id;
  const { etapas = [] } = pipelines(context).find((pipeline) => pipeline.etapas?.some(isHere)) ?? {};
  const target = etapas.findIndex((stage) => stage.active && stage.code === code);
  return target > etapas.findIndex(isHere) ? inStage(context, order, { id: etapas[target].id }) : order;
}

/** The stages of the pipeline in which the document stands, as its customer may follow them. */
export function publicStages(
  context: Context,
  { acompanhamento, events = [], createdAt }: PedidoJson,
): EtapaPublicaJson[] {
  const { etapas = [] } =
    pipelines(context).find((pipeline) => pipeline.etapas?.some(({ id }) => id === acompanhamento?.id)) ?? {};
  const shown = etapas.filter(({ id, active }) => active || id === acompanhamento?.id);
  const place = shown.findIndex(({ id }) => id === acompanhamento?.id);
  const entered = (stage: StageJson) =>
    events.findLast(({ details }) => details?.includes(`"etapa":"${stage.id}"`))?.createdAt;
  return shown.map((stage, index) => ({
    name: stage.name,
    color: stage.color,
    concluida: index < place,
    atual: index === place,
    // What the document left again did not happen.
    enteredAt:
      index > place
        ? undefined
        : index === place
          ? acompanhamento?.enteredAt
          : (entered(stage) ?? (index === 0 ? createdAt : undefined)),
  }));
}
