/** The team's chat in this page: conversations, what is unread, who can be reached, and the window that the chat may have of its own. */
import { defineStore } from "pinia";
import { computed, reactive, ref, shallowRef } from "vue";
import type {
  ListConversationsResponseJson,
  TeamConversationJson,
  TeamMessageJson,
  TeamParticipantJson,
  TeamStatusJson,
} from "#schema/teamchat/teamchat_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { prepareSound } from "@/core/kit/media/sound";
import { subscribeRealtime } from "@/core/realtime";
import { hasErrorCode } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { closeDesktopNotice, notifyDesktop } from "@/modules/notifications/shared/desktopNotification";
import { MESSAGE_TONE, playTone, VOLUME } from "../supportcenter/shared/tones";
import { useChatDrafts } from "./chatDrafts";
import { isPopOut, useChatWindows } from "./chatWindows";
import { TeamChatService } from "./TeamChatService";

/**
 * One shape for all kinds of event, so nearly everything is optional: which fields are filled
 * depends on `type`.
 */
export interface TeamEvent {
  type: "message" | "updated" | "read" | "receipt" | "typing" | "status" | "conversation";
  conversationId?: string;
  message?: TeamMessageJson;
  unreadCount?: number;
  userId?: string;
  name?: string;
  readId?: string;
  readAt?: string;
  status?: TeamStatusJson;
  online?: boolean;
  deleted?: boolean;
  /** Added on the way to the windows. */
  minha?: boolean;
  /**
   * True when the conversation was open in a visible page as the message came.
   */
  aberta?: boolean;
}
type Listener = (event: TeamEvent) => void;

/**
 * Names the first file only, however many there are. Without files the preview is empty.
 */
const fileText = ({ attachments = [] }: TeamMessageJson) =>
  attachments.length ? `Arquivo: ${attachments[0].name}` : "";
const textOf = (message: TeamMessageJson) => message.content || fileText(message);

/** Several tabs of one browser ring once. */
async function ringOnce(id: string, ring: () => void): Promise<void> {
  // Without the lock API there is no way to agree with other tabs, so each one rings.
  if (!navigator.locks) return ring();
  // With `ifAvailable` a tab that comes second gets null at once and does not queue up, which
  // would make it ring later.
  await navigator.locks.request(`chat-interno ${id}`, { ifAvailable: true }, async (lock) => {
    if (!lock) return;
    ring();
    // The lock is held two seconds longer than the ring needs, so a tab that hears of the message
    // a little later still finds it taken.
    await new Promise((done) => setTimeout(done, 2000));
  });
}

