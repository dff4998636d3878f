/**
 * Notifications: in the inbox, on open pages and by web push. A module declares its events with `defineEvent` and calls
 * `notify`; company and users choose which ones they get.
 */
import type { Permission } from "#schema/permissions.ts";
import { type NotificationJson, NotificationSchema } from "#schema/notification/notification_pb.js";
import { type UserJson, UserSchema } from "#schema/user/user_pb.js";
import { noticeCategoryKey, type NoticeCategoryKey } from "../../src/core/noticeCategories.ts";
import { channelAddress } from "../../src/core/realtime/channels.ts";
import { Context, groupOf } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { isNight } from "./night.ts";
import { newId } from "./records.ts";
import { publish } from "./realtime.ts";
import { everyMorning, isWorkOfDay } from "./starting.ts";
import type { Store } from "./store.ts";
import { isSessionOpen } from "./access/session.ts";
import { makePushKeys, type PushKeys, type PushSubscriber, sendPush } from "./webPush.ts";

export type Channel = "CHANNEL_INBOX" | "CHANNEL_WEB_PUSH";

/** Channels that this gateway supports. */
export const channels: Channel[] = ["CHANNEL_INBOX", "CHANNEL_WEB_PUSH"];

interface EventDefinition {
  /** The event's name, such as "vendas.pedido.pronto". */
  key: string;
  name: string;
  description: string;
  /** Category of its notices. */
  group: NoticeCategoryKey;
  /** The permission to read what the notice tells: users without it are not notified. Of several, any will do. */
  permission?: Permission | readonly Permission[];
  /** Of whose own work nobody is told by `tellOfDay`, if not of all who may hear of others'. */
  trusted?: Permission;
  /** Whether the company chooses the user groups that are told. Otherwise `notify` always names the recipients. */
  hasGroups?: boolean;
}

export const events = new Map<string, EventDefinition>();

export function defineEvent(event: EventDefinition): string {
  events.set(event.key, event);
  return event.key;
}

export interface Notice extends Pick<NotificationJson, "title" | "body" | "priority" | "actionUrl" | "scope"> {
  event: string;
  data?: JsonObject;
  /** What the notice is about. A later one of its event takes the place of the first, on the device and among the unread ones. */
  tag?: string;
  /** Time in milliseconds after which a device no longer shows the notice. */
  expiresAt?: number;
  /** Nobody needs to look at it: it lies among the archived ones, and no device rings. */
  isQuiet?: boolean;
  /** The right to what this notice tells, where it is not the same for all of the event, such as that of a document's type. */
  permission?: string;
  /** For what strangers can set off: several that a user has not read become one, so that they cover no others. */
  together?: { count: number; tellOf: (userId: string) => Pick<NotificationJson, "title" | "body">; actionUrl: string };
}

const SETTINGS = "notification.Settings";
const DEVICE = "notification.Device";
const KEYS = "notification.Keys";
/** What the night's work has to tell: the inbox has it at once, and phones ring in the morning. */
const LATER = "notification.Later";
/** Id of the company's own choices, among those of its users. */
const COMPANY = "company";

interface EventChoice {
  channels: Channel[];
  groupIds?: string[];
}

type Choices = Record<string, EventChoice | undefined>;

const choices = ({ store, orgId }: Context, id: string) =>
  (store.get(SETTINGS, orgId, id)?.data ?? {}) as unknown as Choices;

export const companyChoice = (context: Context, event: string): EventChoice =>
  choices(context, COMPANY)[event] ?? { channels };

export const userChoice = (context: Context, event: string, userId: string): EventChoice =>
  choices(context, userId)[event] ?? { channels };

/** Stores the choices for some events, of one user or, without one, of the company. */
export function choose(context: Context, changes: Choices, userId = COMPANY): void {
  const data = { ...choices(context, userId), ...changes } as unknown as JsonObject;
  context.store.put(SETTINGS, context.orgId, { id: userId, data });
}

/** The company's active users; blocked ones get no notices. */
export const members = (context: Context): UserJson[] =>
  context
    .records(UserSchema, "")
    .list()
    .filter(({ orgs, blockedReason }) => {
      const membership = orgs?.[context.orgId];
      return membership && !blockedReason && (membership.status ?? "USER_STATUS_ACTIVE") === "USER_STATUS_ACTIVE";
    });

/** In whose name work goes on that somebody has set up: in his own, or once he has left in that of an administrator. */
export function keeperOf(context: Context, userId = ""): UserJson | undefined {
  const staff = members(context);
  const isAdministrator = (user: UserJson) => groupOf(context.store, user, context.orgId)?.administrator;
  return staff.find(({ id }) => id === userId) ?? staff.find(isAdministrator);
}

