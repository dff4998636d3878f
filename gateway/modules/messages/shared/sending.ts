/**
 * Plays the outside channels. What is sent stands in the outbox page at once; its states follow as time goes by, and
 * some messages are refused, as they are in life.
 */
import { MessageSchema, type ChannelJson, type MessageJson, type StatusJson, type TrackingEventJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { formatPhone } from "../../../../src/core/format/text.ts";
import { isOperational } from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import { isEmailAddress, isMobileNumber, phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import { plainTextOf } from "../../../../src/modules/messages/shared/plainText.ts";
import { channels, SYSTEM_SENDER } from "../../../../src/modules/messages/shared/vocabulary.ts";
import type { Context } from "../../../core/context.ts";
import { makeDice, type Dice } from "../../../core/samples/dice.ts";
import { invalid } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { sendMail, type Mail, type MailFile } from "../../../core/outbox.ts";
import { newId } from "../../../core/records.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** What is still to happen to a message, in its order. */
const COURSE = "gateway.MessageCourse";

const phoneChannels: ChannelJson[] = ["CHANNEL_WHATSAPP", "CHANNEL_WHATSAPP_OFFICIAL", "CHANNEL_SMS"];

export const isWorking = (account: IntegrationJson): boolean => isOperational(account);

/** The account that a message names, else the company's own for the channel. */
function accountFor(context: Context, channel: ChannelJson, id = ""): IntegrationJson {
  const name = channels[channel]?.text ?? "mensagens";
  if (channel === "CHANNEL_EMAIL" && id === SYSTEM_SENDER.id) return { ...SYSTEM_SENDER };
  const accounts = context.records(IntegrationSchema).list().filter((account) => account.channel === channel);
  if (id) {
    const account = accounts.find((candidate) => candidate.id === id);
    if (!account) throw invalid(`A conta de envio escolhida não envia ${name}, ou não existe mais.`, "integrationId");
    if (!isWorking(account)) throw invalid(`A conta de envio "${account.name}" está desconectada.`, "integrationId");
    return account;
  }
  const working = accounts.filter(isWorking);
  const account = working.find(({ isDefault }) => isDefault) ?? working[0];
  if (account) return account;
  if (channel === "CHANNEL_EMAIL") return { ...SYSTEM_SENDER };
  throw invalid(`Nenhuma conta de envio de ${name} está conectada.`, "integrationId");
}

/** Both kinds of WhatsApp go by one name where people choose an account; the account tells which one it is. */
export const whatsAppOf = (context: Context, integrationId = ""): ChannelJson =>
  context.records(IntegrationSchema).find(integrationId)?.channel === "CHANNEL_WHATSAPP_OFFICIAL"
    ? "CHANNEL_WHATSAPP_OFFICIAL"
    : "CHANNEL_WHATSAPP";

const excuses: Partial<Record<ChannelJson, string[]>> = {
  CHANNEL_EMAIL: ["Caixa de entrada cheia.", "Recusada como spam."],
  CHANNEL_SMS: ["Aparelho fora de alcance."],
};

/** Why no message of the channel reaches this address, or nothing. */
function unreachable(channel: ChannelJson, address: string): string | undefined {
  if (channel === "CHANNEL_EMAIL") return isEmailAddress(address) ? undefined : "Este e-mail não existe.";
  if (!phoneChannels.includes(channel) || isMobileNumber(address)) return undefined;
  return channel === "CHANNEL_SMS" ? "Número não recebe SMS." : "Número sem WhatsApp.";
}

const refusal = (channel: ChannelJson, dice: Dice): string | undefined =>
  dice.chance(0.04) ? dice.pick(excuses[channel] ?? ["Bloqueada pelo destinatário."]) : undefined;

/** What happens to a message, each step some time after the one before. */
function courseOf({ channel = "CHANNEL_UNSPECIFIED", content = "", participantIds = [] }: MessageJson, from: number): TrackingEventJson[] {
  const recipient = participantIds.join(", ");
  const dice = makeDice(recipient + content);
  const reason = participantIds.map((address) => unreachable(channel, address)).find(Boolean) ?? refusal(channel, dice);
  let time = from;
  const event = (type: TrackingEventJson["type"], least: number, most: number, members: TrackingEventJson = {}): TrackingEventJson => {
    time += dice.between(least, most);
    return { type, occurredAt: new Date(time).toISOString(), source: "provider", recipient, externalEventId: newId(), ...members };
  };
  if (reason) return [event("TRACKING_EVENT_TYPE_FAILED", SECOND, 3 * SECOND, { detail: reason })];
  const events = [event("TRACKING_EVENT_TYPE_SENT", SECOND, 2 * SECOND)];
  if (dice.chance(0.95)) events.push(event("TRACKING_EVENT_TYPE_DELIVERED", SECOND, 6 * SECOND));
  // A text message does not tell that it was read.
  if (events.length > 1 && channel !== "CHANNEL_SMS" && dice.chance(0.7)) {
    events.push(event("TRACKING_EVENT_TYPE_READ", 5 * SECOND, 20 * MINUTE));
    const [url] = /https?:\/\/[^\s"<]+/.exec(content) ?? [];
    if (url && dice.chance(0.4)) events.push(event("TRACKING_EVENT_TYPE_CLICKED", 5 * SECOND, 2 * MINUTE, { url }));
  }
  return events;
}

const statusAfter: Partial<Record<NonNullable<TrackingEventJson["type"]>, StatusJson>> = {
  TRACKING_EVENT_TYPE_SENT: "STATUS_SENT",
  TRACKING_EVENT_TYPE_DELIVERED: "STATUS_DELIVERED",
  TRACKING_EVENT_TYPE_READ: "STATUS_READ",
  TRACKING_EVENT_TYPE_CLICKED: "STATUS_READ",
  TRACKING_EVENT_TYPE_FAILED: "STATUS_FAILED",
};

/** Brings the messages of the company to where they would be by now. */
export function followUp({ store, orgId }: Context): void {
  const now = new Date().toISOString();
  const isDue = ({ occurredAt = "" }: TrackingEventJson) => occurredAt <= now;
  const courses = store.list(COURSE, orgId).filter(({ data }) => isDue((data.events as TrackingEventJson[])[0]));
  if (courses.length === 0) return;
  store.transaction(() => {
    for (const { id, data } of courses) {
      const events = data.events as TrackingEventJson[];
      const due = events.filter(isDue);
      const entry = store.get(MessageSchema.typeName, orgId, id);
      if (entry) {
        const message = entry.data as MessageJson;
        const last = due.at(-1)!;
        const changed: MessageJson = {
          ...message,
          status: statusAfter[last.type!],
          trackingEvents: [...(message.trackingEvents ?? []), ...due],
          updatedAt: last.occurredAt,
        };
        // No version of its history: the record did not change by anybody's hand.
        store.put(MessageSchema.typeName, orgId, { ...entry, data: changed as JsonObject });
      }
      if (due.length === events.length) store.remove(COURSE, orgId, id);
      else store.put(COURSE, orgId, { id, data: { events: events.slice(due.length) as JsonObject[] } });
    }
  });
}

const orUsual = <Code extends string>(code: Code | undefined, usual: Code): Code => (!code || code.endsWith("_UNSPECIFIED") ? usual : code);

/** Accepts messages for sending. `from` is when their way begins: now, or earlier for sample data. */
export function accept(context: Context, messages: MessageJson[], from = Date.now()): MessageJson[] {
  const records = context.records(MessageSchema);
  return context.transaction(() =>
    messages.map((message) => {
      const { channel = "CHANNEL_UNSPECIFIED", participantIds = [] } = message;
      if (!channels[channel]) throw invalid("A mensagem não diz por qual canal vai.", "channel");
      // What is posted on a profile has no recipient.
      if (participantIds.length === 0 && channel !== "CHANNEL_X") throw invalid("A mensagem não tem destinatário.", "participantIds");
      const account = accountFor(context, channel, message.integrationId);
      const queued: MessageJson = {
        ...message,
        type: orUsual(message.type, "MESSAGE_TYPE_MESSAGE"),
        priority: orUsual(message.priority, "PRIORITY_MEDIUM"),
        status: "STATUS_PENDING",
        integrationId: account.id,
        integrationName: account.name,
        externalMessageId: newId(),
        trackingEvents: [],
      };
      const known = message.id && records.find(message.id);
      const stored = known ? records.update(message.id!, queued) : records.create(queued);
      const events = courseOf(stored, from);
      context.store.put(COURSE, context.orgId, { id: stored.id!, data: { events: events as JsonObject[] } });
      return stored;
    }),
  );
}

/** What stands below a message's own text, such as the way out of mailings. */
type Foot = (message: MessageJson) => Mail["action"];

function show(context: Context, messages: MessageJson[], footOf: Foot = () => undefined, files?: MailFile[]): void {
  const mails = messages.map((message) => {
    const { channel, participantIds = [], title = "", content = "" } = message;
    const isMail = channel === "CHANNEL_EMAIL";
    const to = participantIds.map((address) => (isMail ? address : formatPhone(phoneDigits(address)) || address)).join(", ");
    const body = isMail ? { subject: title, text: plainTextOf(content), html: content } : { subject: "", text: content };
    return { channel: channels[channel!]?.text, to, ...body, action: footOf(message), ...(isMail && files && { files }) };
  });
  sendMail(context, ...mails);
}

/** Accepts messages for sending, and shows them in the outbox page. Files go with e-mails. */
export function send(context: Context, messages: MessageJson[], footOf?: Foot, files?: MailFile[]): MessageJson[] {
  const sent = accept(context, messages);
  show(context, sent, footOf, files);
  return sent;
}

/** Sends a message that leaves no record, and says at once why it cannot go. */
export function sendTest(context: Context, { channel = "CHANNEL_UNSPECIFIED", ...message }: MessageJson): void {
  accountFor(context, channel, message.integrationId);
  const reason = unreachable(channel, message.participantIds?.[0] ?? "");
  if (reason) throw invalid(reason, "to");
  show(context, [{ channel, ...message }]);
}
