/** Message templates approved by Meta, the only messages allowed 24 hours after the customer's last one. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { CaseTemplateJson } from "#schema/supportcenter/case/case_pb.js";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { approvedTemplates, type AccountTemplate } from "../messages/shared/metaTemplates.ts";

export const isOfficial = (context: Context, integrationId = ""): boolean =>
  context.records(IntegrationSchema).find(integrationId)?.channel === "CHANNEL_WHATSAPP_OFFICIAL";

/** The template's text with its buttons; the variable of a button's link is one more value. */
function bodyOf({ body = "", buttonDetails = [] }: AccountTemplate): string {
  let last = Math.max(0, ...Array.from(body.matchAll(/\{\{\s*(\d+)\s*\}\}/g), ([, number]) => Number(number)));
  const buttons = buttonDetails.map(({ text, hasParameter }) => `▸ ${text}${hasParameter ? `: {{${++last}}}` : ""}`);
  return [body, ...buttons].join("\n");
}

/** The templates of the channel's account. */
export const templatesOf = (context: Context, { integrationId = "" }: SupportChannelJson): CaseTemplateJson[] =>
  isOfficial(context, integrationId)
    ? approvedTemplates(context, integrationId).map((template) => ({
        name: template.name,
        language: template.language,
        title: template.title,
        body: bodyOf(template),
      }))
    : [];

/** Refuses a template that the channel's account does not have, or that Meta has not approved. */
export function checkTemplate(context: Context, channel: SupportChannelJson, name: string, language = ""): void {
  const isKnown = templatesOf(context, channel).some(
    (template) => template.name === name && (!language || template.language === language),
  );
  if (!isKnown)
    throw invalid(
      `O modelo "${name}" não está aprovado pela Meta na conta deste canal. Escolha outro.`,
      "templateName",
    );
}
