/** The template for a message: the chosen one, else the one in use for its event and channel. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import { MessageTemplateService, type MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import {
  contentToSend,
  isApprovedAt,
  WHATSAPP_OFFICIAL,
} from "../../../../src/modules/messages/shared/templateTexts.ts";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { toBusinessDay } from "../../../../src/core/money/dueDates.ts";
import { fillVariables, variablesIn, type VariableValues } from "../../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { escapeHtml } from "../../../core/pages.ts";
import { callRuleNow } from "../../../core/rules.ts";
import { textsAt } from "./metaTemplates.ts";
import { lookAgain } from "./sending.ts";

interface TemplateChoice {
  eventType: string;
  channel: ChannelJson;
  id?: string;
  /** Name of the template at Meta, for official WhatsApp. */
  name?: string;
  language?: string;
  /** The account that sends the message; missing: the one for its event. */
  integrationId?: string;
}

export const templateFor = async (context: Context, choice: TemplateChoice): Promise<MessageTemplateJson> =>
  templateNow(context, choice);

/** Finds the template synchronously, for use in transactions. */
export function templateNow(
  context: Context,
  { eventType, channel, id, name, language, integrationId }: TemplateChoice,
): MessageTemplateJson {
  const isOfficial = channel === WHATSAPP_OFFICIAL;
  const byName = isOfficial && !id && name;
  const wanted = id ? { ids: [id] } : byName ? { channel } : { eventType, channel };
  const { messageTemplateList: found = [] } = callRuleNow(MessageTemplateService.method.list, wanted, context);
  const list = byName
    ? found.filter(({ whatsappOfficial: meta }) => meta?.name === name && (!language || meta.language === language))
    : found;
  // Official WhatsApp needs a text approved by Meta.
  const usable = isOfficial ? list.filter((one) => isApprovedAt(one, integrationId || one.integrationId)) : list;
  const template = usable.find(({ isDefault }) => isDefault) ?? usable[0];
  if (template) {
    const [approvedAt] = template.whatsappOfficial?.integrationIds ?? [];
    return { ...template, content: contentToSend(template), integrationId: template.integrationId || approvedAt };
  }
  if (!isOfficial) throw invalid("O modelo de mensagem não existe mais. Escolha outro.", "messageTemplateId");
  const chosen = id ? list[0]?.name : name;
  throw invalid(
    chosen
      ? `O modelo "${chosen}" não está aprovado pela Meta. Escolha outro modelo ou outra conta de envio.`
      : "A conta oficial do WhatsApp só envia modelos aprovados pela Meta, e não há um para esta mensagem. Escolha um modelo ou outra conta de envio.",
    "messageTemplateId",
  );
}

/** What a message says by its template. In an e-mail, what people have typed is no markup. */
export function wordsBy(
  { subject = "", content = "" }: Pick<MessageTemplateJson, "subject" | "content">,
  channel: ChannelJson | undefined,
  values: VariableValues,
): { title: string; content: string } {
  // Nobody looks at it before it leaves: what this message knows nothing of is left out, so that no customer reads a field's name.
  const known = { ...Object.fromEntries(variablesIn(subject + content).map((name) => [name, ""])), ...values };
  return {
    title: fillVariables(subject, known),
    content: fillVariables(content, known, channel === "CHANNEL_EMAIL" ? escapeHtml : undefined),
  };
}

/** Notes in a message by which approved template it goes, to check this again if it has to wait. */
export const approvedBy = ({ channel, whatsappOfficial }: MessageTemplateJson): Pick<MessageJson, "customFields"> =>
  channel === WHATSAPP_OFFICIAL && whatsappOfficial?.name ? { customFields: { template: whatsappOfficial.name } } : {};

// Meta refuses messages of a template that was deleted there. A text that was only changed here still counts as approved.
lookAgain((context, { channel, customFields, integrationId = "" }) => {
  const name = channel === WHATSAPP_OFFICIAL && customFields?.template;
  if (!name) return undefined;
  const own = textsAt(context, integrationId).flatMap(({ whatsappOfficial: state }) =>
    state?.name === name ? [state] : [],
  );
  return own.length && !own.some(({ approved, status }) => approved || status === "APPROVED")
    ? `O modelo "${name}" foi excluído na Meta antes do envio. Envie de novo com outro modelo.`
    : undefined;
});

const LINK = "financeiro.cobranca.link";

/** What is due on a day without banks is paid in time on the next business day, and that one is named once the first is over. */
export function dueBy(dueDate: string): string {
  const [due, last] = [dayOf(dueDate), toBusinessDay(dayOf(dueDate), isBusinessDay)];
  return due < today() && today() <= last ? startOf(last) : dueDate;
}

/** The template for a charge: a reminder before the due date, another one after it, and a plain link without a due date. */
export function chargeTemplate(
  context: Context,
  { dueDate, ...choice }: Omit<TemplateChoice, "eventType"> & { dueDate?: string },
): MessageTemplateJson {
  const isLate = dueDate && dayOf(dueBy(dueDate)) < today();
  const eventType =
    !dueDate || choice.id || choice.name
      ? LINK
      : isLate
        ? "financeiro.cobranca.atraso"
        : "financeiro.cobranca.vencimento";
  try {
    return templateNow(context, { ...choice, eventType });
  } catch (refusal) {
    // Fall back on the plain link, which may be the only approved text.
    if (eventType === LINK) throw refusal;
    return templateNow(context, { ...choice, eventType: LINK });
  }
}
