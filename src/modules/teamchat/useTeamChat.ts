/** The team's chat in this page: conversations, what is unread, who can be reached, and the window that the chat may have of its own. */
import { defineStore } from "pinia";
import { computed, reactive, ref, shallowRef } from "vue";
import type {
  TeamConversationJson,
  TeamMessageJson,
  TeamParticipantJson,
  TeamStatusJson,
} from "#schema/teamchat/teamchat_pb.js";
import { subscribeRealtime } from "@/core/realtime";
import type { ErrorRecord } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { closeDesktopNotice, notifyDesktop } from "@/modules/notifications/shared/desktopNotification";
import { type Draft, emptyDraft } from "../supportcenter/shared/drafts";
import { MESSAGE_TONE, playTone, prepareSound, VOLUME } from "../supportcenter/shared/tones";
import { TeamChatService } from "./TeamChatService";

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
  aberta?: boolean;
}
type Listener = (event: TeamEvent) => void;

interface WindowWord {
  tipo: "aberta" | "fechada" | "voltar" | "fechar";
  conversationId?: string;
  org: string;
}

const CHANNEL = "orbiva-chat-interno";
/** Hidden pages run their timers once a minute. */
export const HEARTBEAT = 20_000;
export const HEARTBEAT_TIMEOUT = 70_000;

const isPopOut = () =>
  location.pathname === "/chat-interno" && new URLSearchParams(location.search).get("janela") === "1";

const fileText = ({ attachments = [] }: TeamMessageJson) =>
  attachments.length ? `Arquivo: ${attachments[0].name}` : "";
const textOf = (message: TeamMessageJson) => message.content || fileText(message);

/** Several tabs of one browser ring once. */
async function ringOnce(id: string, ring: () => void): Promise<void> {
  if (!navigator.locks) return ring();
  await navigator.locks.request(`chat-interno ${id}`, { ifAvailable: true }, async (lock) => {
    if (!lock) return;
    ring();
    await new Promise((done) => setTimeout(done, 2000));
  });
}

