/** How message templates are called and drawn. */
import type { MessageTemplateJson, WhatsAppOfficialJson } from "#schema/message_template/message_template_pb.js";
import type { ChannelMeta } from "./vocabulary.ts";

interface TemplateChannel extends ChannelMeta {
  value: string;
  subText: string;
}

export const WHATSAPP_OFFICIAL = "CHANNEL_WHATSAPP_OFFICIAL";

export const TEMPLATE_CHANNELS: TemplateChannel[] = [
  {
    value: WHATSAPP_OFFICIAL,
    text: "WhatsApp oficial",
    subText: "API da Meta, com aprovação",
    icon: "ri-whatsapp-fill",
  },
  { value: "CHANNEL_WHATSAPP", text: "WhatsApp", subText: "Número conectado por QR Code", icon: "ri-whatsapp-line" },
  { value: "CHANNEL_EMAIL", text: "E-mail", subText: "Assunto e corpo", icon: "ri-mail-line" },
  { value: "CHANNEL_SMS", text: "SMS", subText: "Texto curto, sem formatação", icon: "ri-message-2-line" },
];

export const META_STATUS_LABELS: Record<string, string> = {
  APPROVED: "Aprovado na Meta",
  PENDING: "Em análise na Meta",
  REJECTED: "Rejeitado pela Meta",
  PAUSED: "Pausado pela Meta",
  DISABLED: "Desativado pela Meta",
};

export const metaStatusLabel = (status?: string): string =>
  status ? (META_STATUS_LABELS[status] ?? status) : "Ainda não enviado à Meta";

export const metaStateLabel = (state?: WhatsAppOfficialJson): string =>
  !state?.status && state?.approved ? "Alteração não enviada à Meta" : metaStatusLabel(state?.status);

/** Whether Meta lets a text of the template pass, be it the one before the last change. It approves templates for one business account. */
export const isApprovedAt = ({ whatsappOfficial: state = {} }: MessageTemplateJson, integrationId?: string): boolean =>
  (state.status === "APPROVED" || Boolean(state.approvedContent)) &&
  (!integrationId || !state.integrationIds?.length || state.integrationIds.includes(integrationId));

const channelOf = (value?: string) => TEMPLATE_CHANNELS.find((channel) => channel.value === value);

export const templateChannelLabel = (value?: string): string => channelOf(value)?.text ?? (value || "-");

export const templateChannelIcon = (value?: string): string => channelOf(value)?.icon ?? "ri-send-plane-line";

/** The present text, its variables still open: the buttons that Meta knows stand below it with their links. */
export function wholeContent({ content = "", whatsappOfficial = {} }: MessageTemplateJson): string {
  const { buttonTexts = [], buttonParams = [] } = whatsappOfficial;
  const buttons = buttonParams.map((link, index) =>
    // Some templates have links without a button's text.
    [buttonTexts[index] || (link && "Abrir"), link].filter(Boolean).join(": "),
  );
  return [content, ...buttons.filter(Boolean).map((button) => `▸ ${button}`)].join("\n");
}

/** The text as it goes out: a changed one that Meta has not approved yet waits, and the former one goes on. */
export const contentToSend = (template: MessageTemplateJson): string =>
  wholeContent({ ...template, content: template.whatsappOfficial?.approvedContent || template.content });

/** The view in which the preview shows a channel. */
export const templatePreviewKind = (value?: string): "email" | "whatsapp" =>
  value === "CHANNEL_EMAIL" ? "email" : "whatsapp";

export function templateKindLabel({
  channel,
  systemDefault,
  isDefault,
  whatsappOfficial,
}: MessageTemplateJson): string {
  const isOfficial = channel === WHATSAPP_OFFICIAL;
  const kind = systemDefault ? "Padrão do sistema" : "Personalizado";
  const use = isDefault ? " (em uso)" : "";
  if (!isOfficial) return kind + use;
  return `${systemDefault ? "Texto sugerido do sistema" : kind + use} · ${metaStateLabel(whatsappOfficial)}`;
}
