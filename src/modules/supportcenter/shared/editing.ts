/** How long, and where, a message that was sent can still be changed; for both sides. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";

/** WhatsApp accepts changes to a message for this long. */
const WHATSAPP_EDIT_MS = 15 * 60_000;

interface EditedMessage {
  channel?: ChannelJson;
  content?: string;
  createdAt?: string;
  deleted?: boolean;
  isInternal?: boolean;
  isSystem?: boolean;
  isBot?: boolean;
  authorType?: string;
  attachments?: readonly unknown[];
  /** Sent through Meta, which lets nobody change a message afterwards. */
  isOfficial?: boolean;
}

/** Why the message stays as it is, or nothing. */
export function canEditAt(message: EditedMessage, now = Date.now()): string | undefined {
  const { channel, content = "", createdAt = "", attachments = [], isOfficial } = message;
  if (
    message.deleted ||
    message.isInternal ||
    message.isSystem ||
    message.isBot ||
    message.authorType !== "CASE_AUTHOR_TYPE_OPERATOR"
  ) {
    return "Esta mensagem não pode ser alterada.";
  }
  if (channel === "CHANNEL_WEB") return undefined;
  if (channel === "CHANNEL_TELEGRAM")
    return attachments.length ? "No Telegram, mensagens com anexo não podem ser alteradas." : undefined;
  if (channel !== "CHANNEL_WHATSAPP") return "Neste canal, mensagens enviadas não podem ser alteradas.";
  if (isOfficial) return "A conta oficial do WhatsApp não altera mensagens já enviadas.";
  if (attachments.length && !content.trim()) return "Mensagens só com anexo não podem ser alteradas.";
  const age = now - Date.parse(createdAt);
  return age < WHATSAPP_EDIT_MS ? undefined : "No WhatsApp, uma mensagem pode ser alterada por 15 minutos.";
}