export const useTeamChat = defineStore("teamChat", () => {
  const app = useAppStore();
  const service = new TeamChatService();
  const conversations = shallowRef<TeamConversationJson[]>([]);
  const people = shallowRef<TeamParticipantJson[]>([]);
  const statuses = reactive(new Map<string, TeamStatusJson>());
  const unreadCount = ref(0);
  const openId = ref("");
  const destacadoAberto = ref(false);
  const pedidoDeJanela = shallowRef<{ conversationId: string }>();
  /** False for whoever looks after the company from outside. */
  const disponivel = ref(true);
  const isLoaded = ref(false);
  const badgeValue = computed(() => (unreadCount.value > 99 ? "99+" : unreadCount.value || ""));
  const listeners = new Set<Listener>();
  const drafts = reactive(new Map<string, Draft>());
  let org = "";
  const ends: (() => void)[] = [];
  let words: BroadcastChannel | undefined;
  let lastBeat = 0;

  const myId = () => app.infoLogin.userId;
  const tell = (event: TeamEvent) => listeners.forEach((listener) => listener(event));
  const noticeTag = (id = "") => `teamchat-${id}`;
  const own = () => statuses.get(myId());
  const isQuiet = () => own()?.availability === "UNAVAILABLE";

  function notice(conversation: TeamConversationJson, author: string, text: string) {
    if (isQuiet() || conversation.sound === "TEAM_SOUND_NONE") return;
    const title = conversation.isGroup ? `${author} em ${conversation.title}` : (conversation.title ?? author);
    void notifyDesktop(title, {
      body: text,
      tag: noticeTag(conversation.conversationId),
      data: { scope: "teamchat", org, conversationId: conversation.conversationId },
    });
  }

  let newest = 0;
  const noticed = new Map<string, string>();
  async function refreshConversations(): Promise<void> {
    const [asked, turn] = [org, ++newest];
    try {
      const answer = await service.listConversations();
      if (asked !== org || turn !== newest) return;
      const isFirst = !isLoaded.value;
      conversations.value = answer.conversations ?? [];
      people.value = answer.people ?? [];
      for (const { id = "", status } of people.value) if (status) statuses.set(id, status);
      unreadCount.value = answer.unreadCount ?? 0;
      isLoaded.value = true;
      for (const conversation of conversations.value) {
        const {
          conversationId = "",
          unread,
          lastMessageAt = "",
          lastMessageAuthorId,
          lastMessagePreview = "",
          sound,
          lastMentionAt,
        } = conversation;
        const isDue =
          unread &&
          conversationId !== openId.value &&
          lastMessageAuthorId !== myId() &&
          noticed.get(conversationId) !== lastMessageAt &&
          (sound !== "TEAM_SOUND_MENTIONS" || lastMentionAt);
        noticed.set(conversationId, lastMessageAt);
        if (isDue && !isFirst)
          notice(
            conversation,
            people.value.find(({ id }) => id === lastMessageAuthorId)?.name ?? "",
            lastMessagePreview,
          );
      }
    } catch (error) {
      if ((error as ErrorRecord).code === "PERMISSION_DENIED") disponivel.value = false;
      else console.error("Erro ao listar as conversas do chat interno", error);
    }
  }

  const change = (id: string, changes: TeamConversationJson) =>
    (conversations.value = conversations.value.map((one) =>
      one.conversationId === id ? { ...one, ...changes } : one,
    ));
  const isForMe = ({ mentionAll, mentionUserIds = [] }: TeamMessageJson) =>
    mentionAll === true || mentionUserIds.includes(myId());

  const taken = new Set<string>();
  function takeMessage(event: TeamEvent) {
    const { message, conversationId = "" } = event;
    if (!message) return;
    const isMine = message.authorId === myId();
    const isOpen = openId.value === conversationId && document.visibilityState === "visible";
    const known = conversations.value.find((one) => one.conversationId === conversationId);
    // One's own comes twice: as the answer, and as everybody gets it.
    const isNew = !taken.has(message.id ?? "");
    taken.add(message.id ?? "");
    if (taken.size > 500) taken.delete(taken.values().next().value!);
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
      if (isUnread && !known.unread) unreadCount.value++;
      noticed.set(conversationId, message.createdAt ?? "");
      conversations.value = [changed, ...conversations.value.filter((one) => one !== known)];
      if (isUnread && (known.sound !== "TEAM_SOUND_MENTIONS" || isForMe(message)))
        notice(changed, message.authorName ?? "", textOf(message));
    }
    const isHeard =
      !known ||
      known.sound === undefined ||
      known.sound === "TEAM_SOUND_ALL" ||
      (known.sound === "TEAM_SOUND_MENTIONS" && isForMe(message));
    if (!isMine && !message.system && isNew && !isQuiet() && !destacadoAberto.value && isHeard)
      void ringOnce(message.id ?? "", () => playTone(MESSAGE_TONE, VOLUME));
    tell({ ...event, minha: isMine, aberta: isOpen });
  }

  function handleTeamChatEvent(event: TeamEvent): void {
    const { type, conversationId = "", message } = event;
    if (type === "read") {
      void closeDesktopNotice(noticeTag(conversationId));
      change(conversationId, { unread: false, unreadMessages: 0 });
      unreadCount.value = event.unreadCount ?? 0;
    } else if (type === "receipt" || type === "typing") tell(event);
    else if (type === "updated") {
      const known = conversations.value.find((one) => one.conversationId === conversationId);
      if (message && known?.lastMessageAt === message.createdAt)
        change(conversationId, {
          lastMessagePreview: message.deleted ? "Mensagem apagada" : message.content || known?.lastMessagePreview,
        });
      tell(event);
    } else if (type === "status") {
      const { userId = "", status = {}, online } = event;
      statuses.set(userId, status);
      if (online && !people.value.some((one) => one.id === userId && one.online))
        people.value = people.value.map((one) => (one.id === userId ? { ...one, online } : one));
    } else if (type === "conversation") {
      void refreshConversations();
      tell(event);
    } else if (type === "message") takeMessage(event);
  }

  /** The other windows of this browser. */
  const say = (tipo: WindowWord["tipo"], conversationId = "") =>
    words?.postMessage({ tipo, conversationId, org } satisfies WindowWord);

  function watchPopOutWindow() {
    words!.onmessage = ({ data }: MessageEvent<WindowWord>) => {
      if (data.org !== org) return;
      if (data.tipo === "aberta") {
        lastBeat = Date.now();
        destacadoAberto.value = true;
      } else if (data.tipo === "fechada" || data.tipo === "voltar") {
        destacadoAberto.value = false;
        if (data.tipo === "voltar" && document.visibilityState === "visible")
          pedidoDeJanela.value = { conversationId: data.conversationId ?? "" };
      }
    };
    const clock = setInterval(() => {
      if (Date.now() - lastBeat > HEARTBEAT_TIMEOUT) destacadoAberto.value = false;
    }, HEARTBEAT);
    ends.push(() => clearInterval(clock));
  }

  function announcePopOutWindow() {
    words!.onmessage = ({ data }: MessageEvent<WindowWord>) => {
      if (data.tipo === "fechar" && data.org === org) window.close();
    };
    say("aberta");
    const clock = setInterval(() => say("aberta"), HEARTBEAT);
    const leave = () => say("fechada");
    addEventListener("pagehide", leave);
    ends.push(() => {
      clearInterval(clock);
      removeEventListener("pagehide", leave);
    });
  }

  function start(): void {
    const id = app.currentOrg.id;
    if (org === id || !id) return;
    if (org) stop();
    org = id;
    disponivel.value = true;
    prepareSound();
    ends.push(
      subscribeRealtime("team-chat", {
        params: { org: id, user: myId() },
        onMessage: handleTeamChatEvent,
        onReconnect: () => {
          void refreshConversations();
          tell({ type: "conversation" });
        },
      }),
    );
    if ("BroadcastChannel" in globalThis) {
      words = new BroadcastChannel(CHANNEL);
      if (isPopOut()) announcePopOutWindow();
      else watchPopOutWindow();
    }
    void refreshConversations();
  }

  function stop(): void {
    for (const end of ends.splice(0)) end();
    words?.close();
    words = undefined;
    org = "";
    newest++;
    conversations.value = [];
    people.value = [];
    statuses.clear();
    drafts.clear();
    noticed.clear();
    unreadCount.value = 0;
    openId.value = "";
    destacadoAberto.value = false;
    isLoaded.value = false;
  }

  // What is being written belongs to its conversation, and is there again in the chat's own window.

  const draftKey = (id: string) => `chat-interno ${myId()} ${org} ${id}`;
  function draftOf(id: string): Draft {
    if (!drafts.has(id)) drafts.set(id, emptyDraft());
    return drafts.get(id)!;
  }
  function recallDraft(id: string): void {
    const draft = draftOf(id);
    const kept = localStorage.getItem(draftKey(id));
    if (kept !== null || !draft.attachments.length) draft.text = kept ?? "";
  }
  function keepDraft(id: string): void {
    const { text } = draftOf(id);
    if (text) localStorage.setItem(draftKey(id), text);
    else localStorage.removeItem(draftKey(id));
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
    draftOf,
    recallDraft,
    keepDraft,
    isPopOut: isPopOut(),
    fechaDestacado: () => say("fechar"),
    voltar: (conversationId: string) => say("voltar", conversationId),
    listen: (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
});
