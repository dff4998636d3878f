/** Notifications: reading, settings, devices, and notices to groups of users. */
import {
  type AudienceJson,
  type GetSettingsResponseJson,
  type NotificationEventJson,
  type NotificationJson,
  NotificationService,
} from "#schema/notification/notification_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import {
  type Channel,
  channels,
  choose,
  changeNotices,
  companyChoice,
  concerns,
  defineEvent,
  events,
  inboxOf,
  members,
  notify,
  pushKeys,
  removeDevice,
  saveDevice,
  unreadOf,
  userChoice,
} from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { isPushService, publicKeyOf } from "../../core/webPush.ts";

const announcement = defineEvent({
  key: "sistema.comunicado",
  name: "Comunicados da empresa",
  description: "Avisos que a administração publica para a equipe",
  group: "comunicado",
});

const MOST = 500;

const unreadAndNewestFirst = (a: NotificationJson, b: NotificationJson) =>
  Number(a.read) - Number(b.read) || b.createdAt!.localeCompare(a.createdAt!);

rule(NotificationService.method.listInbox, (query, context) => {
  const { unreadOnly, includeArchived, category, scope, search = "", pageSize } = query;
  const text = fold(search.trim());
  const all = inboxOf(context, context.user.id!).filter((notice) => includeArchived || !notice.archived);
  const found = all
    .filter((notice) => !unreadOnly || !notice.read)
    .filter((notice) => (!category || notice.category === category) && (!scope || notice.scope === scope))
    .filter((notice) => fold(`${notice.title} ${notice.body}`).includes(text))
    .sort(unreadAndNewestFirst);
  const counts = new Map<string, number>();
  for (const notice of all) counts.set(notice.category!, (counts.get(notice.category!) ?? 0) + 1);
  return {
    notifications: found.slice(0, Math.min(pageSize || 30, MOST)),
    unreadCount: unreadOf(context, context.user.id!),
    total: found.length,
    categories: [...counts].map(([name, count]) => ({ category: name, count })),
  };
});

/** Changes some of the user's own notifications. */
function change(context: Context, chosen: (notice: NotificationJson) => boolean, values: Partial<NotificationJson>) {
  const userId = context.user.id!;
  context.transaction(() => changeNotices(context, [userId], chosen, values));
  return { unreadCount: unreadOf(context, userId) };
}

rule(NotificationService.method.markAsRead, ({ ids = [] }, context) =>
  change(context, ({ id }) => ids.includes(id!), { read: true }),
);

rule(NotificationService.method.markAllAsRead, ({ category }, context) =>
  change(context, (notice) => !notice.read && (!category || notice.category === category), { read: true }),
);

rule(NotificationService.method.archive, ({ ids = [] }, context) =>
  change(context, ({ id }) => ids.includes(id!), { archived: true, read: true }),
);

function settings(context: Context): GetSettingsResponseJson {
  const { user } = context;
  const describe = (event: Parameters<typeof concerns>[1]): NotificationEventJson => {
    const company = companyChoice(context, event.key);
    return {
      key: event.key,
      name: event.name,
      description: event.description,
      group: event.group,
      channels: company.channels,
      groupIds: company.groupIds ?? [],
      userChannels: userChoice(context, event.key, user.id!).channels.filter((channel) =>
        company.channels.includes(channel),
      ),
      blocked: company.channels.length === 0 || !concerns(context, event, user),
      hasGroups: event.hasGroups ?? false,
    };
  };
  return { events: [...events.values()].map(describe), channels };
}

/** Removes channels that cannot be used here. */
const offered = (chosen: NotificationEventJson["channels"] = []) =>
  channels.filter((channel) => (chosen as Channel[]).includes(channel));

const known = (changes: NotificationEventJson[] = []) => changes.filter(({ key }) => events.has(key ?? ""));

rule(NotificationService.method.getSettings, (_request, context) => settings(context));

