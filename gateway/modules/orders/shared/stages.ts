/** Stages of the pipelines through which documents pass. */
import { AcompanhamentoSchema, type AcompanhamentoJson, type StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { OrderAcompanhamentoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { withEvent } from "./orders.ts";

export function pipelinesFor(context: Context, tipo: string | undefined): AcompanhamentoJson[] {
  const { pipeline } = documentType(tipo);
  return pipeline ? context.records(AcompanhamentoSchema).list().filter(({ active, type }) => active && type === pipeline) : [];
}

const asStage = ({ id, code, name, color }: StageJson, enteredAt = new Date().toISOString()): OrderAcompanhamentoJson => ({ id, code, name, color, enteredAt });

/** New documents start at the first stage that is in use. */
export function firstStage(context: Context, tipo: string | undefined): OrderAcompanhamentoJson | undefined {
  const stage = pipelinesFor(context, tipo)[0]?.etapas?.find(({ active }) => active);
  return stage && asStage(stage);
}

export const storedStage = (context: Context, id: string | undefined): StageJson | undefined =>
  id ? context.records(AcompanhamentoSchema).list().flatMap(({ etapas = [] }) => etapas).find((stage) => stage.id === id) : undefined;

/** The document in another stage, named by its id or by its code. A stage of delivery says when it was delivered. */
export function inStage(context: Context, order: PedidoJson, { id = "", code = "" }: { id?: string; code?: string }): PedidoJson {
  const stages = pipelinesFor(context, order.tipo).flatMap(({ etapas = [] }) => etapas);
  const stage = id ? (stages.find((candidate) => candidate.id === id) ?? storedStage(context, id)) : stages.find((candidate) => candidate.active && candidate.code === code);
  if (!stage) throw notFound("Esta etapa não existe mais. Atualize a lista de etapas.");
  if (order.acompanhamento?.id === stage.id) return order;
  const acompanhamento = asStage(stage);
  const { dataHoraEntrega, ...rest } = order;
  const isDelivered = stage.code === "ENTREGUE";
  const moved: PedidoJson = { ...rest, acompanhamento, ...(isDelivered && { dataHoraEntrega: dataHoraEntrega ?? acompanhamento.enteredAt }) };
  return withEvent(context, moved, isDelivered ? "PEDIDO_EVENT_TYPE_DELIVERED" : "PEDIDO_EVENT_TYPE_STAGE_CHANGED", `Etapa: ${stage.name}`);
}