export const useTeamChat = defineStore("teamChat", () => {
  const app = useAppStore();
  const service = new TeamChatService();
  // Lists are shallow: they must be replaced and not changed in place, or the view does not
  // follow.
  const conversations = shallowRef<TeamConversationJson[]>([]);
  const people = shallowRef<TeamParticipantJson[]>([]);
  const statuses = reactive(new Map<string, TeamStatusJson>());
  const unreadCount = ref(0);
  // The conversation in view. It is set from outside and decides whether a new message counts as
  // unread.
  const openId = ref("");
  /** False for whoever looks after the company from outside. */
  const disponivel = ref(true);
  const isLoaded = ref(false);
  // 0 gives an empty text and so no badge, 99 stays 99, and 100 becomes "99+".
  const badgeValue = computed(() => (unreadCount.value > 99 ? "99+" : unreadCount.value || ""));
  const listeners = new Set<Listener>();
  let org = "";
  let unsubscribe: (() => void) | undefined;

  const myId = () => app.infoLogin.userId;
  const { destacadoAberto, pedidoDeJanela, ...windows } = useChatWindows();
  // User and company are part of the key, as several people may use one browser and one person
  // several companies.
  const { forget, ...drafts } = useChatDrafts((id) => `chat-interno ${myId()} ${org} ${id}`);
  const tell = (event: TeamEvent) => listeners.forEach((listener) => listener(event));
  const noticeTag = (id = "") => `teamchat-${id}`;
  const own = () => statuses.get(myId());
  const isQuiet = () => own()?.availability === "UNAVAILABLE";

  // Keeps silent when the user is unavailable or has muted the conversation. The tag is made from
  // the conversation id, so that a later "read" event can close this very notice. `data` is what
  // the click handler checks.
  function notice(conversation: TeamConversationJson, author: string, text: string) {
    if (isQuiet() || conversation.sound === "TEAM_SOUND_NONE") return;
    const title = conversation.isGroup ? `${author} em ${conversation.title}` : (conversation.title ?? author);
    void notifyDesktop(title, {
      body: text,
      tag: noticeTag(conversation.conversationId),
      data: { scope: "teamchat", org, conversationId: conversation.conversationId },
    });
  }

  /** Up to which message of each conversation notices were given. */
  const noticed = new Map<string, string>();

  /** Something came while the line was down, and nobody has told of it. From now on it counts as told. */
  function isMissed(conversation: TeamConversationJson): boolean {
    // Changes `noticed` as it answers: a second call for the same list would say false. Messages
    // of one's own, conversations already read and the open one are no miss. Where only mentions
    // matter, one has to be there.
    const { conversationId = "", unread, lastMessageAt = "", lastMessageAuthorId, sound, lastMentionAt } = conversation;
    const isNew = noticed.get(conversationId) !== lastMessageAt;
    noticed.set(conversationId, lastMessageAt);
    if (!isNew || !unread || conversationId === openId.value || lastMessageAuthorId === myId()) return false;
    return sound !== "TEAM_SOUND_MENTIONS" || Boolean(lastMentionAt);
  }

  // Takes over the server's list, which replaces whatever was counted here in the meantime.
  function takeList(answer: ListConversationsResponseJson) {
    const isFirst = !isLoaded.value;
    conversations.value = answer.conversations ?? [];
    people.value = answer.people ?? [];
    for (const { id = "", status } of people.value) if (status) statuses.set(id, status);
    unreadCount.value = answer.unreadCount ?? 0;
    isLoaded.value = true;
    // Must run for the first list too. It marks everything unread at the start as told, so that
    // opening the page does not raise a notice for each old message.
    const missed = conversations.value.filter(isMissed);
    if (isFirst) return;
    for (const conversation of missed) {
      const author = people.value.find(({ id }) => id === conversation.lastMessageAuthorId);
      notice(conversation, author?.name ?? "", conversation.lastMessagePreview ?? "");
    }
  }

  const load = useLoad();
  async function refreshConversations(): Promise<void> {
    await load.run(() => service.listConversations(), takeList, {
      lost: (failure) => {
        // No right to the chat is a state and not an error: the chat is marked as not available,
        // without noise.
        if (hasErrorCode(failure, "PERMISSION_DENIED")) disponivel.value = false;
        else console.error("Erro ao listar as conversas do chat interno", failure);
      },
    });
  }

  // Puts a changed copy in the place of the old entry. An unknown id changes nothing.
  const change = (id: string, changes: TeamConversationJson) =>
    (conversations.value = conversations.value.map((one) =>
      one.conversationId === id ? { ...one, ...changes } : one,
    ));
  const isForMe = ({ mentionAll, mentionUserIds = [] }: TeamMessageJson) =>
    mentionAll === true || mentionUserIds.includes(myId());

  // Ids of messages that were already counted. Beyond 500 the oldest goes, since a Set keeps the
  // order of insertion.
  const taken = new Set<string>();
  function takeMessage(event: TeamEvent) {
    const { message, conversationId = "" } = event;
    if (!message) return;
    const isMine = message.authorId === myId();
    // Open but in a hidden tab does not count: nobody has seen the message.
    const isOpen = openId.value === conversationId && document.visibilityState === "visible";
    const known = conversations.value.find((one) => one.conversationId === conversationId);
    // The user's own messages arrive twice: as the answer, and as an event.
    const isNew = !taken.has(message.id ?? "");
    taken.add(message.id ?? "");
    if (taken.size > 500) taken.delete(taken.values().next().value!);
    // An unknown conversation cannot be updated here, and a system message may tell of a changed
    // group, so the server is asked for the list.
    if (!known || message.system) void refreshConversations();
    else if (isNew) {
      const isUnread = !isMine && !isOpen;
      const changed = {
        ...known,
        lastMessageAt: message.createdAt,
        lastMessageAuthorId: message.authorId,
        lastMessagePreview: textOf(message),
        ...(isUnread && {
          unreadMessages: (known.unreadMessages ?? 0) + 1,
          unread: true,
          ...(isForMe(message) && { lastMentionAt: message.createdAt }),
        }),
      };
      // Counts conversations and not messages. Three messages in a conversation that was read
      // raise it by one, while `unreadMessages` grows by three.
      if (isUnread && !known.unread) unreadCount.value++;
      // Marks the message as told, or the next list after a lost connection would raise its notice
      // again.
      noticed.set(conversationId, message.createdAt ?? "");
      // The conversation with the newest message moves to the top.
      conversations.value = [changed, ...conversations.value.filter((one) => one !== known)];
      if (isUnread && (known.sound !== "TEAM_SOUND_MENTIONS" || isForMe(message)))
        notice(changed, message.authorName ?? "", textOf(message));
    }
    // A sound that is not set counts as all. With "TEAM_SOUND_MENTIONS" the tone needs a mention
    // of the user or of everybody.
    const isHeard =
      !known ||
      known.sound === undefined ||
      known.sound === "TEAM_SOUND_ALL" ||
      (known.sound === "TEAM_SOUND_MENTIONS" && isForMe(message));
    // While the chat has a window of its own the system's tabs stay silent and leave the tone to
    // it. Unlike the notice, the tone also plays for the open conversation.
    if (!isMine && !message.system && isNew && !isQuiet() && !destacadoAberto.value && isHeard)
      void ringOnce(message.id ?? "", () => playTone(MESSAGE_TONE, VOLUME));
    // Told even when the message was known already, so listeners must cope with the same one
    // twice.
    tell({ ...event, minha: isMine, aberta: isOpen });
  }

  // Entry point for the events of the realtime line. Events that concern only an open conversation
  // are handed on; the others first bring the lists and counters up to date.
  function handleTeamChatEvent(event: TeamEvent): void {
    const { type, conversationId = "", message } = event;
    if (type === "read") {
      // The conversation may have been read in another window, where this page's notice would
      // otherwise stay. The total comes from the server and is not computed here.
      void closeDesktopNotice(noticeTag(conversationId));
      change(conversationId, { unread: false, unreadMessages: 0 });
      unreadCount.value = event.unreadCount ?? 0;
    } else if (type === "receipt" || type === "typing") tell(event);
    else if (type === "updated") {
      const known = conversations.value.find((one) => one.conversationId === conversationId);
      // The deleted message may have been one of the unread. That cannot be told here, so the
      // server counts again.
      if (message?.deleted && known?.unread) void refreshConversations();
      // A conversation holds the time of its last message and not its id, so the time tells
      // whether the preview is concerned. An edit that leaves no text, as with a mere file, keeps
      // the former preview.
      if (message && known?.lastMessageAt === message.createdAt)
        change(conversationId, {
          lastMessagePreview: message.deleted ? "Mensagem apagada" : message.content || known?.lastMessagePreview,
        });
      tell(event);
    } else if (type === "status") {
      const { userId = "", status = {}, online } = event;
      statuses.set(userId, status);
      // The list is rebuilt only for somebody who was not online yet, which spares the view a
      // needless update.
      if (online && !people.value.some((one) => one.id === userId && one.online))
        people.value = people.value.map((one) => (one.id === userId ? { ...one, online } : one));
    } else if (type === "conversation") {
      void refreshConversations();
      tell(event);
    } else if (type === "message") takeMessage(event);
  }

  function start(): void {
    const id = app.currentOrg.id;
    // May be called repeatedly: for the same company, or while none is chosen, it does nothing.
    // Another company ends the former one first.
    if (org === id || !id) return;
    if (org) stop();
    // Set before anything is subscribed, since notices and the keys of drafts are made from it.
    org = id;
    // A refusal in the former company says nothing about this one.
    disponivel.value = true;
    prepareSound();
    unsubscribe = subscribeRealtime("team-chat", {
      params: { org: id, user: myId() },
      onMessage: handleTeamChatEvent,
      // What came between the list and the line is in neither.
      onConnect: () => isLoaded.value && void refreshConversations(),
      // Names no conversation, so listeners have to take it as a sign that anything may have
      // changed. It goes straight to them and does not fetch the list by itself.
      onReconnect: () => tell({ type: "conversation" }),
    });
    windows.open(id);
    void refreshConversations();
  }

  // Takes back all that belongs to one company, so nothing of it shows up in the next. The drafts
  // leave memory only; what was kept in the browser's storage stays.
  function stop(): void {
    unsubscribe?.();
    unsubscribe = undefined;
    windows.close();
    load.drop();
    // With the company emptied, `start` accepts the same one again.
    org = "";
    conversations.value = [];
    people.value = [];
    statuses.clear();
    forget();
    noticed.clear();
    unreadCount.value = 0;
    openId.value = "";
    isLoaded.value = false;
  }

  return {
    service,
    conversations,
    people,
    statuses,
    unreadCount,
    openId,
    destacadoAberto,
    pedidoDeJanela,
    disponivel,
    isLoaded,
    badgeValue,
    start,
    stop,
    refreshConversations,
    handleTeamChatEvent,
    ...drafts,
    isPopOut: isPopOut(),
    // Reaches the chat's own window through the channel, as does no other word; without a channel
    // nothing happens.
    fechaDestacado: () => windows.say("fechar"),
    voltar: (conversationId: string) => windows.say("voltar", conversationId),
    // The returned function takes the listener away again. A caller that forgets it goes on
    // hearing events, as `stop` does not empty the set.
    listen: (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
});
