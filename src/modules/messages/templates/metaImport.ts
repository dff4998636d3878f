/** Taking over a template that the company's account already has at Meta. */
import type {
  ImportWhatsAppOfficialRequestJson,
  MetaTemplateJson,
} from "#schema/message_template/message_template_pb.js";
import { metaStatusLabel } from "@/modules/messages/shared/templateTexts";

export const metaTemplateText = ({ name, language, status }: MetaTemplateJson): string =>
  `${name} (${language}) · ${metaStatusLabel(status)}`;

/** The numbered parameters of a text, in their order: "{{1}}", "{{2}}". */
export const bodyParameters = ({ body = "" }: MetaTemplateJson): string[] =>
  [...new Set(body.match(/\{\{\d+\}\}/g))].sort((a, b) => Number.parseInt(a.slice(2)) - Number.parseInt(b.slice(2)));

/** The expressions that the user chose: by parameter, and by the place of the button. */
export interface MetaChoice {
  body: Record<string, string>;
  buttons: Record<number, string>;
}

export function isComplete(template: MetaTemplateJson | undefined, { body, buttons }: MetaChoice): boolean {
  if (!template) return false;
  const links = (template.buttonDetails ?? []).every(({ hasParameter }, index) => !hasParameter || buttons[index]);
  return links && bodyParameters(template).every((parameter) => body[parameter]);
}

export const importRequest = (
  template: MetaTemplateJson,
  { body, buttons }: MetaChoice,
  use: { eventType?: string; integrationId: string },
): ImportWhatsAppOfficialRequestJson => ({
  ...use,
  metaId: template.id,
  bodyParams: bodyParameters(template).map((parameter) => body[parameter]!),
  buttonParams: (template.buttonDetails ?? []).map((_, index) => buttons[index] ?? ""),
});
