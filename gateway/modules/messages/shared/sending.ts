/**
 * Simulates the channels: sent messages appear in the outbox page, and change their status over time; some are refused, as
 * in real life.
 */
import { setTimeout as pause } from "node:timers/promises";
import {
  MessageCourseSchema,
  WaitingMessageSchema,
  type MessageCourseJson,
  type WaitingMessageJson,
} from "#schema/apps/message/course_pb.js";
import {
  MessageSchema,
  type ChannelJson,
  type MessageJson,
  type StatusJson,
  type TrackingEventJson,
} from "#schema/apps/message/message_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { formatPhone } from "../../../../src/core/format/text.ts";
import { isOperational } from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import { usualPace } from "../../../../src/modules/integrations/shared/phoneState.ts";
import { isEmailAddress, isMobileNumber, phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import { plainTextOf } from "../../../../src/modules/messages/shared/plainText.ts";
import { channels, SYSTEM_SENDER } from "../../../../src/modules/messages/shared/vocabulary.ts";
import { makeDice, type Dice } from "../../../core/samples/dice.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { sendMail, type Mail, type MailFile } from "../../../core/outbox.ts";
import { escapeHtml, publicAddress } from "../../../core/pages.ts";
import { followRecords, newId } from "../../../core/records.ts";
import { everyMinute, forEachCompany } from "../../../core/starting.ts";
import type { StoredQuery } from "../../../core/query.ts";
import { Context } from "../../../core/context.ts";
import type { Store } from "../../../core/store.ts";
import { withCountedLinks } from "./clicks.ts";
import { withAnchors } from "./links.ts";
import { isWindowOpen } from "./lastWord.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** Kind of record with the coming events of each message; after a campaign there are tens of thousands. */
const COURSE = MessageCourseSchema.typeName;
const follow = ({ store, orgId }: Context, id: string, events: readonly TrackingEventJson[]) =>
  store.put(COURSE, orgId, { id, data: { nextAt: events[0]!.occurredAt, events } as unknown as JsonObject });
/** The upper bound for events that are due now. */
const until = (now: number) => new Date(now + 1).toISOString();

const phoneChannels: ChannelJson[] = ["CHANNEL_WHATSAPP", "CHANNEL_WHATSAPP_OFFICIAL", "CHANNEL_SMS"];

export const isWorking = (account: IntegrationJson): boolean => isOperational(account);

/** The account of a message, else the company's default for the channel. */
function accountFor(context: Context, channel: ChannelJson, id = ""): IntegrationJson {
  const name = channels[channel]?.text ?? "mensagens";
  if (channel === "CHANNEL_EMAIL" && id === SYSTEM_SENDER.id) return { ...SYSTEM_SENDER };
  const accounts = context
    .records(IntegrationSchema)
    .list()
    .filter((account) => account.channel === channel);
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

/** The WhatsApp channel of an account, official or not; users choose between accounts only. */
export const whatsAppOf = (context: Context, integrationId = ""): ChannelJson =>
  context.records(IntegrationSchema).find(integrationId)?.channel === "CHANNEL_WHATSAPP_OFFICIAL"
    ? "CHANNEL_WHATSAPP_OFFICIAL"
    : "CHANNEL_WHATSAPP";

/** Whether the company can send by the channel, or by the given account. */
export const hasAccount = (context: Context, channel: ChannelJson, id = ""): boolean =>
  context
    .records(IntegrationSchema)
    .list()
    .some((account) => isWorking(account) && (id ? account.id === id : account.channel === channel));

/** The WhatsApp channel for what the system sends by itself: without a chosen account, the official one if no other is connected. */
export function automaticWhatsApp(context: Context, integrationId = ""): ChannelJson {
  if (integrationId) return whatsAppOf(context, integrationId);
  return !hasAccount(context, "CHANNEL_WHATSAPP") && hasAccount(context, "CHANNEL_WHATSAPP_OFFICIAL")
    ? "CHANNEL_WHATSAPP_OFFICIAL"
    : "CHANNEL_WHATSAPP";
}

const channelsByName: Record<string, ChannelJson> = { email: "CHANNEL_EMAIL", sms: "CHANNEL_SMS" };

/** The channel for the word that users choose: "email", "sms" or "whatsapp". */
export const channelNamed = (context: Context, name: string, integrationId = ""): ChannelJson | undefined =>
  name === "whatsapp" ? whatsAppOf(context, integrationId) : channelsByName[name];

/** The channel for the same word in messages that the system sends by itself. */
export const automaticChannel = (context: Context, name: string): ChannelJson | undefined =>
  name === "whatsapp" ? automaticWhatsApp(context) : channelsByName[name];

const excuses: Partial<Record<ChannelJson, string[]>> = {
  CHANNEL_EMAIL: ["Caixa de entrada cheia.", "Recusada como spam."],
  CHANNEL_SMS: ["Aparelho fora de alcance."],
};

/** Why the address cannot be reached by the channel, or nothing. */
function unreachable(channel: ChannelJson, address: string): string | undefined {
  if (channel === "CHANNEL_EMAIL") return isEmailAddress(address) ? undefined : "Este e-mail não existe.";
  if (!phoneChannels.includes(channel) || isMobileNumber(address)) return undefined;
  return channel === "CHANNEL_SMS" ? "Número não recebe SMS." : "Número sem WhatsApp.";
}

const refusal = (channel: ChannelJson, dice: Dice): string | undefined =>
  dice.chance(0.04) ? dice.pick(excuses[channel] ?? ["Bloqueada pelo destinatário."]) : undefined;

/** Test addresses whose recipients behave as named, within seconds; all others act at random. */
const characters: Record<string, { refuses?: true; opens?: true; clicks?: true }> = {
  "abre.example": { opens: true },
  "clica.example": { opens: true, clicks: true },
  "recusa.example": { refuses: true },
  "quieto.example": {},
};

/** Refuses free text by official WhatsApp to contacts who have not written within 24 hours. */
function unaskedFor(
  context: Context,
  { type, channel, integrationId = "", participantIds = [] }: MessageJson,
): string | undefined {
  if (type !== "MESSAGE_TYPE_CAMPAIGN" || channel !== "CHANNEL_WHATSAPP_OFFICIAL") return undefined;
  return participantIds.some((address) => !isWindowOpen(context, integrationId, address))
    ? OFFICIAL_REFUSAL
    : undefined;
}
export const OFFICIAL_REFUSAL = "Sem conversa nas últimas 24 horas: por aqui só saem modelos aprovados.";

/** Refuses words of one's own to whom Meta lets only approved templates through: they would count as sent, and reach nobody. */
export function demandWindow(context: Context, integrationId = "", address = ""): void {
  const isOfficial = whatsAppOf(context, integrationId) === "CHANNEL_WHATSAPP_OFFICIAL";
  if (isOfficial && !isWindowOpen(context, integrationId, address)) throw invalid(OFFICIAL_REFUSAL, "integrationId");
}

/** Makes the coming events of a message, with the time between them. */
function courseOf(
  { channel = "CHANNEL_UNSPECIFIED", content = "", participantIds = [] }: MessageJson,
  from: number,
  unasked?: string,
): TrackingEventJson[] {
  const recipient = participantIds.join(", ");
  const dice = makeDice(recipient + content.slice(0, 500));
  const character = characters[participantIds[0]?.split("@")[1]?.toLowerCase() ?? ""];
  const excuse = character ? character.refuses && "Esta caixa postal não aceita mensagens." : refusal(channel, dice);
  const reason = participantIds.map((address) => unreachable(channel, address)).find(Boolean) || unasked || excuse;
  let time = from;
  const event = (
    type: TrackingEventJson["type"],
    least: number,
    most: number,
    members: TrackingEventJson = {},
  ): TrackingEventJson => {
    time += dice.between(least, most);
    return {
      type,
      occurredAt: new Date(time).toISOString(),
      source: "provider",
      recipient,
      externalEventId: newId(),
      ...members,
    };
  };
  if (reason) return [event("TRACKING_EVENT_TYPE_FAILED", SECOND, 3 * SECOND, { detail: reason })];
  const events = [event("TRACKING_EVENT_TYPE_SENT", SECOND, 2 * SECOND)];
  const [url] = /https?:\/\/[^\s"<]+/.exec(content) ?? [];
  if (character) {
    events.push(event("TRACKING_EVENT_TYPE_DELIVERED", SECOND, 2 * SECOND));
    if (character.opens) events.push(event("TRACKING_EVENT_TYPE_READ", SECOND, 2 * SECOND));
    if (character.clicks)
      events.push(event("TRACKING_EVENT_TYPE_CLICKED", SECOND, 2 * SECOND, { url: url?.replaceAll("&amp;", "&") }));
    return events;
  }
  if (dice.chance(0.95)) events.push(event("TRACKING_EVENT_TYPE_DELIVERED", SECOND, 6 * SECOND));
  // SMS has no read receipts.
  if (events.length > 1 && channel !== "CHANNEL_SMS" && dice.chance(0.7)) {
    events.push(event("TRACKING_EVENT_TYPE_READ", 5 * SECOND, 20 * MINUTE));
    if (url && dice.chance(0.4))
      events.push(event("TRACKING_EVENT_TYPE_CLICKED", 5 * SECOND, 2 * MINUTE, { url: url.replaceAll("&amp;", "&") }));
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

/** News about a message: `left` if it was just sent, else the events that happened to it. */
export type MessageNews = { message: MessageJson; left?: true; events?: readonly TrackingEventJson[] };
type NewsFollower = (context: Context, news: readonly MessageNews[]) => void;
const newsFollowers: NewsFollower[] = [];

/** Registers a function that gets news of messages, each once, in the transaction that stores it. */
export const followMessages = (follower: NewsFollower): void => void newsFollowers.push(follower);
const tell = (context: Context, news: readonly MessageNews[]) =>
  void (news.length && newsFollowers.forEach((follow) => follow(context, news)));

/** Most events processed at once, so that other calls need not wait; the rest follows in the background. */
const MOST_COURSES = 50;
/** Pause between these batches in milliseconds, for other calls. */
const REST = 30;
const following = new WeakMap<Store, Set<string>>();

async function followRest(context: Context): Promise<void> {
  const { store, orgId } = context;
  const companies = following.get(store) ?? new Set();
  if (store.readOnly || companies.has(orgId)) return;
  following.set(store, companies.add(orgId));
  try {
    do await pause(REST);
    while (store.isOpen && followUp(context) === MOST_COURSES);
  } catch (error) {
    if (store.isOpen) console.error(error);
  } finally {
    companies.delete(orgId);
  }
}

/** Processes due events of the company's messages; answers how many messages were changed. */
export function followUp(context: Context): number {
  letGo(context);
  const { store, orgId } = context;
  const now = new Date().toISOString();
  const isDue = ({ occurredAt = "" }: TrackingEventJson) => occurredAt <= now;
  const due = {
    conditions: [{ fieldName: "nextAt", operator: "LT" as const, value: until(Date.parse(now)) }],
    orderBy: [{ fieldName: "nextAt" }],
    limit: MOST_COURSES,
  };
  const courses = [...store.entries(MessageCourseSchema, orgId, due)];
  if (courses.length === 0) return 0;
  const news: MessageNews[] = [];
  store.transaction(() => {
    for (const { id, data } of courses) {
      const { events = [] } = data as MessageCourseJson;
      const due = events.filter(isDue);
      const entry = store.get(MessageSchema.typeName, orgId, id);
      const message = (entry?.data ?? {}) as MessageJson;
      // A clicked message must have arrived.
      const told =
        message.status === "STATUS_READ" ? due.filter(({ type }) => type !== "TRACKING_EVENT_TYPE_FAILED") : due;
      const last = told.at(-1);
      if (entry && last) {
        const changed: MessageJson = {
          ...message,
          // Keep "read" if a click has shown that already.
          status: message.status === "STATUS_READ" ? message.status : statusAfter[last.type!],
          trackingEvents: [...(message.trackingEvents ?? []), ...told],
          updatedAt: last.occurredAt,
        };
        // Write without a version, since no user has changed the message.
        store.put(MessageSchema.typeName, orgId, { ...entry, data: changed as JsonObject });
        news.push({ message: changed, events: told });
      }
      if (due.length === events.length) store.remove(COURSE, orgId, id);
      else follow(context, id, events.slice(due.length));
    }
    tell(context, news);
  });
  if (courses.length === MOST_COURSES) void followRest(new Context(store, { orgId }));
  return courses.length;
}

/** Most events stored for a message, since some programs open its links again and again. */
const MOST_EVENTS = 100;

/** Notes a click on a link, which also marks the message as read. */
export function noteClick(context: Context, id: string, url: string): void {
  const { store, orgId } = context;
  store.transaction(() => {
    const entry = store.get(MessageSchema.typeName, orgId, id);
    const { trackingEvents = [], channel, participantIds = [], ...message } = (entry?.data ?? {}) as MessageJson;
    if (!entry || trackingEvents.length >= MOST_EVENTS) return;
    const occurredAt = new Date().toISOString();
    const isFirstSign =
      channel !== "CHANNEL_SMS" && !trackingEvents.some(({ type }) => type === "TRACKING_EVENT_TYPE_READ");
    const event = { occurredAt, source: "link", recipient: participantIds.join(", ") };
    const events: TrackingEventJson[] = [
      ...(isFirstSign ? [{ ...event, type: "TRACKING_EVENT_TYPE_READ" } as const] : []),
      { ...event, type: "TRACKING_EVENT_TYPE_CLICKED", url },
    ];
    const changed: MessageJson = {
      ...message,
      channel,
      participantIds,
      status: "STATUS_READ",
      trackingEvents: [...trackingEvents, ...events],
      updatedAt: occurredAt,
    };
    store.put(MessageSchema.typeName, orgId, { ...entry, data: changed as JsonObject });
    tell(context, [{ message: changed, events }]);
  });
}

const orUsual = <Code extends string>(code: Code | undefined, usual: Code): Code =>
  !code || code.endsWith("_UNSPECIFIED") ? usual : code;

/** Schedules the coming events of a sent message. */
const setOut = (context: Context, message: MessageJson, from: number): void =>
  follow(context, message.id!, courseOf(message, from, unaskedFor(context, message)));

/** Stores messages for sending. `from` is the time of sending: now, or earlier for sample data. "later": they wait in the queue. */
export function accept(context: Context, messages: MessageJson[], from: number | "later" = Date.now()): MessageJson[] {
  const records = context.records(MessageSchema);
  return context.transaction(() =>
    messages.map((message) => {
      const { channel = "CHANNEL_UNSPECIFIED", participantIds = [] } = message;
      if (!channels[channel]) throw invalid("A mensagem não diz por qual canal vai.", "channel");
      // Posts on a profile have no recipient.
      if (participantIds.length === 0 && channel !== "CHANNEL_X")
        throw invalid("A mensagem não tem destinatário.", "participantIds");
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
      if (from !== "later") setOut(context, stored, from);
      return stored;
    }),
  );
}

/** Makes the footer of a message, such as the link for unsubscribing. */
type Foot = (message: MessageJson) => Mail["action"];

/** Mark of an unsubscribe link within the text; the footer then has none. */
const OWN_WAY_OUT = /\sdata-link="unsubscribe"/i;

function withWayOut(html: string, action: Mail["action"]): Pick<Mail, "html" | "action"> {
  if (!action) return { html, action };
  const address = escapeHtml(publicAddress(action.path));
  let isOwn = false;
  const changed = withAnchors(html, (tag) => {
    if (!OWN_WAY_OUT.test(tag)) return tag;
    isOwn = true;
    return tag.replace(/\shref="[^"]*"/gi, "").replace(/^<a\b/i, () => `<a href="${address}"`);
  });
  return isOwn ? { html: changed } : { html, action };
}

/** The sender of an e-mail: its account, with the name chosen by the author. */
function envelopeOf({ integrationId, integrationName = "", customFields = {} }: MessageJson): Partial<Mail> {
  const plain = (text = "") => text.replace(/[\s<>"]+/g, " ").trim();
  const account = integrationId === SYSTEM_SENDER.id ? "" : plain(integrationName);
  const from = [plain(customFields.senderName), account && `<${account}>`].filter(Boolean).join(" ");
  const replyTo = customFields.replyTo?.trim() ?? "";
  return { ...(from && { from }), ...(isEmailAddress(replyTo) && { replyTo }) };
}

function show(context: Context, messages: MessageJson[], footOf: Foot = () => undefined, files?: MailFile[]): void {
  const mails = messages.map((message) => {
    const { channel, participantIds = [], title = "" } = message;
    const content = withCountedLinks(context, message);
    const isMail = channel === "CHANNEL_EMAIL";
    const to = participantIds
      .map((address) => (isMail ? address : formatPhone(phoneDigits(address)) || address))
      .join(", ");
    const action = footOf(message);
    const body = isMail
      ? {
          subject: title,
          text: plainTextOf(message.content ?? ""),
          ...envelopeOf(message),
          ...withWayOut(content, action),
        }
      : { subject: "", text: content, action };
    return { channel: channels[channel!]?.text, to, ...body, ...(isMail && files && { files }) };
  });
  sendMail(context, ...mails);
}

/** Sends messages, which appear in the outbox page. Files are attached to e-mails only. */
export function send(context: Context, messages: MessageJson[], footOf?: Foot, files?: MailFile[]): MessageJson[] {
  const sent = accept(context, messages);
  show(context, sent, footOf, files);
  return sent;
}

// --- Bulk messages by WhatsApp: an account that sends hundreds at once is blocked

const QUEUE = WaitingMessageSchema.typeName;
const PACE = "gateway.MessagePace";
/** Hours between which bulk messages are sent; the rest waits until the next morning. */
const MORNING = 8;
const EVENING = 20;

const morningAfter = (time: Date, days: number) =>
  new Date(time.getFullYear(), time.getMonth(), time.getDate() + days, MORNING);
/** The given time, or the next morning if it is at night. */
const byDay = (time: Date): Date =>
  time.getHours() < MORNING ? morningAfter(time, 0) : time.getHours() >= EVENING ? morningAfter(time, 1) : time;

/** The given time, or eight o'clock where people still sleep: a day that was chosen without a time begins at midnight. */
export const afterDawn = (time: Date): Date => (time.getHours() < MORNING ? morningAfter(time, 0) : time);

interface Waiting {
  at: number;
  account: string;
  action?: Mail["action"];
  /** The message became due while the account was offline. */
  isHeld?: true;
  isForMany?: boolean;
}

/** Number of messages sent by the account on its last day of sending. */
interface Pace {
  last: number;
  count: number;
}

const wait = ({ store, orgId }: Context, id: string, { at, account, action, isHeld, isForMany }: Waiting): void => {
  const waiting: WaitingMessageJson = {
    leavesAt: new Date(at).toISOString(),
    integrationId: account,
    footText: action?.text,
    footPath: action?.path,
    isHeld,
    isForMany,
  };
  store.put(QUEUE, orgId, { id, data: waiting as JsonObject });
};

function waitingOf({ store, orgId }: Context, query: StoredQuery = {}): (Waiting & { id: string })[] {
  return [...store.entries(WaitingMessageSchema, orgId, query)].map(({ id, data }) => {
    const {
      leavesAt = "",
      integrationId = "",
      footText = "",
      footPath,
      isHeld,
      isForMany,
    } = data as WaitingMessageJson;
    return {
      id,
      at: Date.parse(leavesAt),
      account: integrationId,
      ...(footPath && { action: { text: footText, path: footPath } }),
      ...(isHeld && { isHeld }),
      ...(isForMany && { isForMany }),
    };
  });
}

const paceOf = ({ store, orgId }: Context, account: string): Pace =>
  (store.get(PACE, orgId, account)?.data as unknown as Pace | undefined) ?? { last: 0, count: 0 };

/**
 * Generates the sending times of an account's next messages (rate limit): after those in the queue, or for all of them if
 * `anew`. A single message to one customer need not wait for the morning, unless others are queued before it.
 */
function turnsOf(
  context: Context,
  { id = "", providerInfo }: IntegrationJson,
  anew = false,
): (isForMany: boolean) => number {
  const { dailySendLimit, sendDelayMinSeconds, sendDelayMaxSeconds } = providerInfo?.configWhatsapp ?? {};
  const most = dailySendLimit || usualPace.dailySendLimit;
  const least = sendDelayMinSeconds || usualPace.sendDelayMinSeconds;
  const longest = sendDelayMaxSeconds || usualPace.sendDelayMaxSeconds;
  const { last: left, count } = paceOf(context, id);
  const [latest] = waitingOf(context, {
    match: { integrationId: id },
    orderBy: [{ fieldName: "leavesAt", direction: "DESC" }],
    limit: 1,
  });
  let last = anew ? left : Math.max(left, latest?.at ?? 0);
  // New messages come after all queued ones, so only the last day can be full.
  const first = new Date(Math.max(last, Date.now()));
  const dawn = new Date(first.getFullYear(), first.getMonth(), first.getDate()).toISOString();
  const counts = new Map([[dayOf(new Date(left)), count]]);
  const add = (time: number, more = 1) =>
    counts.set(dayOf(new Date(time)), (counts.get(dayOf(new Date(time))) ?? 0) + more);
  if (!anew)
    add(
      first.getTime(),
      context.store.countMatches(WaitingMessageSchema, context.orgId, {
        match: { integrationId: id },
        conditions: [{ fieldName: "leavesAt", operator: "GTE", value: dawn }],
      }),
    );
  return (isForMany) => {
    const gap = (least + Math.random() * Math.max(0, longest - least)) * SECOND;
    const now = Date.now();
    const next = Math.max(now, last ? last + gap : 0);
    let time = isForMany || next > now ? byDay(new Date(next)) : new Date(next);
    while ((counts.get(dayOf(time)) ?? 0) >= most) time = morningAfter(time, 1);
    last = time.getTime();
    add(last);
    return last;
  };
}

/** The time at which the last of so many messages would be sent, if they were queued now. */
export function lastTurn(context: Context, integrationId: string, count: number): string {
  const account = context.records(IntegrationSchema).find(integrationId);
  if (!account || count < 1) return "";
  const turn = turnsOf(context, account);
  let last = 0;
  for (let index = 0; index < count; index++) last = turn(true);
  return new Date(last).toISOString();
}

/**
 * What is meant for one customer, such as a link to pay, doesn't wait behind a mailing that takes days: it takes the turn of its
 * next message, which goes last. Turns that have passed while nothing could leave are planned anew.
 */
function turnBefore(context: Context, account: string, last: number): number {
  const [next] = waitingOf(context, {
    match: { integrationId: account, isForMany: true },
    conditions: [{ fieldName: "leavesAt", operator: "GTE", value: new Date().toISOString() }],
    orderBy: [{ fieldName: "leavesAt" }],
    limit: 1,
  });
  if (!next || next.at >= last) return last;
  wait(context, next.id, { ...next, at: last });
  return next.at;
}

/** Sends charges and campaigns: by WhatsApp at the account's rate limit, the first message at once. Files are attached to e-mails only. */
export function sendInTurn(
  context: Context,
  messages: MessageJson[],
  footOf: Foot = () => undefined,
  files?: MailFile[],
): MessageJson[] {
  return context.transaction(() => {
    const turns = new Map<string, (isForMany: boolean) => number>();
    const atOnce: MessageJson[] = [];
    const sent = messages.map((message) => {
      const { channel = "CHANNEL_UNSPECIFIED" } = message;
      const isPaced = channel === "CHANNEL_WHATSAPP" || channel === "CHANNEL_WHATSAPP_OFFICIAL";
      const account = isPaced ? accountFor(context, channel, message.integrationId) : undefined;
      if (account && !turns.has(account.id!)) turns.set(account.id!, turnsOf(context, account));
      const now = Date.now();
      const isForMany = message.type === "MESSAGE_TYPE_CAMPAIGN";
      const turn = account ? turns.get(account.id!)!(isForMany) : now;
      const at = account && turn > now && !isForMany ? turnBefore(context, account.id!, turn) : turn;
      const [stored] = accept(context, [message], at <= now ? at : "later");
      if (at <= now) atOnce.push(stored);
      else wait(context, stored.id!, { at, account: account!.id!, action: footOf(stored), isForMany });
      if (account && at <= now) hasLeft(context, account.id!, at);
      return stored;
    });
    if (atOnce.length) show(context, atOnce, footOf, files);
    tell(
      context,
      atOnce.map((message) => ({ message, left: true })),
    );
    return sent;
  });
}

function hasLeft(context: Context, account: string, at: number): void {
  const { last, count } = paceOf(context, account);
  const isSameDay = dayOf(new Date(last)) === dayOf(new Date(at));
  context.store.put(PACE, context.orgId, { id: account, data: { last: at, count: isSameDay ? count + 1 : 1 } });
}

/** Checks a queued message again before it is sent; answers why it must not be, such as for a charge paid meanwhile. */
type Second = (context: Context, message: MessageJson) => string | undefined;
const secondLooks: Second[] = [];
export const lookAgain = (look: Second): void => void secondLooks.push(look);

/** One message that can't be checked, such as for a criterion whose field is gone, holds up no others. */
function whyNotNow(context: Context, message: MessageJson): string | undefined {
  try {
    return secondLooks.map((look) => look(context, message)).find(Boolean);
  } catch (failure) {
    if (failure instanceof Refusal) return failure.message;
    throw failure;
  }
}

/** Marks a queued message as not sent, with the reason. */
function keepBack(context: Context, id: string, reason: string): void {
  const { store, orgId } = context;
  store.remove(QUEUE, orgId, id);
  store.remove(COURSE, orgId, id);
  const entry = store.get(MessageSchema.typeName, orgId, id);
  if (!entry) return;
  const message = entry.data as MessageJson;
  const occurredAt = new Date().toISOString();
  const event: TrackingEventJson = {
    type: "TRACKING_EVENT_TYPE_FAILED",
    occurredAt,
    source: "queue",
    recipient: message.participantIds?.join(", "),
    detail: reason,
  };
  const changed: MessageJson = {
    ...message,
    status: "STATUS_FAILED",
    trackingEvents: [...(message.trackingEvents ?? []), event],
    updatedAt: occurredAt,
  };
  store.put(MessageSchema.typeName, orgId, { ...entry, data: changed as JsonObject });
  tell(context, [{ message: changed, events: [event] }]);
}

const clock = new Intl.DateTimeFormat("pt-BR", {
  day: "2-digit",
  month: "2-digit",
  hour: "2-digit",
  minute: "2-digit",
});

/** Why the account's queue is not sent today, or nothing. */
export function whyWaiting(context: Context, account: string): string {
  const [next] = waitingOf(context, {
    match: { integrationId: account },
    orderBy: [{ fieldName: "leavesAt" }],
    limit: 1,
  });
  if (!next) return "";
  const sender = context.records(IntegrationSchema).find(account);
  if (sender && !isWorking(sender))
    return `A conta de envio "${sender.name}" está desconectada. O que falta sai quando ela voltar.`;
  const now = new Date();
  const isNight = +byDay(now) > +now;
  if (next.at <= +now || (!isNight && dayOf(new Date(next.at)) === dayOf(now))) return "";
  const { last, count } = paceOf(context, account);
  const most = sender?.providerInfo?.configWhatsapp?.dailySendLimit || usualPace.dailySendLimit;
  const why =
    count >= most && dayOf(new Date(last)) === dayOf(now)
      ? "A conta chegou ao limite do dia."
      : `Mensagens para muitos saem das ${MORNING}h às ${EVENING}h.`;
  return `${why} O restante sai a partir de ${clock.format(next.at)}.`;
}

/** Gets news of an account's queue. `messages`: ids of the waiting ones; `why`: what holds them back, empty once they go on. */
type QueueFollower = (context: Context, account: string, why: string, messages: readonly string[]) => void;
const queueFollowers: QueueFollower[] = [];
/** Registers a function that is called when an account's queue is held back or goes on; calls may repeat. */
export const followQueue = (follower: QueueFollower): void => void queueFollowers.push(follower);

function tellQueue(context: Context, account: string): void {
  const waiting = waitingOf(context, { match: { integrationId: account } }).map(({ id }) => id);
  if (!waiting.length) return;
  const why = whyWaiting(context, account);
  queueFollowers.forEach((follower) => follower(context, account, why, waiting));
}

const paceIn = ({ providerInfo }: IntegrationJson): string => {
  const { dailySendLimit, sendDelayMinSeconds, sendDelayMaxSeconds } = providerInfo?.configWhatsapp ?? {};
  return [dailySendLimit, sendDelayMinSeconds, sendDelayMaxSeconds].map(Number).join();
};

// A new pace also holds for what is waiting. Tell followers of that, and when an account goes offline or is back.
followRecords((store, { typeName }, { org, id, before }) => {
  if (typeName !== IntegrationSchema.typeName) return;
  const context = new Context(store, { orgId: org });
  const account = context.records(IntegrationSchema).find(id);
  if (account && before && paceIn(account) !== paceIn(before)) planAnew(context, account);
  tellQueue(context, id);
});

/** Reschedules messages that waited while the account was offline, at its rate limit instead of all at once, and mailings last. */
function planAnew(context: Context, account: IntegrationJson): void {
  const turn = turnsOf(context, account, true);
  const waiting = waitingOf(context, { match: { integrationId: account.id }, orderBy: [{ fieldName: "leavesAt" }] });
  const [forMany = [], forOne = []] = [true, false].map((is) => waiting.filter((one) => Boolean(one.isForMany) === is));
  for (const { id, ...one } of [...forOne, ...forMany])
    wait(context, id, { ...one, at: turn(true), isHeld: undefined });
}

const MOST_AT_ONCE = 10;

/** Sends queued messages that are due. */
function letGo(context: Context): void {
  const { store, orgId } = context;
  const now = Date.now();
  const dueNow = () =>
    waitingOf(context, {
      conditions: [{ fieldName: "leavesAt", operator: "LT", value: until(now) }],
      orderBy: [{ fieldName: "leavesAt" }],
    });
  const due = dueNow();
  if (!due.length) return;
  const accounts = new Map(
    context
      .records(IntegrationSchema)
      .list()
      .map((account) => [account.id, account]),
  );
  // What waited because the gateway was off doesn't leave at night, nor in a crowd.
  const isLate = ({ at }: Waiting) =>
    now - at > 10 * MINUTE && (+byDay(new Date(now)) > now || due.length > MOST_AT_ONCE);
  const isBack = (one: Waiting) =>
    (one.isHeld || isLate(one)) && accounts.has(one.account) && isWorking(accounts.get(one.account)!);
  const left: MessageNews[] = [];
  store.transaction(() => {
    const changed = new Set(due.filter(isBack).map(({ account }) => account));
    for (const account of changed) planAnew(context, accounts.get(account)!);
    for (const one of changed.size ? dueNow() : due) {
      const { id, at, account, action, isHeld } = one;
      const sender = accounts.get(account);
      if (!sender) {
        keepBack(context, id, "A conta de envio foi excluída.");
        continue;
      }
      if (!isWorking(sender)) {
        if (!isHeld) {
          wait(context, id, { ...one, isHeld: true });
          changed.add(account);
        }
        continue;
      }
      const entry = store.get(MessageSchema.typeName, orgId, id);
      const message = entry?.deletedAt ? undefined : (entry?.data as MessageJson | undefined);
      const reason = message ? whyNotNow(context, message) : "A mensagem foi excluída.";
      if (reason) {
        keepBack(context, id, reason);
        continue;
      }
      store.remove(QUEUE, orgId, id);
      hasLeft(context, account, at);
      setOut(context, { ...message!, id }, now);
      show(context, [message!], () => action);
      left.push({ message: message!, left: true });
    }
    tell(context, left);
    for (const account of changed) tellQueue(context, account);
  });
}

/** Cancels a queued message, and tells its followers. */
export function withdraw(context: Context, id: string, reason: string): void {
  context.transaction(() => {
    if (context.store.get(QUEUE, context.orgId, id)) keepBack(context, id, reason);
  });
}

type Stopper = (context: Context, account: string) => number;
const stoppers: Stopper[] = [];
/** Registers a function that stops a sender who is still queuing bulk messages; it answers how many will not follow. */
export const stopWithQueue = (stopper: Stopper): void => void stoppers.push(stopper);

/** Cancels queued messages of one account or document, and answers their number. */
export function clearQueue(context: Context, account = "", documentId = ""): number {
  // Send due messages first, so that only the others are cancelled.
  letGo(context);
  const { store, orgId } = context;
  const isMeant = (entry: Waiting & { id: string }) =>
    (!account || entry.account === account) &&
    (!documentId || store.get(MessageSchema.typeName, orgId, entry.id)?.data.documentId === documentId);
  return context.transaction(() => {
    const further = documentId ? 0 : stoppers.reduce((sum, stop) => sum + stop(context, account), 0);
    const waiting = waitingOf(context, account ? { match: { integrationId: account } } : {}).filter(isMeant);
    const by = context.caller.user?.name;
    for (const { id } of waiting) keepBack(context, id, by ? `Envio parado por ${by}.` : "Envio parado.");
    return waiting.length + further;
  });
}

everyMinute((store) => forEachCompany(store, letGo));

/** Sends a test message without storing it; refuses at once if it cannot be sent. */
export function sendTest(context: Context, { channel = "CHANNEL_UNSPECIFIED", ...message }: MessageJson): void {
  const { id: integrationId, name: integrationName } = accountFor(context, channel, message.integrationId);
  const reason = unreachable(channel, message.participantIds?.[0] ?? "");
  if (reason) throw invalid(reason, "to");
  show(context, [{ channel, ...message, integrationId, integrationName }]);
}
