/** Sends fiscal documents of all kinds to people: by e-mail with their files, or by WhatsApp with a link. */
import { setImmediate as breath } from "node:timers/promises";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isEmail } from "../../../../src/core/format/text.ts";
import { NOTES_APART } from "../../../../src/modules/nfe/shared/codes.ts";
import { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { MailFile } from "../../../core/outbox.ts";
import { inPortions } from "../../../core/pieces.ts";
import { everyMinute, forEachCompany } from "../../../core/starting.ts";
import { isAccountants, tellTakenAlong } from "../../../core/takenAlong.ts";
import { templateFor, wordsBy } from "../../messages/shared/chosenTemplate.ts";
import { demandOwnAddress, hasAddress } from "../../people/shared/contacts.ts";
import { followMessages, followUp, send, whatsAppOf } from "../../messages/shared/sending.ts";
import { signed } from "../../messages/shared/sentBefore.ts";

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

export type Documents = "nfe" | "nfse" | "mdfe";

/** Result of sending a document; `reason` is set if it failed. */
export interface Word {
  channel: "EMAIL" | "WHATSAPP";
  address: string;
  reason?: string;
}

export interface SentDocuments {
  kind: Documents;
  ids: string[];
  /** Numbers of the documents, such as "3051, 3052": see `numbersOf`. */
  numbers: string;
  total: number;
  customer?: string;
  /** Id of the customer in the register. */
  customerId?: string;
  /** Public link to the documents. */
  link: string;
  /** Loads the attachments. */
  files: () => Promise<MailFile[]>;
}

type Writer = (context: Context, id: string, word: Word) => void;
const writers = new Map<Documents, Writer>();
/** Registers how a kind of documents stores to whom they were sent. Deleted ones are ignored. */
export const noteSending = (kind: Documents, write: Writer): void => void writers.set(kind, write);

/** Documents sent by e-mail, kept until the delivery is known and stored in all of them. */
const MAILED = "gateway.MailedDocuments";
interface Mailed {
  kind: Documents;
  ids: string[];
  word?: Word;
}

const SENT = "fiscal.nota.emitida";

/** Lists numbers, shortened if there are many: "3051, 3052", or "3051 e mais 109 notas". */
export const numbersOf = (list: readonly { numero?: string | number }[]): string =>
  list.length > NOTES_APART
    ? `${list[0].numero} e mais ${list.length - 1} notas`
    : list.map(({ numero }) => numero).join(", ");

/** The customer, if all documents belong to the same one; otherwise the message greets nobody by name. */
export const onlyCustomer = (names: readonly (string | undefined)[]): string | undefined =>
  new Set(names).size === 1 ? names[0] : undefined;

/** Variables for the message. */
function valuesOf(
  context: Context,
  { numbers, total, customer = "", link }: SentDocuments,
  name = "",
): Record<string, string> {
  const org = context.orgs.get(context.orgId);
  return {
    "cliente.nome": name || customer,
    "empresa.nome": companyName(org),
    "empresa.telefone": org.telefone ?? "",
    "nota.numero": numbers,
    "nota.valor": formataDinheiro(total),
    "nota.link": link,
  };
}

/** Number of documents to update at once, so that other requests can run between the parts. */
const AT_ONCE = 200;

/** Stores the result in some of the documents; answers whether others are left. */
function writeSome(context: Context, id: string): boolean {
  const { store, orgId } = context;
  return context.transaction(() => {
    const { kind, ids = [], word } = (store.get(MAILED, orgId, id)?.data ?? {}) as unknown as Partial<Mailed>;
    if (!kind || !word) return false;
    ids.slice(0, AT_ONCE).forEach((document) => writers.get(kind)?.(context, document, word));
    const left = ids.slice(AT_ONCE);
    if (left.length) store.put(MAILED, orgId, { id, data: { kind, ids: left, word: { ...word } } });
    else store.remove(MAILED, orgId, id);
    return left.length > 0;
  });
}

async function writeRest(context: Context, id: string): Promise<void> {
  do await breath();
  while (context.store.isOpen && writeSome(context, id));
}

followMessages((context, news) => {
  const { store, orgId } = context;
  for (const { message, events = [] } of news) {
    const entry = events.length && message.id ? store.get(MAILED, orgId, message.id) : undefined;
    if (!entry || entry.data.word) continue;
    const failure = events.find(({ type }) => type === "TRACKING_EVENT_TYPE_FAILED");
    const word: Word = {
      channel: "EMAIL",
      address: message.participantIds?.join(", ") ?? "",
      ...(failure && { reason: failure.detail || "O e-mail não foi aceito." }),
    };
    store.put(MAILED, orgId, { id: message.id!, data: { ...entry.data, word: { ...word } } });
    if (writeSome(context, message.id!)) context.afterwards(() => void writeRest(context, message.id!));
  }
});

/** Updates sent documents from the delivery state of their e-mails. */
export function followMailed(context: Context): void {
  const { store, orgId } = context;
  // A thread that reads goes on where the gateway has done this.
  const waiting = store.readOnly ? [] : store.list(MAILED, orgId);
  if (!waiting.length) return;
  // Continue updates that were interrupted by a stop.
  for (const { id, data } of waiting) if (data.word) while (writeSome(context, id));
  followUp(context);
}
everyMinute((store) => forEachCompany(store, followMailed));

/** A message that is ready, and leaves together with others or not at all: whoever tries again after a refusal would send one of them twice. */
interface Ready {
  leave: () => void;
  /** What is written into many documents afterwards. */
  rest?: () => Promise<unknown>;
  /** For the user's own WhatsApp, where the company has no account. */
  text: string;
}

async function leaveTogether(context: Context, all: readonly Ready[]): Promise<string> {
  context.transaction(() => all.forEach(({ leave }) => leave()));
  for (const { rest } of all) await rest?.();
  return all.map(({ text }) => text).join("");
}

async function byMail(
  context: Context,
  documents: SentDocuments,
  { email = "", messageTemplateId, emailIntegrationId }: Recipients,
): Promise<Ready> {
  const channel = "CHANNEL_EMAIL" as const;
  const template = await templateFor(context, { eventType: SENT, channel, id: messageTemplateId });
  const values = valuesOf(context, documents);
  const files = await documents.files();
  const message: MessageJson = {
    channel,
    type: "MESSAGE_TYPE_NOTICE",
    participantIds: [email],
    ...wordsBy(template, channel, values),
    integrationId: emailIntegrationId || template.integrationId,
    documentId: documents.ids[0],
  };
  const { kind, ids } = documents;
  const leave = () => {
    const [{ id = "" }] = send(context, [signed(context, message)], undefined, files);
    context.store.put(MAILED, context.orgId, { id, data: { kind, ids } });
  };
  return { leave, text: "" };
}

/** Sends through one of the company's accounts; without one, answers the text for the user's own WhatsApp. */
async function byWhatsApp(context: Context, documents: SentDocuments, recipients: Recipients): Promise<Ready> {
  const {
    whatsappNumero = "",
    whatsappNomeDestinatario,
    whatsappIntegrationId,
    messageTemplateId: id,
    whatsappTemplateName: name,
    whatsappTemplateLanguage: language,
  } = recipients;
  const channel = whatsAppOf(context, whatsappIntegrationId);
  const template = await templateFor(context, {
    eventType: SENT,
    channel,
    id,
    name,
    language,
    integrationId: whatsappIntegrationId,
  });
  const { content } = wordsBy(template, channel, valuesOf(context, documents, whatsappNomeDestinatario));
  const { kind, ids } = documents;
  const leaveWord = (id: string) => writers.get(kind)?.(context, id, { channel: "WHATSAPP", address: whatsappNumero });
  const leave = () => {
    if (whatsappIntegrationId)
      send(context, [
        signed(context, {
          channel,
          type: "MESSAGE_TYPE_NOTICE",
          participantIds: [whatsappNumero],
          content,
          integrationId: whatsappIntegrationId,
          documentId: ids[0],
        }),
      ]);
    ids.slice(0, AT_ONCE).forEach(leaveWord);
  };
  const rest = () => inPortions(ids.slice(AT_ONCE), leaveWord, (turn) => context.transaction(turn));
  return { leave, rest, text: whatsappIntegrationId ? "" : (content ?? "") };
}

/** Text for the user's own WhatsApp, where he chooses the recipient. */
export const chatText = async (context: Context, documents: SentDocuments, recipients: Recipients): Promise<string> =>
  leaveTogether(context, [
    await byWhatsApp(context, documents, { ...recipients, whatsappNumero: "", whatsappIntegrationId: "" }),
  ]);

export function demandRecipient({ email = "", whatsappNumero = "" }: Recipients): void {
  if (!email && !whatsappNumero) throw invalid("Informe o e-mail ou o WhatsApp do destinatário.", "email");
  if (email && !isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
}

/** Who sends notes elsewhere may take them along. Who sends each customer his own does not, however many they are in a week. */
export function countSent(
  context: Context,
  notes: readonly { id?: string }[],
  customerId: string | undefined,
  { email = "", whatsappNumero = "" }: Recipients,
): void {
  const customer = customerId ? context.records(PersonSchema).find(customerId) : undefined;
  const isOwn =
    customer &&
    (email || whatsappNumero) &&
    (!email || hasAddress(customer, "email", email)) &&
    (!whatsappNumero || hasAddress(customer, "phone", whatsappNumero));
  if (!isOwn && !isAccountants(context, email)) tellTakenAlong(context, "notes", notes);
}

/** Sends documents to the given recipients. Without an account for WhatsApp, answers the text for the user's own. */
export async function sendDocuments(
  context: Context,
  documents: SentDocuments,
  recipients: Recipients,
): Promise<string> {
  demandRecipient(recipients);
  const customer = { id: documents.customerId, nome: documents.customer };
  demandOwnAddress(context, customer, "email", recipients.email);
  demandOwnAddress(context, customer, "phone", recipients.whatsappNumero);
  return leaveTogether(context, [
    ...(recipients.email ? [await byMail(context, documents, recipients)] : []),
    ...(recipients.whatsappNumero ? [await byWhatsApp(context, documents, recipients)] : []),
  ]);
}