export function mayHear(
  { store, orgId }: Context,
  permission: EventDefinition["permission"] | string,
  user: UserJson,
): boolean {
  const reader = new Context(store, { user, orgId });
  return !permission || [permission].flat().some((key) => reader.canKey(key));
}

/** Whether this was somebody of the staff who is not told such things himself. */
export function isUntold(context: Context, permission: string, userId = ""): boolean {
  const user = context.users.find(userId);
  return Boolean(user && !mayHear(context, permission, user));
}

/** Whether the user may hear of the event, and the company wants him to. */
export function concerns(context: Context, event: EventDefinition, user: UserJson): boolean {
  if (!mayHear(context, event.permission, user)) return false;
  const { groupIds = [] } = companyChoice(context, event.key);
  return !event.hasGroups || groupIds.length === 0 || groupIds.includes(user.orgs?.[context.orgId]?.groupId ?? "");
}

/** Who hears of an event that has no keeper. If nobody is left in the groups that the company has chosen, all who may. */
export function audienceOf(
  context: Context,
  event: EventDefinition,
  permission: EventDefinition["permission"] | string = event.permission,
): UserJson[] {
  const readers = members(context).filter((user) => mayHear(context, permission, user));
  const chosen = readers.filter((user) => concerns(context, event, user));
  return chosen.length ? chosen : readers;
}

/** Tells the named users of an event, or all whom the company's settings name. Returns how many were told. */
export function notify(context: Context, notice: Notice, userIds?: readonly string[]): number {
  const event = events.get(notice.event);
  if (!event) throw new Error(`The event "${notice.event}" is not defined.`);
  const allowed = companyChoice(context, event.key).channels;
  const permission = notice.permission ?? event.permission;
  const readers = userIds
    ? members(context).filter((user) => userIds.includes(user.id!) && mayHear(context, permission, user))
    : audienceOf(context, event, permission);
  let told = 0;
  for (const { id } of readers) {
    const wanted = userChoice(context, event.key, id!).channels.filter((channel) => allowed.includes(channel));
    if (wanted.length === 0) continue;
    told++;
    const inboxId = wanted.includes("CHANNEL_INBOX") ? deliver(context, event, notice, id!) : "";
    if (!wanted.includes("CHANNEL_WEB_PUSH") || notice.isQuiet) continue;
    if (isWorkOfDay() && isNight())
      context.store.put(LATER, context.orgId, {
        id: newId(),
        data: { notice: notice as object as JsonObject, userId: id!, inboxId },
      });
    else context.afterwards(() => void ring(context, event, notice, id!, inboxId));
  }
  return told;
}

/**
 * For whatever somebody has to act on: tells one who may. `inTurn` names who is responsible, then who stands in for him, each
 * a user or several. The first of them who is there hears of it; if all are away, have left or may no longer see it, everybody
 * who may see it does: such a notice needs a `permission`.
 */
export function notifyKeeper(
  context: Context,
  notice: Notice,
  ...inTurn: readonly (string | readonly string[] | undefined)[]
): number {
  for (const userIds of inTurn) {
    const told = userIds?.length ? notify(context, notice, [userIds].flat()) : 0;
    if (told) return told;
  }
  return notify(context, notice);
}

/** The user's notices in the order in which they came. */
export const inboxOf = (context: Context, userId: string): NotificationJson[] =>
  context
    .records(NotificationSchema)
    .list({ match: { userId }, orderBy: [{ fieldName: "createdAt" }] })
    .map((notice) => ({ ...notice, category: noticeCategoryKey(notice.category) }));

export const unreadOf = (context: Context, userId: string): number =>
  context.records(NotificationSchema).count({ match: { userId, read: false, archived: false } });

/** Tells the user's open pages that the inbox changed. */
export function tellPages(
  context: Context,
  userId: string,
  event: "notification" | "unread",
  data: JsonObject = {},
): void {
  const channel = channelAddress("notifications", { org: context.orgId, user: userId });
  context.afterwards(() => publish(channel, event, { ...data, unread_count: unreadOf(context, userId) }));
}

/** Changes notices of some users, such as when what they tell was taken back. */
export function changeNotices(
  context: Context,
  userIds: readonly string[],
  chosen: (notice: NotificationJson) => boolean,
  values: Partial<NotificationJson>,
): void {
  for (const userId of userIds) {
    const found = inboxOf(context, userId).filter(chosen);
    for (const notice of found) saveNotice(context, { ...notice, ...values });
    if (found.length) tellPages(context, userId, "unread");
  }
}

export function saveNotice({ store, orgId }: Context, notice: NotificationJson): void {
  store.put(NotificationSchema.typeName, orgId, { id: notice.id!, data: notice as JsonObject });
}

/** So many of a kind stand by themselves while they wait to be read. */
const MOST_ALONE = 4;

