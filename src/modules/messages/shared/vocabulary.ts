/** How the parts of a message are called and drawn. */
import type { ChannelJson, MessageTypeJson, PriorityJson, StatusJson } from "#schema/apps/message/message_pb.js";

/**
 * Tones are meanings, not colours; badgeStyles gives each its look.
 */
export type Tone = "neutral" | "info" | "primary" | "success" | "warning" | "danger";

interface StatusMeta {
  text: string;
  tone: Tone;
}

/**
 * Also the base of the template channels, which add a value and a second line of text.
 */
export interface ChannelMeta {
  text: string;
  icon: string;
}

/**
 * Partial, because the schema may know statuses without an entry here; looking one up gives
 * undefined. The texts also feed historyTexts, so a new wording here shows in the history as well.
 */
export const statuses: Partial<Record<StatusJson, StatusMeta>> = {
  STATUS_OPEN: { text: "Aberta", tone: "info" },
  STATUS_CLOSED: { text: "Encerrada", tone: "neutral" },
  STATUS_PENDING: { text: "Na fila", tone: "warning" },
  STATUS_SENT: { text: "Enviada", tone: "info" },
  STATUS_DELIVERED: { text: "Entregue", tone: "primary" },
  STATUS_READ: { text: "Lida", tone: "success" },
  STATUS_FAILED: { text: "Falhou", tone: "danger" },
};

/**
 * Templates keep a list of their own with only the channels they can use, so a change of text or
 * icon for one of those has to be made in both places.
 */
export const channels: Partial<Record<ChannelJson, ChannelMeta>> = {
  CHANNEL_WHATSAPP: { text: "WhatsApp", icon: "ri-whatsapp-line" },
  CHANNEL_WHATSAPP_OFFICIAL: { text: "WhatsApp oficial", icon: "ri-whatsapp-fill" },
  CHANNEL_EMAIL: { text: "E-mail", icon: "ri-mail-line" },
  CHANNEL_SMS: { text: "SMS", icon: "ri-message-2-line" },
  CHANNEL_TELEGRAM: { text: "Telegram", icon: "ri-telegram-2-line" },
  CHANNEL_INSTAGRAM: { text: "Instagram", icon: "ri-instagram-line" },
  CHANNEL_FACEBOOK: { text: "Facebook", icon: "ri-facebook-circle-line" },
  CHANNEL_X: { text: "X", icon: "ri-twitter-x-line" },
  CHANNEL_WEB: { text: "Chat do site", icon: "ri-chat-1-line" },
  CHANNEL_PHONE: { text: "Telefone", icon: "ri-phone-line" },
};

/**
 * Value narrows to the codes of one schema type, so a misspelt code in the lists below fails the
 * type check.
 */
export interface Option<Value extends string = string> {
  value: Value;
  text: string;
}

/**
 * Looked up by exact code and also copied into historyTexts, where all codes share one table and
 * must therefore differ from each other.
 */
export const typeOptions: Option<MessageTypeJson>[] = [
  { value: "MESSAGE_TYPE_MESSAGE", text: "Mensagem" },
  { value: "MESSAGE_TYPE_NOTICE", text: "Aviso automático" },
  { value: "MESSAGE_TYPE_CAMPAIGN", text: "Campanha" },
  { value: "MESSAGE_TYPE_CHAT", text: "Conversa" },
  { value: "MESSAGE_TYPE_TICKET", text: "Chamado" },
  { value: "MESSAGE_TYPE_ARTICLE", text: "Artigo" },
  { value: "MESSAGE_TYPE_KNOWLEDGE_BASE", text: "Base de conhecimento" },
  { value: "MESSAGE_TYPE_DEAL", text: "Oportunidade" },
];

/**
 * Runs from the lowest priority to the highest.
 */
export const priorityOptions: Option<PriorityJson>[] = [
  { value: "PRIORITY_LOW", text: "Baixa" },
  { value: "PRIORITY_MEDIUM", text: "Média" },
  { value: "PRIORITY_HIGH", text: "Alta" },
  { value: "PRIORITY_URGENT", text: "Urgente" },
];

/** The system's own way to send e-mail, for companies without an account of their own. */
export { SYSTEM_SENDER } from "../../integrations/shared/systemSender.ts";

interface BadgeStyle {
  background: string;
  color: string;
  border: string;
}

/**
 * Derives a style from the names of CSS variables: "info" gives the background var(--info-soft),
 * with var(--info) for both text and border. The theme must define both variables for a name that
 * is used here.
 */
const toned = (name: string): BadgeStyle => ({
  background: `var(--${name}-soft)`,
  color: `var(--${name})`,
  border: `var(--${name})`,
});

/**
 * The Record type demands a style for every tone, so a tone added to the union without one does
 * not compile. Primary draws on the accent variables, and its text colour is replaced by the
 * stronger shade after the spread.
 */
const badgeStyles: Record<Tone, BadgeStyle> = {
  neutral: { background: "var(--surface-sunken)", color: "var(--text-muted)", border: "var(--text-muted)" },
  info: toned("info"),
  primary: { ...toned("accent"), color: "var(--accent-strong)" },
  success: toned("success"),
  warning: toned("warning"),
  danger: toned("danger"),
};

/**
 * Accepts any string, and a missing or unknown tone falls back to neutral, so callers can pass on
 * the tone of a status that was not found.
 */
export const badgeStyle = (tone?: string): BadgeStyle => badgeStyles[tone as Tone] ?? badgeStyles.neutral;

/**
 * Turns a table into pairs for Object.fromEntries, such as ["STATUS_SENT", "Enviada"], leaving out
 * icons and tones.
 */
const texts = (table: Record<string, { text: string }>) =>
  Object.entries(table).map(([value, { text }]) => [value, text]);

/** How the history of a message or a template writes its fields and coded values. */
export const historyTexts: Record<string, string> = {
  ...Object.fromEntries([
    ...texts(statuses),
    ...texts(channels),
    ...[...typeOptions, ...priorityOptions].map(({ value, text }) => [value, text]),
  ]),
  title: "Assunto",
  subject: "Assunto",
  content: "Texto",
  participantIds: "Destinatário",
  participantNames: "Nome do destinatário",
  creatorName: "Enviada por",
  interactions: "Interações",
  authorName: "Autor",
  channel: "Canal",
  isDefault: "Em uso",
  whatsappOfficial: "WhatsApp oficial",
  approved: "Aprovado na Meta",
  rejectedReason: "Motivo da rejeição",
  language: "Idioma",
};
