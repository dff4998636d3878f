/** The open conversation of the team's chat. What belongs to one conversation never reaches the next. */
import { computed, reactive, ref, shallowRef } from "vue";
import type { TeamConversationJson, TeamMessageJson, TeamParticipantJson } from "#schema/teamchat/teamchat_pb.js";
import { $alert, $confirm } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import type { ChatAttachment, ChatMessage } from "../supportcenter/shared/chatMessage";
import { giveBack, hasContent, type PendingAttachment, takeMessages } from "../supportcenter/shared/drafts";
import { post } from "../supportcenter/shared/posting";
import { typingText } from "../supportcenter/shared/signals";
import { EVERYBODY, mentionsIn, mentionWords, toChatMessage } from "./messages";
import { type TeamEvent, useTeamChat } from "./useTeamChat";

const TYPING_MS = 6000;

/** `isShown`: it stands on the screen, and not behind another page or in a closed panel. */
export function useTeamConversation(focus: () => void, isShown: () => boolean) {
  const chat = useTeamChat();
  const { service } = chat;
  const myId = useAppStore().infoLogin.userId;
  const id = ref("");
  const messages = shallowRef<TeamMessageJson[]>([]);
  const participants = shallowRef<TeamParticipantJson[]>([]);
  const hasMore = ref(false);
  const isLoading = ref(false);
  const hasFailed = ref(false);
  const isLoadingOlder = ref(false);
  const replyTarget = shallowRef<ChatMessage>();
  const outgoing = reactive(new Map<string, { id: string; content: string; files: number; note: string }[]>());
  const transcribing = reactive(new Set<string>());
  const typists = reactive(new Map<string, { name: string; until: number }>());
  let loaded = 0;

  const fail = (error: unknown, text: string) =>
    void $alert({ title: "Chat interno", text: getErrorMessage(error, text), icon: "error" });
  const conversation = computed<TeamConversationJson | undefined>(() =>
    chat.conversations.find((one) => one.conversationId === id.value),
  );
  const isGroup = computed(() => conversation.value?.isGroup === true);
  const others = computed(() => participants.value.filter((one) => one.id !== myId));

  const shown = computed(() => {
    const photos = new Map(participants.value.map((one) => [one.id, one.avatarLink]));
    const words = mentionWords(participants.value, isGroup.value);
    return messages.value.map((message) => {
      const isRead = others.value.length > 0 && others.value.every(({ readId = "" }) => readId >= message.id!);
      return toChatMessage(message, myId, photos.get(message.authorId), words, isRead ? "READ" : "SENT");
    });
  });
  const people = computed(() => [
    ...(isGroup.value ? [EVERYBODY] : []),
    ...others.value.map(({ id: userId = "", name = "" }) => ({ id: userId, nome: name })),
  ]);
  const typing = computed(
    () =>
      typingText(
        [...typists.values()].map(({ name }) => ({ nome: name })),
        isGroup.value,
      )?.texto ?? "",
  );

  const lastId = () => messages.value.at(-1)?.id ?? "";
  const isRead = () => (participants.value.find((one) => one.id === myId)?.readId ?? "") >= lastId();

  async function markRead() {
    const own = id.value;
    if (!own || !isShown() || document.visibilityState !== "visible" || (!conversation.value?.unread && isRead()))
      return;
    const last = lastId();
    participants.value = participants.value.map((one) => (one.id === myId ? { ...one, readId: last } : one));
    try {
      chat.handleTeamChatEvent({ type: "read", conversationId: own, unreadCount: await service.markRead(own) });
    } catch (error) {
      console.warn("Erro ao marcar a conversa como lida", error);
    }
  }

  async function open(next: string) {
    id.value = next;
    if (isShown()) chat.openId = next;
    messages.value = [];
    participants.value = [];
    loaded = 0;
    hasMore.value = false;
    replyTarget.value = undefined;
    typists.clear();
    if (!next) return;
    chat.recallDraft(next);
    isLoading.value = true;
    hasFailed.value = false;
    try {
      const answer = await service.listMessages(next);
      if (id.value !== next) return;
      // What came while the page was on its way is newer than it.
      messages.value = merged(answer.messages, messages.value);
      participants.value = answer.participants;
      loaded = answer.messages.length;
      hasMore.value = answer.hasMore;
      void markRead();
      focus();
    } catch (error) {
      if (id.value !== next) return;
      hasFailed.value = true;
      fail(error, "Não foi possível carregar as mensagens.");
    } finally {
      if (id.value === next) isLoading.value = false;
    }
  }

  function merged(first: readonly TeamMessageJson[], second: readonly TeamMessageJson[]): TeamMessageJson[] {
    const all = new Map([...first, ...second].map((message) => [message.id!, message]));
    return [...all.values()].sort((a, b) => a.id!.localeCompare(b.id!));
  }

  async function loadOlderMessages() {
    const own = id.value;
    if (!own || !hasMore.value || isLoadingOlder.value) return;
    isLoadingOlder.value = true;
    try {
      const answer = await service.listMessages(own, loaded);
      if (id.value !== own) return;
      messages.value = merged(answer.messages, messages.value);
      loaded += answer.messages.length;
      hasMore.value = answer.hasMore;
    } catch (error) {
      if (id.value === own) fail(error, "Não foi possível carregar as mensagens anteriores.");
    } finally {
      isLoadingOlder.value = false;
    }
  }

  /** Everything that was written while the line was down, and the newest page in its present state. */
  async function refreshAfterReconnect() {
    const own = id.value;
    if (!own || isLoading.value) return;
    try {
      const answer = await service.listMessages(own);
      const found = [...answer.messages];
      let after = lastId();
      const isGap = after && found.length > 0 && found[0].id! > after;
      for (let more = isGap; more;) {
        const next = await service.listMessages(own, 0, after);
        found.push(...next.messages);
        after = next.messages.at(-1)?.id ?? after;
        more = next.hasMore && next.messages.length > 0;
      }
      if (id.value !== own) return;
      const before = messages.value.length;
      messages.value = merged(messages.value, found);
      loaded += messages.value.length - before;
      participants.value = answer.participants;
      void markRead();
    } catch (error) {
      console.error("Erro ao atualizar a conversa depois da reconexão", error);
    }
  }

  const change = (message: TeamMessageJson) =>
    (messages.value = messages.value.map((one) => (one.id === message.id ? message : one)));

  /** Each message leaves its draft at once, so that the next one can be written; what is refused comes back. */
  let sending: Promise<unknown> = Promise.resolve();
  function sendTeamMessage({ content, attachments }: { content: string; attachments: PendingAttachment[] }) {
    const own = id.value;
    const draft = chat.draftOf(own);
    const parcels = takeMessages(draft, content, attachments);
    chat.keepDraft(own);
    const target = replyTarget.value;
    replyTarget.value = undefined;
    const [members, isOfGroup] = [participants.value, isGroup.value];
    const list = outgoing.get(own) ?? outgoing.set(own, []).get(own)!;
    for (const [index, parcel] of parcels.entries()) {
      list.push({ id: parcel.once.id, content: parcel.content, files: parcel.attachments.length, note: "Enviando…" });
      const mark = list.at(-1)!;
      sending = sending.then(async () => {
        try {
          await post(parcel, {
            send: (what) =>
              service.sendMessage(
                own,
                what.content,
                what.attachments,
                (!index && target?.id) || "",
                mentionsIn(what.content, members, isOfGroup),
                what.once,
              ),
            read: ({ message }: { message?: TeamMessageJson }) => message,
            take: (message) => message && chat.handleTeamChatEvent({ type: "message", conversationId: own, message }),
            told: (note) => (mark.note = note),
          });
        } catch (error) {
          giveBack(draft, parcel);
          chat.keepDraft(own);
          fail(error, "Não foi possível enviar a mensagem.");
        } finally {
          list.splice(list.indexOf(mark), 1);
        }
      });
    }
  }

  async function edit(message: ChatMessage, content: string) {
    const own = id.value;
    const draft = chat.draftOf(own);
    try {
      const stored = await service.editMessage(own, message.id, content);
      if (stored && id.value === own) change(stored);
    } catch (error) {
      draft.edit ??= { id: message.id, text: content };
      fail(error, "Não foi possível alterar a mensagem.");
    }
  }

  async function remove(message: ChatMessage) {
    const own = id.value;
    if (
      !(await $confirm("Apagar esta mensagem? O conteúdo é removido para todos.", "Apagar mensagem").then(
        () => true,
        () => false,
      ))
    )
      return;
    try {
      const stored = await service.deleteMessage(own, message.id);
      if (stored && id.value === own) change(stored);
    } catch (error) {
      fail(error, "Não foi possível apagar a mensagem.");
    }
  }

  async function react(message: ChatMessage, emoji: string) {
    const own = id.value;
    try {
      const stored = await service.react(own, message.id, emoji);
      if (stored && id.value === own) change(stored);
    } catch (error) {
      fail(error, "Não foi possível reagir à mensagem.");
    }
  }

  async function transcribeAttachment(message: ChatMessage, attachment: ChatAttachment) {
    const own = id.value;
    const key = `${message.id}:${attachment.id}`;
    if (transcribing.has(key)) return;
    transcribing.add(key);
    try {
      const transcription = await service.transcribeAudio(own, message.id, attachment.id);
      const stored = messages.value.find((one) => one.id === message.id);
      if (id.value === own && stored)
        change({
          ...stored,
          attachments: stored.attachments?.map((file) =>
            file.fileId === attachment.id ? { ...file, transcription } : file,
          ),
        });
    } catch (error) {
      fail(error, "Não foi possível transcrever o áudio.");
    } finally {
      transcribing.delete(key);
    }
  }

  let typedAt = 0;
  function tellTyping() {
    if (Date.now() - typedAt < 3000 || !id.value) return;
    typedAt = Date.now();
    void service.tellTyping(id.value).catch(() => undefined);
  }

  function listen(event: TeamEvent) {
    const { type, conversationId, message, userId = "" } = event;
    // Without a name it follows a lost connection.
    if (type === "conversation" && !conversationId) return void refreshAfterReconnect();
    if (!id.value || conversationId !== id.value) return;
    if (type === "message" && message) {
      typists.delete(message.authorId ?? "");
      if (!messages.value.some((one) => one.id === message.id)) loaded++;
      messages.value = merged(messages.value, [message]);
      if (!event.minha) void markRead();
    } else if (type === "updated" && message) change(message);
    else if (type === "typing") typists.set(userId, { name: event.name ?? "", until: Date.now() + TYPING_MS });
    else if (type === "receipt")
      participants.value = participants.value.map((one) =>
        one.id === userId ? { ...one, readId: event.readId, readAt: event.readAt } : one,
      );
    else if (type === "conversation") {
      if (event.deleted) void open("");
      else void refreshAfterReconnect();
    }
  }

  const release = chat.listen(listen);
  const clock = setInterval(() => {
    for (const [userId, { until }] of typists) if (until < Date.now()) typists.delete(userId);
  }, 1000);
  const onSight = () => void markRead();
  document.addEventListener("visibilitychange", onSight);

  /** The text that is being written is kept in the browser; what is on its way, and files, are not. */
  const onUnload = (event: BeforeUnloadEvent) => {
    const isWaiting = [...outgoing.values()].some(({ length }) => length > 0);
    if (isWaiting || (id.value && hasContent({ ...chat.draftOf(id.value), text: "" }))) event.preventDefault();
  };
  window.addEventListener("beforeunload", onUnload);

  function stop() {
    release();
    window.removeEventListener("beforeunload", onUnload);
    clearInterval(clock);
    document.removeEventListener("visibilitychange", onSight);
    if (chat.openId === id.value) chat.openId = "";
  }

  const files = {
    baixaAnexo: (attachment: ChatAttachment) => {
      const message = messages.value.find(({ attachments }) =>
        attachments?.some(({ fileId }) => fileId === attachment.id),
      );
      return service.download(id.value, message?.id ?? "", attachment.id);
    },
  };
  const waiting = computed(() => outgoing.get(id.value) ?? []);

  return {
    id,
    conversation,
    isGroup,
    messages,
    participants,
    shown,
    people,
    typing,
    hasMore,
    isLoading,
    hasFailed,
    isLoadingOlder,
    replyTarget,
    waiting,
    transcribing,
    files,
    myId,
    open,
    loadOlderMessages,
    sendTeamMessage,
    edit,
    remove,
    react,
    transcribeAttachment,
    tellTyping,
    markRead,
    stop,
  };
}
