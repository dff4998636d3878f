/** What an automation's action needs before it can do anything; the card says it, and the gateway activates no rule without it. */
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";

const isEmpty = (value: unknown) => typeof value !== "string" || !value.trim();

export function missingIn(
  type: string,
  parameters: Record<string, unknown> = {},
  { stages = [], lossReasons = [] }: PipelineJson = {},
): string {
  if (type === "send_email" && (isEmpty(parameters.subject) || isEmpty(parameters.body)))
    return "Escreva o assunto e o texto do e-mail";
  if (type === "move_stage" && !stages.some(({ id }) => id === parameters.stage_id))
    return "Escolha para qual etapa mover";
  const isLost = type === "mark_outcome" && parameters.outcome === "LOST";
  if (isLost && lossReasons.length && !lossReasons.some(({ id }) => id === parameters.loss_reason_id))
    return "Escolha o motivo da perda";
  return "";
}
