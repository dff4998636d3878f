/** What is read and written in the open conversation. */
import { computed, reactive, ref, shallowReactive } from "vue";
import type { CaseInteractionJson, CaseReplyChannelJson } from "#schema/supportcenter/case/case_pb.js";
import { $alert, $confirm } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import type { CaseRow } from "../shared/caseRow";
import { channelNumber } from "../shared/channelKinds";
import { type ChatAttachment, type ChatMessage, fromInteraction } from "../shared/chatMessage";
import type { OutgoingTemplate } from "../shared/ChatService";
import { emptyDraft, giveBack, type OutgoingMessage, type PendingAttachment, takeMessages } from "../shared/drafts";
import { post } from "../shared/posting";
import { rememberPhrase } from "../shared/phrases";
import { listPreview, previewText } from "../shared/preview";
import { joinPage } from "./messageStore";
import { takesPart } from "./rings";
import type { Console } from "./state";

interface Waiting {
  id: string;
  content: string;
  files: number;
  note: string;
  /** For colleagues alone. */
  isNote: boolean;
  /** The last message at the time: whatever equals it and came later is this one. */
  after: string;
}

export interface TemplateTarget {
  item: CaseRow;
  channelId: string;
  recipient: string;
}

interface Hooks {
  /** The first answer to somebody whom nobody had. */
  firstAnswer: (caseId: string) => void;
  /** What the customer now has. */
  sent: (caseId: string, text: string) => void;
}

