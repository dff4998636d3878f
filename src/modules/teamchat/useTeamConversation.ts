/** The open conversation of the team's chat. What belongs to one conversation never reaches the next. */
import { computed, ref, shallowRef, toRef } from "vue";
import type { TeamConversationJson, TeamMessageJson, TeamParticipantJson } from "#schema/teamchat/teamchat_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useAppStore } from "@/core/stores/app";
import type { ChatAttachment } from "../supportcenter/shared/chatMessage";
import { EVERYBODY, mentionWords, toChatMessage } from "./messages";
import { type TeamEvent, useTeamChat } from "./useTeamChat";
import { useTeamMessageSteps } from "./useTeamMessageSteps";
import { useTeamSending } from "./useTeamSending";
import { useTeamTyping } from "./useTeamTyping";

/** Messages in their order, each once; of two states of the same one the later list has the newer. */
function merged(first: readonly TeamMessageJson[], second: readonly TeamMessageJson[]): TeamMessageJson[] {
  const all = new Map([...first, ...second].map((message) => [message.id!, message]));
  return [...all.values()].sort((a, b) => a.id!.localeCompare(b.id!));
}

/** `isShown`: it stands on the screen, and not behind another page or in a closed panel. */
export function useTeamConversation(focus: () => void, isShown: () => boolean) {
  const chat = useTeamChat();
  const { service } = chat;
  const myId = useAppStore().infoLogin.userId;
  const id = ref("");
  const messages = shallowRef<TeamMessageJson[]>([]);
  const participants = shallowRef<TeamParticipantJson[]>([]);
  const hasMore = ref(false);
  const hasFailed = ref(false);
  const page = useLoad("Chat interno");
  const olderPage = useLoad("Chat interno");
  let loaded = 0;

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
  const typing = useTeamTyping(id, isGroup);
  const sending = useTeamSending(id, participants, isGroup);
  const steps = useTeamMessageSteps(id, messages);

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
    sending.replyTarget.value = undefined;
    typing.nobody();
    olderPage.drop();
    if (!next) return page.drop();
    chat.recallDraft(next);
    hasFailed.value = false;
    await page.run(
      () => service.listMessages(next),
      (answer) => {
        // Keep messages that came by events while the page was loading.
        messages.value = merged(answer.messages, messages.value);
        participants.value = answer.participants;
        loaded = answer.messages.length;
        hasMore.value = answer.hasMore;
        void markRead();
        focus();
      },
      { failed: "Não foi possível carregar as mensagens.", lost: () => (hasFailed.value = true) },
    );
  }

  async function loadOlderMessages() {
    const own = id.value;
    if (!own || !hasMore.value || olderPage.isBusy) return;
    await olderPage.run(
      () => service.listMessages(own, loaded),
      (answer) => {
        messages.value = merged(answer.messages, messages.value);
        loaded += answer.messages.length;
        hasMore.value = answer.hasMore;
      },
      { failed: "Não foi possível carregar as mensagens anteriores." },
    );
  }

  /** Everything that was written while the line was down, and the newest page in its present state. */
  async function refreshAfterReconnect() {
    const own = id.value;
    if (!own || page.isBusy) return;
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

  function listen(event: TeamEvent) {
    const { type, conversationId, message, userId = "" } = event;
    // An event without a conversation follows a lost connection.
    if (type === "conversation" && !conversationId) return void refreshAfterReconnect();
    if (!id.value || conversationId !== id.value) return;
    if (type === "message" && message) {
      typing.ends(message.authorId ?? "");
      if (!messages.value.some((one) => one.id === message.id)) loaded++;
      messages.value = merged(messages.value, [message]);
      if (!event.minha) void markRead();
    } else if (type === "updated" && message) steps.replace(message);
    else if (type === "typing") typing.begins(userId, event.name);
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
  const onSight = () => void markRead();
  document.addEventListener("visibilitychange", onSight);

  function stop() {
    release();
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
  return {
    id,
    conversation,
    isGroup,
    messages,
    participants,
    shown,
    people,
    typing: typing.typing,
    hasMore,
    isLoading: toRef(page, "isBusy"),
    hasFailed,
    isLoadingOlder: toRef(olderPage, "isBusy"),
    files,
    myId,
    open,
    loadOlderMessages,
    ...sending,
    ...steps,
    tellTyping: typing.tellTyping,
    markRead,
    stop,
  };
}
