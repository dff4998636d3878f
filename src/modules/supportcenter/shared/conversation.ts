/** How a conversation is shown: its days, ticks, names and people. */
import { LONG_WEEKDAYS } from "@/core/format/calendar";
import { initials } from "@/core/kit/media/picture";
import { formatDatetime } from "@/core/format/dates";
import type { SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { onlyNumber } from "@/core/format/text";
import type { CaseRow } from "./caseRow";
import { channelName as nameOfChannel, channelNumber, kindOfChannel, WEB_CHANNEL_TYPE } from "./channelKinds";
import type { ChatMessage } from "./chatMessage";
import { canEditAt } from "./editing";

/**
 * What grouping reads of a message. The time may stand under any of three names, and a message
 * without one is allowed.
 */
type Timed = {
  createdAt?: string;
  created_at?: string;
  timestamp?: string;
  senderId?: string;
  senderType?: string;
  isSystem?: boolean;
  isNote?: boolean;
  call?: unknown;
};

/**
 * The message with its own fields kept. Without a time the two short labels are "-" and the title
 * is empty.
 */
type DayMessage<Message> = Message & {
  createdAtLabel: string;
  createdAtDateLabel: string;
  createdAtTitle: string;
  continuacao: boolean;
};

/**
 * A run of neighbouring messages of one day. The dateKey is "" for messages without a time, and it
 * can recur if the messages are not in order of time.
 */
export interface DayGroup<Message> {
  dateKey: string;
  label: string;
  messages: DayMessage<Message>[];
}

const DAY = 24 * 3_600_000;
/** Within this time a sender's next message needs no header of its own. */
const CONTINUES = 5 * 60_000;

/**
 * Days are compared as calendar dates, not as elapsed hours: at 00:10 a message of 23:50 is
 * already "Ontem".
 */
function dayLabel(time: string, now: number): string {
  const key = formatDatetime(time, "YYYY-MM-DD");
  if (key === formatDatetime(now, "YYYY-MM-DD")) return "Hoje";
  if (key === formatDatetime(now - DAY, "YYYY-MM-DD")) return "Ontem";
  // Staying under six days keeps the weekday unambiguous: on a Tuesday, "terça" of the week before
  // is shown as a date instead.
  if (now - Date.parse(time) < 6 * DAY) return LONG_WEEKDAYS[new Date(time).getDay()]!.toLowerCase();
  return formatDatetime(time, "DD/MM/YYYY");
}

/**
 * The caller passes the previous message of the same day group, so the first message of a day
 * never continues.
 */
function continues(previous: Timed | undefined, message: Timed, time: string): boolean {
  // System messages and calls break a run on both sides: they continue nothing, and nothing
  // continues them.
  if (!previous || previous.isSystem || message.isSystem || previous.call || message.call) return false;
  // A missing isNote counts as false. A note and a reply by the same operator differ, so the
  // header shows again between them.
  const isSame =
    previous.senderId === message.senderId &&
    previous.senderType === message.senderType &&
    Boolean(previous.isNote) === Boolean(message.isNote);
  // Time is measured from the message just before, so 10:00, 10:04 and 10:08 form one run, while a
  // gap of exactly five minutes ends it. Without a time the difference is NaN and the comparison
  // false.
  return (
    isSame &&
    Date.parse(time) - Date.parse(previous.createdAt ?? previous.created_at ?? previous.timestamp ?? "") < CONTINUES
  );
}

/**
 * Goes through the messages once and compares each with the last group only. They must come in
 * order of time, as nothing is sorted here.
 */
export function groupMessagesByDay<Message extends Timed>(
  messages: readonly Message[],
  now = Date.now(),
): DayGroup<Message>[] {
  const groups: DayGroup<Message>[] = [];
  for (const message of messages) {
    // An empty string falls through to the next name, just as a missing field does.
    const time = message.createdAt || message.created_at || message.timestamp || "";
    const dateKey = time ? formatDatetime(time, "YYYY-MM-DD") : "";
    let group = groups.at(-1);
    // The assignment inside the push makes the new group the one that the message is added to
    // below.
    if (group?.dateKey !== dateKey || !group)
      groups.push((group = { dateKey, label: time ? dayLabel(time, now) : "Sem data", messages: [] }));
    // The message is copied, so the caller's objects stay as they were. The last message is read
    // before the push, and is therefore the previous one.
    group.messages.push({
      ...message,
      createdAtLabel: time ? formatDatetime(time, "HH:mm") : "-",
      createdAtDateLabel: time ? formatDatetime(time, "DD/MM/YYYY") : "-",
      createdAtTitle: time ? formatDatetime(time, "DD/MM/YYYY HH:mm:ss") : "",
      continuacao: continues(group.messages.at(-1), message, time),
    });
  }
  return groups;
}

interface DeliveryBadge {
  tipo: "pending" | "sent" | "delivered" | "read" | "failed";
  titulo: string;
  icon: string;
}

/**
 * DELIVERED and READ share an icon, so only tipo and titulo tell them apart.
 */
const deliveries: Record<string, DeliveryBadge> = {
  PENDING: { tipo: "pending", titulo: "Enviando", icon: "ri-time-line" },
  SENT: { tipo: "sent", titulo: "Enviada", icon: "ri-check-line" },
  DELIVERED: { tipo: "delivered", titulo: "Entregue", icon: "ri-check-double-line" },
  READ: { tipo: "read", titulo: "Lida", icon: "ri-check-double-line" },
  FAILED: { tipo: "failed", titulo: "Não foi entregue", icon: "ri-error-warning-line" },
};

/**
 * Gives null for the customer's own messages and for a status that the table does not know, an
 * empty one included.
 */
export function deliveryBadge({
  senderType,
  deliveryStatus = "",
  deliveryDetail,
  deliveryAt,
}: Partial<ChatMessage>): DeliveryBadge | null {
  const badge = senderType === "visitor" ? undefined : deliveries[deliveryStatus];
  if (!badge) return null;
  const at = deliveryAt && formatDatetime(deliveryAt, "HH:mm");
  // The reason replaces the plain title. A failure without one keeps "Não foi entregue".
  if (badge.tipo === "failed" && deliveryDetail) return { ...badge, titulo: `Não foi entregue: ${deliveryDetail}` };
  if (at && badge.tipo === "read") return { ...badge, titulo: `Lida às ${at}` };
  if (at && badge.tipo === "delivered") return { ...badge, titulo: `Entregue às ${at}` };
  // A copy, so that a caller who changes the badge does not change the table for everyone.
  return { ...badge };
}

interface ChannelContext {
  channelId?: string;
  integrationId?: string;
  widgetConfigId?: string;
  channels?: Record<string, SupportChannelJson>;
  widgets?: Record<string, { name?: string }>;
}

/**
 * Takes the name of the matching channel record, then that of the widget for the web chat, then
 * the label of the kind, and "" for an unknown kind.
 */
export function channelDisplayName(
  channel: unknown,
  { channelId, integrationId, widgetConfigId = "", channels = {}, widgets = {} }: ChannelContext = {},
): string {
  const kind = kindOfChannel(channel);
  // Only records of the same kind are candidates, so an id that belongs to another kind of channel
  // finds nothing.
  const own = Object.values(channels).filter(({ type }) => kind && kindOfChannel(type) === kind);
  // Runs from the surest match to the weakest. Each id is tested for being set, since two missing
  // ids would otherwise count as equal. A lone record of the kind is taken without any id; with
  // two or more, none is guessed.
  const found =
    own.find(({ id }) => channelId && id === channelId) ??
    own.find((one) => integrationId && one.integrationId === integrationId) ??
    own.find((one) => widgetConfigId && one.widgetConfigId === widgetConfigId) ??
    (own.length === 1 ? own[0] : undefined);
  return found?.name || (kind?.value === WEB_CHANNEL_TYPE && widgets[widgetConfigId]?.name) || kind?.label || "";
}

/**
 * One way to reach a contact. The same person may have several, and byWhatsApp gives a phone
 * precedence over the others.
 */
export interface ContactIdentity {
  phone?: string;
  email?: string;
  byWhatsApp?: boolean;
}

type ReachableChannel = SupportChannelJson & { recipient: string };

/**
 * Picks one phone and one e-mail for the contact and returns the channels that can use them, in
 * their given order, each with its recipient.
 */
export function reachableChannels(
  channels: readonly SupportChannelJson[],
  identities: readonly ContactIdentity[],
): ReachableChannel[] {
  // The WhatsApp identities come up twice in this list, which does no harm, as only the first
  // fitting phone is taken.
  const phones = [...identities.filter(({ byWhatsApp }) => byWhatsApp), ...identities].map(
    ({ phone }) => phone?.trim() ?? "",
  );
  // At least ten digits are needed, so "3199" is passed over. The phone keeps the punctuation it
  // was written with.
  const phone = phones.find((text) => onlyNumber(text).length >= 10) ?? "";
  const email = identities.map((identity) => identity.email?.trim() ?? "").find((text) => text.includes("@")) ?? "";
  // Other kinds of channel get an empty recipient, by which the filter below removes them.
  const recipientOf = (key?: string) => (key === "whatsapp" ? phone : key === "email" ? email : "");
  // Only an explicit false makes a channel inactive; a missing value counts as active.
  return channels
    .map((channel) => ({ ...channel, recipient: recipientOf(kindOfChannel(channel.type)?.key) }))
    .filter(({ active, recipient }) => active !== false && recipient);
}

export interface Participant {
  id: string;
  nome: string;
  papel: "Cliente" | "Responsável" | "Na conversa";
  cliente: boolean;
  foto: string;
  vendo: boolean;
  iniciais: string;
}

interface PeopleOptions {
  operadores?: Record<string, { name?: string; avatarLink?: string }>;
  /** The cases that each operator has open. */
  vendo?: Record<string, readonly string[]>;
  euId?: string;
}

/**
 * Lists the customer first, then the responsible operator, if there is one, then those who joined.
 */
export function conversationParticipants(
  item: CaseRow,
  { operadores = {}, vendo = {}, euId }: PeopleOptions = {},
): Participant[] {
  // The name comes from the case itself, but the photo from operadores, and is empty for an
  // operator not found there.
  const operator = (id: string, name: string | undefined, papel: Participant["papel"]): Participant => {
    const nome = name || "Operador";
    // The reader is never marked as looking, and a case without an id is looked at by nobody.
    const isLooking = id !== euId && Boolean(item.id) && Boolean(vendo[id]?.includes(item.id));
    return {
      id,
      nome,
      papel,
      cliente: false,
      foto: operadores[id]?.avatarLink ?? "",
      vendo: isLooking,
      iniciais: initials(nome),
    };
  };
  const name = item.visitorName?.trim() || "Visitante";
  // The customer's vendo stays false, since the map covers operators only. A responsible operator
  // who also joined is filtered from the last part, so he appears once, as "Responsável".
  return [
    {
      id: item.visitorId || "cliente",
      nome: name,
      papel: "Cliente",
      cliente: true,
      foto: item.avatarUrl,
      vendo: false,
      iniciais: initials(name),
    },
    ...(item.operatorId ? [operator(item.operatorId, item.operatorName, "Responsável")] : []),
    ...(item.joinedOperators ?? [])
      .filter(({ id }) => id && id !== item.operatorId)
      .map(({ id, name: nome }) => operator(id!, nome, "Na conversa")),
  ];
}

/**
 * Operators who have the case open without taking part in it, sorted by name the Portuguese way.
 * The reader is left out.
 */
export function conversationViewers(
  item: CaseRow,
  { operadores = {}, vendo = {}, euId }: PeopleOptions = {},
): Pick<Participant, "id" | "nome" | "iniciais" | "foto">[] {
  if (!item.id) return [];
  // Missing ids may put undefined into the set, which matches no key of vendo.
  const part = new Set([euId, item.operatorId, ...(item.joinedOperators ?? []).map(({ id }) => id)]);
  // Each operator is one entry of the map, so a case that he has open twice still lists him once.
  return Object.entries(vendo)
    .filter(([id, cases]) => !part.has(id) && cases.includes(item.id))
    .map(([id]) => {
      // Viewers are not part of the case, so their names can only come from operadores.
      const nome = operadores[id]?.name || "Operador";
      return { id, nome, iniciais: initials(nome), foto: operadores[id]?.avatarLink ?? "" };
    })
    .sort((a, b) => a.nome.localeCompare(b.nome, "pt-BR"));
}

/** `official` names the channels that run through Meta, where nothing can be changed. */
export function canEditMessage(
  message: ChatMessage,
  myId?: string,
  now = Date.now(),
  official: readonly string[] = [],
): boolean {
  // Only a saved message that an operator wrote himself goes on; notes, system lines and the bot's
  // answers stop here.
  if (!message.id || message.isNote || message.isSystem || message.isBot || message.senderType !== "operator")
    return false;
  // Authors are compared only when myId is given.
  if (myId && message.authorId !== myId) return false;
  const channel = nameOfChannel(channelNumber(message.channel));
  // The overrides must follow the spread, or the message's own channel value would replace the
  // name. The author type is fixed, as only operator messages get this far.
  const facts = {
    ...message,
    channel,
    authorType: "CASE_AUTHOR_TYPE_OPERATOR",
    isOfficial: official.includes(message.channelId),
  };
  // An undefined result means that nothing stands against the edit.
  return canEditAt(facts, now) === undefined;
}

/** Where the assistant of a conversation's channel is set up. */
export function botSettingsRoute(
  item: Pick<CaseRow, "channelOrigin" | "widgetConfigId">,
  message?: { channel?: number; channelId?: string },
): string {
  // The message's channel goes before the origin of the case, and a channel of 0 counts as not
  // given.
  const kind = kindOfChannel(message?.channel || item.channelOrigin);
  if (kind?.value === WEB_CHANNEL_TYPE && item.widgetConfigId)
    return `/atendimentos/widget?id=${encodeURIComponent(item.widgetConfigId)}&secao=chatbot`;
  // Without a channel id the route leads to the list of channels.
  return message?.channelId
    ? `/atendimentos/canal?id=${encodeURIComponent(message.channelId)}&secao=ia`
    : "/atendimentos/canais";
}

/**
 * The id and the name may each stand under either of two field names; userId and name go first.
 */
interface CrmOperator {
  userId?: string;
  id?: string;
  name?: string;
  nome?: string;
  email?: string;
}

/** Which user of the outside CRM each operator is: as saved, else by his e-mail. */
export function mapOperatorsToCrmUsers(
  operators: readonly CrmOperator[],
  users: readonly { id: string; email?: string }[],
  saved: readonly { userId: string; crmUserId: string }[],
) {
  const fold = (email?: string) => email?.trim().toLowerCase() ?? "";
  // Users without an e-mail are left out, or operators without one would be matched to them
  // through the empty key. Where two users share an address, the later one counts.
  const byMail = new Map(users.filter(({ email }) => fold(email)).map(({ id, email }) => [fold(email), id]));
  const known = new Map(saved.map(({ userId, crmUserId }) => [userId, crmUserId]));
  // Returns one entry for each operator, in the same order, with an empty crmUserId where nothing
  // matched.
  return operators.map(({ userId, id, name, nome, email }) => {
    const user = userId || id || "";
    const chosen = known.get(user);
    const guessed = byMail.get(fold(email)) ?? "";
    // A saved choice beats the e-mail, and an empty saved one counts as none. So automatico is
    // true only when the e-mail alone decided.
    return {
      userId: user,
      nome: name || nome || "",
      crmUserId: chosen || guessed,
      automatico: !chosen && Boolean(guessed),
    };
  });
}