rule(NotificationService.method.saveOrgSettings, (request, context) => {
  const changes = known(request.events).map(({ key, channels, groupIds = [] }) => [
    key,
    { channels: offered(channels), groupIds },
  ]);
  choose(context, Object.fromEntries(changes));
  return settings(context);
});

rule(NotificationService.method.saveUserSettings, (request, context) => {
  const userId = context.user.id!;
  const changes = known(request.events).map(({ key = "", userChannels }) => {
    // Keep the choice for channels that the company has switched off, since the page did not offer them.
    const allowed = companyChoice(context, key).channels;
    const hidden = userChoice(context, key, userId).channels.filter((channel) => !allowed.includes(channel));
    return [key, { channels: [...offered(userChannels), ...hidden] }];
  });
  choose(context, Object.fromEntries(changes), userId);
  return settings(context);
});

rule(NotificationService.method.getPushConfig, (_request, context) => ({
  vapidPublicKey: publicKeyOf(pushKeys(context.store)),
  fcmProjectId: "",
}));

rule(NotificationService.method.registerDevice, ({ device = {} }, context) => {
  const { kind, endpoint = "", p256dh = "", auth = "" } = device;
  if (kind !== "CHANNEL_WEB_PUSH")
    throw invalid("Este servidor só envia notificações para navegadores.", "device.kind");
  if (!isPushService(endpoint))
    throw invalid("O endereço de notificações deste navegador não é aceito.", "device.endpoint");
  const isKey = Buffer.from(p256dh, "base64url").length === 65 && Buffer.from(auth, "base64url").length === 16;
  if (!isKey) throw invalid("A chave de notificações deste navegador não é válida.", "device.p256dh");
  saveDevice(context.store, {
    endpoint,
    p256dh,
    auth,
    userId: context.user.id!,
    sessionId: context.caller.session?.id,
  });
  return {};
});

rule(NotificationService.method.unregisterDevice, ({ endpoint = "" }, context) => {
  removeDevice(context.store, endpoint);
  return {};
});

rule(NotificationService.method.getPublishScopes, () => ({
  scopes: [
    { key: "org", name: "Toda a empresa", description: "Todos os usuários ativos desta empresa" },
    { key: "group", name: "Grupos de usuários", description: "Quem pertence a um dos grupos escolhidos" },
    { key: "user", name: "Usuários", description: "Somente as pessoas escolhidas" },
  ],
}));

function readersOf(context: Context, { scope, targetIds = [] }: AudienceJson = {}): UserJson[] {
  const belongs: Record<string, (user: UserJson) => boolean> = {
    org: () => true,
    group: ({ orgs }) => targetIds.includes(orgs?.[context.orgId]?.groupId ?? ""),
    user: ({ id }) => targetIds.includes(id!),
  };
  const test = belongs[scope ?? ""];
  if (!test) throw invalid("Escolha para quem é o aviso.", "audience.scope");
  return members(context).filter(test);
}

rule(NotificationService.method.previewAudience, ({ audience }, context) => {
  const readers = readersOf(context, audience);
  return { readers: readers.length, names: readers.slice(0, 5).map(({ name }) => name!) };
});

rule(NotificationService.method.publish, ({ notification = {} }, context) => {
  const { title = "", body = "", priority, actionUrl, audience } = notification;
  if (!title.trim()) throw invalid("Escreva o título do aviso.", "title");
  if (actionUrl && !/^\/(?!\/)/.test(actionUrl))
    throw invalid("O endereço do aviso deve ser uma página do sistema, como /pedidos.", "actionUrl");
  const readers = readersOf(context, audience);
  if (readers.length === 0) throw invalid("Ninguém receberia este aviso. Escolha outro público.", "audience");
  const ids = readers.map(({ id }) => id!);
  return {
    readers: notify(context, { event: announcement, title: title.trim(), body: body.trim(), priority, actionUrl }, ids),
  };
});