export function useConversation(desk: Console, hooks: Hooks) {
  const { service, state, selected, messages, user, updateRow } = desk;
  const hasMore = shallowReactive(new Map<string, boolean>());
  const replyTargets = shallowReactive(new Map<string, ChatMessage>());
  const outgoing = reactive(new Map<string, Waiting[]>());
  const transcribing = reactive(new Set<string>());
  const isLoading = ref(false);
  /** Conversations whose messages could not be read. */
  const unread = shallowReactive(new Set<string>());
  const isLoadingOlder = ref(false);
  const queues = new Map<string, Promise<unknown>>();

  const readerOf = (item?: CaseRow) => ({ userId: user.id, userName: user.name, visitorId: item?.visitorId });
  const toMessages = (list: readonly CaseInteractionJson[], item?: CaseRow) =>
    list.map((message) => fromInteraction(message, readerOf(item)));
  const shown = computed(() => (state.selectedId ? messages.get(state.selectedId) : []));

  /** Read is what somebody has before his eyes who takes part; a colleague who looks on has read it for nobody. */
  const mayMark = (item: CaseRow) => takesPart(item, user.id) && desk.isInView();

  async function load(item: CaseRow) {
    isLoading.value = true;
    const isRead = mayMark(item);
    try {
      const page = await service.getMessages(item.id, { markRead: isRead });
      const held = messages.get(item.id);
      const list = toMessages(page.interactions, item);
      const joined = joinPage(held, list);
      // Older ones that are held stay, and with them what is known of those before.
      if (joined.length === list.length || !hasMore.has(item.id)) hasMore.set(item.id, page.hasMore);
      messages.replace(item.id, joined);
      unread.delete(item.id);
      if (isRead) updateRow(item.id, { unreadCount: 0 });
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar mensagens:", error);
      unread.add(item.id);
      if (state.selectedId === item.id && !messages.has(item.id))
        void $alert({
          title: "Conversa",
          text: getErrorMessage(error, "Não foi possível carregar a conversa."),
          icon: "error",
        });
    } finally {
      if (state.selectedId === item.id) isLoading.value = false;
    }
  }

  async function markRead() {
    const item = selected.value;
    if (!item?.unreadCount || !mayMark(item)) return;
    updateRow(item.id, { unreadCount: 0 });
    await service.getMessages(item.id, { limit: 1, markRead: true }).catch(() => undefined);
  }

  async function loadOlder() {
    const item = selected.value;
    const oldest = item && messages.get(item.id).find(({ id }) => id);
    if (!item || !oldest || isLoadingOlder.value || !hasMore.get(item.id)) return;
    isLoadingOlder.value = true;
    try {
      const page = await service.getMessages(item.id, { beforeId: oldest.id });
      messages.prepend(item.id, toMessages(page.interactions, item));
      hasMore.set(item.id, page.hasMore);
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar mensagens anteriores:", error);
    } finally {
      isLoadingOlder.value = false;
    }
  }

  async function loadReplyChannels(item: CaseRow) {
    try {
      const found = await service.replyChannels(item.id);
      if (state.selectedId === item.id) desk.replyChannels.value = found;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar os canais de resposta:", error);
    }
  }

  /** Where the answer goes. Until the ways are known, the server takes the case's own. */
  const way = computed(() => {
    const ways = desk.replyChannels.value;
    const chosen = desk.chosenChannels.get(state.selectedId);
    const isChosen = ({ channelId, recipient }: CaseReplyChannelJson) =>
      channelId === chosen?.channelId && recipient === chosen?.recipient;
    return (chosen && ways.find(isChosen)) ?? ways[0];
  });

  /** Messages of one conversation leave one after the other. */
  function inTurn(caseId: string, work: () => Promise<void>) {
    const next = (queues.get(caseId) ?? Promise.resolve()).then(work);
    queues.set(caseId, next);
    return next;
  }

  function localMessage(content: string, channel: number, target?: ChatMessage): ChatMessage {
    const now = new Date();
    const message = fromInteraction(
      {
        id: String(+now),
        content,
        createdAt: now.toISOString(),
        authorType: "CASE_AUTHOR_TYPE_OPERATOR",
        authorId: user.id,
        authorName: user.name,
      },
      readerOf(),
    );
    const replyPreview = target && {
      interactionId: target.id,
      authorName: target.senderName,
      content: target.content,
      channel: target.channel,
    };
    return { ...message, channel, replyToInteractionId: target?.id ?? "", replyPreview };
  }

  function take(caseId: string, message: ChatMessage) {
    messages.append(caseId, message);
    updateRow(caseId, {
      lastMessagePreview: listPreview(message),
      lastMessageChannel: message.channel,
      lastActivityAt: message.createdAt,
      unreadCount: 0,
      waitingSince: undefined,
    });
  }

  interface Sent {
    content?: string;
    message?: { text?: string };
    attachments?: PendingAttachment[];
    aiSuggestionUse?: number;
    asAssistant?: boolean;
    /** It was never in the field: what stands there is another message. */
    isApart?: boolean;
  }

  function send(input: string | Sent) {
    const item = selected.value;
    const {
      attachments = [],
      aiSuggestionUse = 0,
      asAssistant = false,
      isApart = false,
      ...given
    } = typeof input === "string" ? { content: input } : input;
    const content = (given.content ?? given.message?.text ?? "").trim();
    if (!item || (!content && !attachments.length)) return;
    const caseId = item.id;
    const draft = desk.draftOf(caseId);
    const target = replyTargets.get(caseId);
    // Before the ways are known, the one that he has chosen holds all the same.
    const { channel, channelId, recipient } = way.value ?? desk.chosenChannels.get(caseId) ?? {};
    const isFirst = !item.operatorId;
    const sign = state.preferences.signWithName;
    replyTargets.delete(caseId);
    for (const [index, message] of takeMessages(isApart ? emptyDraft() : draft, content, attachments).entries()) {
      const quoted = index ? undefined : target;
      void dispatch(caseId, message, {
        send: (what) =>
          service.sendMessage(
            caseId,
            what.content,
            channelNumber(channel),
            what.attachments,
            quoted?.id ?? "",
            null,
            sign,
            aiSuggestionUse,
            asAssistant,
            channelId,
            what.once,
            recipient,
          ),
        take: (stored, what) => {
          take(
            caseId,
            stored
              ? fromInteraction(stored, readerOf(item))
              : localMessage(what.content, channelNumber(channel), quoted),
          );
          if (!asAssistant) state.phrases = rememberPhrase(state.phrases, what.content);
          if (isFirst && !asAssistant) hooks.firstAnswer(caseId);
          hooks.sent(caseId, what.content);
        },
        failed: (error) => {
          console.warn("[SupportCenter Chat] Falha ao enviar mensagem:", error);
          giveBack(draft, message);
          if (quoted && !replyTargets.has(caseId)) replyTargets.set(caseId, quoted);
          void $alert({
            title: "Não foi possível enviar",
            text: getErrorMessage(error, "Falha ao enviar a mensagem. Tente novamente."),
            icon: "error",
          });
        },
      });
    }
  }

  interface Dispatch {
    isNote?: boolean;
    send: (message: OutgoingMessage) => Promise<CaseInteractionJson | undefined>;
    take: (stored: CaseInteractionJson | undefined, message: OutgoingMessage) => void;
    failed: (error: unknown) => void;
  }

  /** Shown at once, and sent when those before it have gone. */
  function dispatch(caseId: string, message: OutgoingMessage, { isNote = false, failed, ...steps }: Dispatch) {
    const list = outgoing.get(caseId) ?? outgoing.set(caseId, []).get(caseId)!;
    list.push({
      id: message.once.id,
      content: message.content,
      files: message.attachments.length,
      note: isNote ? "Salvando…" : "Enviando…",
      isNote,
      after: messages.get(caseId).at(-1)?.id ?? "",
    });
    const own = list.at(-1)!;
    return inTurn(caseId, async () => {
      try {
        await post(message, {
          ...steps,
          read: ({ interaction }: { interaction?: CaseInteractionJson }) => interaction,
          told: (note) => (own.note = note),
        });
      } catch (error) {
        failed(error);
      } finally {
        list.splice(list.indexOf(own), 1);
      }
    });
  }

  /** To whom and through what it goes is settled when the template is looked for: another conversation may open meanwhile. */
  async function sendTemplate(
    { item, channelId, recipient }: TemplateTarget,
    text: string,
    template: OutgoingTemplate,
    once: OnceKey,
  ): Promise<boolean> {
    try {
      const stored = await service.sendMessage(
        item.id,
        text,
        1,
        [],
        "",
        template,
        undefined,
        0,
        false,
        channelId,
        once,
        recipient,
      );
      if (stored) take(item.id, fromInteraction(stored, readerOf(item)));
      if (!item.operatorId) hooks.firstAnswer(item.id);
      return true;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao enviar modelo:", error);
      void $alert({
        title: "Enviar modelo",
        text: getErrorMessage(error, "Não foi possível enviar o modelo."),
        icon: "error",
      });
      return false;
    }
  }

  function addNote() {
    const item = selected.value;
    const draft = item && desk.noteOf(item.id);
    if (!item || !draft?.text.trim()) return;
    for (const message of takeMessages(draft, draft.text.trim(), [])) {
      void dispatch(item.id, message, {
        isNote: true,
        send: ({ content, once }) => service.addNote(item.id, content, once),
        take: (stored, { content }) => {
          const local = (): ChatMessage => ({
            ...localMessage(content, 0),
            senderType: "system",
            senderName: "Nota interna",
            isNote: true,
          });
          messages.append(item.id, stored ? fromInteraction(stored, readerOf(item)) : local());
        },
        failed: (error) => {
          console.warn("[SupportCenter Chat] Falha ao adicionar nota:", error);
          giveBack(draft, message);
          void $alert({
            title: "Nota interna",
            text: getErrorMessage(error, "Não foi possível adicionar a nota."),
            icon: "error",
          });
        },
      });
    }
  }

  async function edit(message: ChatMessage, content: string) {
    const caseId = state.selectedId;
    if (!caseId || !message.id) return;
    const draft = desk.draftOf(caseId);
    try {
      const changed = await service.editMessage(caseId, message.id, content);
      messages.change(caseId, message.id, {
        content: changed?.content ?? content,
        editedAt: changed?.editedAt ?? new Date().toISOString(),
      });
    } catch (error) {
      draft.edit ??= { id: message.id, text: content };
      void $alert({
        title: "Não foi possível editar",
        text: getErrorMessage(error, "Falha ao editar a mensagem. Tente novamente."),
        icon: "error",
      });
    }
  }

  async function remove(message: ChatMessage) {
    const caseId = state.selectedId;
    const isSure = await $confirm("Apagar esta mensagem? O conteúdo é removido para todos.", "Apagar mensagem").then(
      () => true,
      () => false,
    );
    if (!isSure) return;
    try {
      await service.deleteMessage(caseId, message.id);
      forget(caseId, message.id);
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao apagar mensagem:", error);
      void $alert({
        title: "Apagar mensagem",
        text: getErrorMessage(error, "Não foi possível apagar a mensagem."),
        icon: "error",
      });
    }
  }

  /** Neither the message nor what quotes it keeps its words. */
  function forget(caseId: string, id: string) {
    const draft = desk.draftOf(caseId);
    if (draft.edit?.id === id) draft.edit = undefined;
    messages.change(caseId, id, {
      deleted: true,
      content: "",
      attachments: [],
      sharedContacts: [],
      pix: undefined,
      reactions: [],
      linkPreview: undefined,
    });
    for (const quoting of messages.get(caseId)) {
      if (quoting.replyToInteractionId === id && quoting.replyPreview)
        messages.change(caseId, quoting.id, { replyPreview: { ...quoting.replyPreview, content: "" } });
    }
  }

  async function react(message: ChatMessage, emoji: string) {
    const item = selected.value;
    if (!item) return;
    try {
      const changed = await service.reactToMessage(item.id, message.id, emoji);
      if (changed)
        messages.change(item.id, message.id, { reactions: fromInteraction(changed, readerOf(item)).reactions });
    } catch (error) {
      void $alert({
        title: "Reagir",
        text: getErrorMessage(error, "Não foi possível reagir à mensagem."),
        icon: "error",
      });
    }
  }

  async function transcribe(message: ChatMessage, attachment: ChatAttachment) {
    const caseId = state.selectedId;
    const key = `${message.id}:${attachment.id}`;
    if (transcribing.has(key)) return;
    transcribing.add(key);
    try {
      const transcription = await service.transcribeMessageAudio(caseId, message.id, attachment.id);
      const held = messages.get(caseId).find(({ id }) => id === message.id);
      if (held)
        messages.change(caseId, message.id, {
          attachments: held.attachments.map((file) => (file.id === attachment.id ? { ...file, transcription } : file)),
        });
    } catch (error) {
      void $alert({ title: "Não foi possível transcrever o áudio", text: getErrorMessage(error), icon: "error" });
    } finally {
      transcribing.delete(key);
    }
  }

  /** A file of the open conversation, by an address that is good for the moment. */
  const files = {
    async baixaAnexo(attachment: ChatAttachment): Promise<Blob> {
      const { link = "", headerName, headerValue = "" } = await service.linkDoAnexo(state.selectedId, attachment.id);
      const response = await fetch(
        service.fileAddress(link),
        headerName ? { headers: { [headerName]: headerValue } } : undefined,
      );
      if (!response.ok) throw new Error(`resposta ${response.status}`);
      return response.blob();
    },
  };

  /** On their way. One whose answer is still missing may stand in the conversation already, and then shows once. */
  const waiting = computed(() =>
    (outgoing.get(state.selectedId) ?? []).filter(({ content, after }) => {
      const list = shown.value;
      const newer = list.slice(list.findIndex(({ id }) => id === after) + 1);
      return !content || !newer.some((message) => message.authorId === user.id && message.content === content);
    }),
  );

  const isSending = computed(() => [...outgoing.values()].some((list) => list.length > 0));

  return {
    shown,
    hasMore,
    unread,
    replyTargets,
    waiting,
    transcribing,
    isLoading,
    isLoadingOlder,
    isSending,
    way,
    files,
    readerOf,
    load,
    markRead,
    loadOlder,
    loadReplyChannels,
    send,
    sendTemplate,
    addNote,
    edit,
    remove,
    forget,
    react,
    transcribe,
    quoteText: (message: ChatMessage) => previewText(message),
  };
}

export type Conversation = ReturnType<typeof useConversation>;
