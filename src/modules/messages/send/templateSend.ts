/** What a template becomes for one customer. */
import type { EventTypeJson, MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { escapeHtml } from "@/core/format/html";
import { contentToSend, isApprovedAt, WHATSAPP_OFFICIAL } from "@/modules/messages/shared/templateTexts";
import { fillVariables, variablesIn, type VariableValues } from "@/modules/messages/shared/variables";

/** The event of messages that a user writes to one person; its text is offered first. */
export const CONTACT_EVENT = "pessoas.contato";

/** What can go out: the company's own texts and those of the system that are in use. Meta lets only approved ones pass. */
export function sendableTemplates(templates: readonly MessageTemplateJson[]): MessageTemplateJson[] {
  const isFirst = ({ eventType }: MessageTemplateJson) => Number(eventType !== CONTACT_EVENT);
  return templates
    .filter((template) =>
      template.channel === WHATSAPP_OFFICIAL ? isApprovedAt(template) : !template.systemDefault || template.isDefault,
    )
    .toSorted((a, b) => isFirst(a) - isFirst(b));
}

export interface TemplateField {
  name: string;
  caption: string;
  /** Takes several lines. */
  isLong: boolean;
}

/** The variables that a template asks for. */
export function fieldsOf(template: MessageTemplateJson, events: readonly EventTypeJson[]): TemplateField[] {
  const { eventType, subject = "" } = template;
  const known = events.find(({ id }) => id === eventType)?.variables ?? [];
  return variablesIn(`${subject}\n${contentToSend(template)}`).map((name) => ({
    name,
    caption: known.find(({ expression }) => expression === `{{${name}}}`)?.text ?? name,
    isLong: name === "mensagem",
  }));
}

export function fillTemplate(template: MessageTemplateJson, values: VariableValues) {
  const { channel, subject = "" } = template;
  const content = contentToSend(template);
  const isMail = channel === "CHANNEL_EMAIL";
  const write = (value: string) => escapeHtml(value).replace(/\r?\n/g, "<br>");
  return {
    subject: isMail ? fillVariables(subject, values) : "",
    content: isMail ? fillVariables(content, values, write) : fillVariables(content, values),
  };
}