/** The notice, or one for it and all like it that wait to be read. */
function gathered(context: Context, { together, ...notice }: Notice, userId: string): Notice {
  if (!together) return notice;
  const unread = context
    .records(NotificationSchema)
    .list({ match: { userId, read: false, archived: false } })
    .filter(({ data }) => data?.gathers === notice.event);
  const { count, tellOf, actionUrl } = together;
  const all = unread.reduce((sum, { data }) => sum + Number(data!.count), count);
  if (all <= MOST_ALONE) return { ...notice, data: { ...notice.data, gathers: notice.event, count } };
  for (const one of unread) saveNotice(context, { ...one, archived: true });
  return { ...notice, ...tellOf(userId), actionUrl, data: { gathers: notice.event, count: all } };
}

/** Archives what the user was told of the same and hasn't read: the new notice says how it stands now. */
function replaceOlder(context: Context, about: string, userId: string): void {
  const unread = context.records(NotificationSchema).list({ match: { userId, read: false, archived: false } });
  for (const one of unread) if (one.data?.about === about) saveNotice(context, { ...one, archived: true });
}

function deliver(context: Context, event: EventDefinition, sent: Notice, userId: string): string {
  const notice = gathered(context, sent, userId);
  const { title = "", body = "", priority = "PRIORITY_NORMAL", actionUrl = "", scope = "", tag } = notice;
  const about = tag && `${event.key} ${tag}`;
  if (about) replaceOlder(context, about, userId);
  const data = { ...notice.data, ...(about && { about }) };
  const id = newId();
  const content = { title, body, priority, category: event.group };
  const isQuiet = Boolean(notice.isQuiet);
  const state = { read: isQuiet, archived: isQuiet, createdAt: new Date().toISOString() };
  saveNotice(context, { id, ...content, ...state, actionUrl, scope, data: data as NotificationJson["data"], userId });
  if (isQuiet) return id;
  tellPages(context, userId, "notification", { ...content, inbox_id: id, action_url: actionUrl });
  return id;
}

/** The key pair for web push, made when it is first needed. */
export function pushKeys(store: Store): PushKeys {
  const known = store.get(KEYS, "", "vapid")?.data as PushKeys | undefined;
  if (known) return known;
  const keys = makePushKeys();
  store.put(KEYS, "", { id: "vapid", data: { ...keys } });
  return keys;
}

interface StoredDevice extends PushSubscriber {
  userId: string;
  /** The session that registered the device; with its end the device gets no more notices. */
  sessionId?: string;
}

/** Registers a browser for web push: the user who signed in there last takes it over. */
export function saveDevice(store: Store, device: StoredDevice): void {
  store.put(DEVICE, "", { id: device.endpoint, data: { ...device } });
}

export function removeDevice(store: Store, endpoint: string): void {
  if (store.get(DEVICE, "", endpoint)) store.remove(DEVICE, "", endpoint);
}

/** A push has room for about 4,000 bytes; the whole text stays in the inbox. */
const shorten = (text: string, most: number) => (text.length > most ? `${text.slice(0, most - 1).trimEnd()}…` : text);

async function ring(
  context: Context,
  event: EventDefinition,
  notice: Notice,
  userId: string,
  inboxId: string,
): Promise<void> {
  const { store, orgId } = context;
  const devices = store.list(DEVICE, "").map((entry) => entry.data as unknown as StoredDevice);
  const urgent = notice.priority === "PRIORITY_URGENT";
  const payload = JSON.stringify({
    title: shorten(notice.title ?? "", 120),
    body: shorten(notice.body ?? "", 300),
    tag: notice.tag,
    requireInteraction: urgent,
    actionUrl: notice.actionUrl || "/notificacoes",
    inboxId,
    expiresAt: notice.expiresAt,
    data: { ...notice.data, scope: notice.scope, org: orgId, category: event.group },
  });
  const sending = devices
    .filter((device) => device.userId === userId && (!device.sessionId || isSessionOpen(store, device.sessionId)))
    .map(async (device) => {
      try {
        if ((await sendPush(device, payload, pushKeys(store), { urgent })) === "gone")
          removeDevice(store, device.endpoint);
      } catch (error) {
        console.error(`A notice did not reach a device: ${error instanceof Error ? error.message : error}`);
      }
    });
  await Promise.all(sending);
}

everyMorning((context) => {
  const { store, orgId } = context;
  for (const { id, data } of store.list(LATER, orgId)) {
    const { notice, userId, inboxId } = data as unknown as { notice: Notice; userId: string; inboxId: string };
    store.remove(LATER, orgId, id);
    const event = events.get(notice.event);
    const isRead = inboxId && context.records(NotificationSchema).find(inboxId)?.read !== false;
    if (event && !isRead) void ring(context, event, notice, userId, inboxId);
  }
});
