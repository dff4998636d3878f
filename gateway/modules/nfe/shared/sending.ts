/** Fiscal documents of every kind on their way to people: by mail with their files, by WhatsApp with a link. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isEmail } from "../../../../src/core/format/text.ts";
import { fillVariables } from "../../../../src/modules/messages/shared/variables.ts";
import { NOTES_APART } from "../../../../src/modules/nfe/shared/codes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { MailFile } from "../../../core/outbox.ts";
import { escapeHtml } from "../../../core/pages.ts";
import { inTurns } from "../../../core/pieces.ts";
import { templateFor } from "../../messages/shared/chosenTemplate.ts";
import { send, whatsAppOf } from "../../messages/shared/sending.ts";

export interface Recipients {
  email?: string;
  emailIntegrationId?: string;
  whatsappNumero?: string;
  whatsappNomeDestinatario?: string;
  whatsappIntegrationId?: string;
  whatsappTemplateName?: string;
  whatsappTemplateLanguage?: string;
  messageTemplateId?: string;
}

export interface SentDocuments {
  ids: string[];
  /** "3051, 3052": see `numbersOf`. */
  numbers: string;
  total: number;
  customer?: string;
  /** Where people without an account open them. */
  link: string;
  /** What goes with the mail. */
  files: () => Promise<MailFile[]>;
  /** Writes into one of them that it was sent. */
  leaveWord: (id: string, channel: "EMAIL" | "WHATSAPP", address: string) => void;
}

const SENT = "fiscal.nota.emitida";

/** "3051, 3052", or "3051 e mais 109 notas". */
export const numbersOf = (list: readonly { numero?: string | number }[]): string =>
  list.length > NOTES_APART
    ? `${list[0].numero} e mais ${list.length - 1} notas`
    : list.map(({ numero }) => numero).join(", ");

/** What a message about them may name. */
function valuesOf(
  context: Context,
  { numbers, total, customer = "", link }: SentDocuments,
  name = "",
): Record<string, string> {
  const org = context.orgs.get(context.orgId);
  return {
    "cliente.nome": name || customer,
    "empresa.nome": org.orgCodinome || org.name || "",
    "empresa.telefone": org.telefone ?? "",
    "nota.numero": numbers,
    "nota.valor": formataDinheiro(total),
    "nota.link": link,
  };
}

const AT_ONCE = 200;

/** Sends a message, and leaves word of it in its documents; in the later ones of very many when others had their turn. */
async function sendWithWord(
  context: Context,
  ids: string[],
  leaveWord: (id: string) => void,
  sendNow: () => void,
): Promise<void> {
  context.transaction(() => {
    sendNow();
    ids.slice(0, AT_ONCE).forEach(leaveWord);
  });
  await inTurns(ids.slice(AT_ONCE), leaveWord, (turn) => context.transaction(turn));
}

async function sendByMail(
  context: Context,
  documents: SentDocuments,
  { email = "", messageTemplateId, emailIntegrationId }: Recipients,
): Promise<void> {
  const channel = "CHANNEL_EMAIL" as const;
  const template = await templateFor(context, { eventType: SENT, channel, id: messageTemplateId });
  const values = valuesOf(context, documents);
  const content = fillVariables(template.content ?? "", values, escapeHtml);
  const files = await documents.files();
  const message: MessageJson = {
    channel,
    type: "MESSAGE_TYPE_NOTICE",
    participantIds: [email],
    title: fillVariables(template.subject ?? "", values),
    content,
    integrationId: emailIntegrationId || template.integrationId,
    documentId: documents.ids[0],
  };
  await sendWithWord(
    context,
    documents.ids,
    (id) => documents.leaveWord(id, "EMAIL", email),
    () => void send(context, [message], undefined, files),
  );
}

/** Through one of the company's accounts; without one the answer is the text that the user sends himself. */
async function sendByWhatsApp(context: Context, documents: SentDocuments, recipients: Recipients): Promise<string> {
  const {
    whatsappNumero = "",
    whatsappNomeDestinatario,
    whatsappIntegrationId,
    messageTemplateId: id,
    whatsappTemplateName: name,
    whatsappTemplateLanguage: language,
  } = recipients;
  const channel = whatsAppOf(context, whatsappIntegrationId);
  const template = await templateFor(context, { eventType: SENT, channel, id, name, language });
  const content = fillVariables(template.content ?? "", valuesOf(context, documents, whatsappNomeDestinatario));
  await sendWithWord(
    context,
    documents.ids,
    (id) => documents.leaveWord(id, "WHATSAPP", whatsappNumero),
    () => {
      if (!whatsappIntegrationId) return;
      send(context, [
        {
          channel,
          type: "MESSAGE_TYPE_NOTICE",
          participantIds: [whatsappNumero],
          content,
          integrationId: whatsappIntegrationId,
          documentId: documents.ids[0],
        },
      ]);
    },
  );
  return whatsappIntegrationId ? "" : content;
}

export function demandRecipient({ email = "", whatsappNumero = "" }: Recipients): void {
  if (!email && !whatsappNumero) throw invalid("Informe o e-mail ou o WhatsApp do destinatário.", "email");
  if (email && !isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
}

/** Sends them to whoever is named. The answer is the text for the user's own WhatsApp, where no account sends it. */
export async function sendDocuments(
  context: Context,
  documents: SentDocuments,
  recipients: Recipients,
): Promise<string> {
  demandRecipient(recipients);
  if (recipients.email) await sendByMail(context, documents, recipients);
  return recipients.whatsappNumero ? sendByWhatsApp(context, documents, recipients) : "";
}
