/** The steps of a journey and what each of them needs to know. One file for client and gateway. */
import type { AutomationStepJson } from "#schema/marketing_automation/marketing_automation_pb.js";

interface StepType {
  value: string;
  /** In lists, and in the summary of a journey's channels. */
  label: string;
  icon: string;
  /** The channel of the campaign that it becomes. */
  channel?: "email" | "whatsapp" | "sms";
}

export const stepTypes: readonly StepType[] = [
  { value: "EMAIL", label: "Enviar Email", icon: "ri-mail-line", channel: "email" },
  { value: "WHATSAPP", label: "Enviar WhatsApp", icon: "ri-whatsapp-line", channel: "whatsapp" },
  { value: "SMS", label: "Enviar SMS", icon: "ri-message-2-line", channel: "sms" },
  { value: "WAIT", label: "Esperar", icon: "ri-time-line" },
  { value: "WEBHOOK", label: "Webhook", icon: "ri-global-line" },
];

export const stepType = (type = ""): StepType =>
  stepTypes.find(({ value }) => value === type) ?? { value: type, label: type || "Etapa", icon: "ri-circle-line" };

/** What the text `configuration` of a step holds, as JSON. */
export interface StepConfiguration {
  /** Waits. */
  days?: number;
  hours?: number;
  /** Messages. */
  creativeId?: string;
  creativeName?: string;
  integrationId?: string;
  integrationName?: string;
  subject?: string;
  /** A text written here takes the place of a creative. */
  text?: string;
  /** Webhooks. */
  url?: string;
}

export function readConfiguration({ configuration = "" }: AutomationStepJson): StepConfiguration {
  try {
    const value: unknown = JSON.parse(configuration || "{}");
    return value && typeof value === "object" ? value : {};
  } catch {
    return {};
  }
}

const HOUR = 3_600_000;
const waitOf = (step: AutomationStepJson): number => {
  const { days = 0, hours = 0 } = step.type === "WAIT" ? readConfiguration(step) : {};
  return Math.max(0, Number(days) * 24 + Number(hours)) * HOUR;
};

/** When each step happens, by the waits before it; where the journey stood still, it and all that follow come later. */
export function stepTimes(steps: readonly AutomationStepJson[], start: number): number[] {
  let time = start;
  return steps.map((step) => {
    time += (step.delaySeconds ?? 0) * 1000;
    const own = time;
    time += waitOf(step);
    return own;
  });
}

/** How long a step waits after the one before it. */
export const waitBetween = (steps: readonly AutomationStepJson[], from: number, to: number): number =>
  steps.slice(from, to).reduce((sum, step) => sum + waitOf(step), 0);

export function waitText(step: AutomationStepJson): string {
  const { days = 0, hours = 0 } = readConfiguration(step);
  return (
    [days && `${days} ${Number(days) === 1 ? "dia" : "dias"}`, hours && `${hours} h`].filter(Boolean).join(" e ") ||
    "sem espera"
  );
}

/** What a step still lacks, or nothing. */
export function stepFault(step: AutomationStepJson): string {
  const { channel, label } = stepType(step.type);
  const { creativeId, text, integrationId, subject, url, days = 0, hours = 0 } = readConfiguration(step);
  if (step.type === "WAIT") return Number(days) || Number(hours) ? "" : "Informe quanto tempo esperar.";
  if (step.type === "WEBHOOK")
    return /^https:\/\/\S+$/.test(url ?? "") ? "" : "Informe um endereço que comece com https.";
  if (!channel) return `Escolha o tipo da etapa "${label}".`;
  if (!creativeId && !text?.trim()) return "Escolha um criativo ou escreva a mensagem.";
  if (!integrationId) return "Escolha a conta de envio.";
  return channel === "email" && !subject?.trim() ? "Escreva o assunto do e-mail." : "";
}
