/** What an automation's action needs before it can do anything; the card says it, and the gateway activates no rule without it. */
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { variablesIn } from "../../messages/shared/variables.ts";

/** What texts of automations may name: "{{deal.title}}". */
export const dealFields = [
  { name: "{{deal.title}}", text: "Título da oportunidade" },
  { name: "{{deal.stage}}", text: "Etapa" },
  { name: "{{deal.pipeline}}", text: "Funil" },
  { name: "{{deal.amount}}", text: "Valor" },
  { name: "{{deal.responsible}}", text: "Responsável" },
  { name: "{{person.first_name}}", text: "Primeiro nome do cliente" },
  { name: "{{person.name}}", text: "Nome do cliente" },
  { name: "{{company.name}}", text: "Nome da sua empresa" },
];

/** A field of other texts, such as "{{nome}}" of campaigns: customers would read its name. */
export const strangeField = ({ subject, body }: Record<string, unknown>): string | undefined =>
  variablesIn(`${String(subject)} ${String(body)}`)
    .map((name) => `{{${name}}}`)
    .find((field) => !dealFields.some(({ name }) => name === field));

const isEmpty = (value: unknown) => typeof value !== "string" || !value.trim();

export function missingIn(
  type: string,
  parameters: Record<string, unknown> = {},
  { stages = [], lossReasons = [] }: PipelineJson = {},
): string {
  if (type === "send_email" && (isEmpty(parameters.subject) || isEmpty(parameters.body)))
    return "Escreva o assunto e o texto do e-mail";
  const strange = type === "send_email" && strangeField(parameters);
  if (strange) return `Troque ${strange} no e-mail por um dos campos da oportunidade`;
  if (type === "move_stage" && !stages.some(({ id }) => id === parameters.stage_id))
    return "Escolha para qual etapa mover";
  const isLost = type === "mark_outcome" && parameters.outcome === "LOST";
  if (isLost && lossReasons.length && !lossReasons.some(({ id }) => id === parameters.loss_reason_id))
    return "Escolha o motivo da perda";
  return "";
}
