/** What is written in the open conversation, until the customer has it. */
import { computed, reactive, shallowReactive, watch } from "vue";
import type { CaseInteractionJson, CaseReplyChannelJson } from "#schema/supportcenter/case/case_pb.js";
import { $showMessage } from "@/core/dialogs";
import { tell, useWorks } from "@/core/dialogs/useWork";
import { makeMutex } from "@/core/mutex";
import { getErrorMessage, isRefusal } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import type { CaseRow } from "../shared/caseRow";
import { channelNumber } from "../shared/channelKinds";
import { type ChatMessage, fromInteraction } from "../shared/chatMessage";
import type { OutgoingTemplate } from "../shared/ChatService";
import { emptyDraft, giveBack, type OutgoingMessage, type PendingAttachment, takeMessages } from "../shared/drafts";
import { post } from "../shared/posting";
import { rememberPhrase } from "../shared/phrases";
import { listPreview, previewText } from "../shared/preview";
import { logged } from "../shared/logged";
import type { Console } from "./state";

interface Waiting {
  id: string;
  content: string;
  files: number;
  note: string;
  /** An internal note, which only colleagues see. */
  isNote: boolean;
  /** Id of the last message at the time of sending: an equal one after it is this message. */
  after: string;
}

export interface TemplateTarget {
  item: CaseRow;
  channelId: string;
  recipient: string;
}

export interface SendingHooks {
  /** The first answer to somebody whom nobody had. */
  firstAnswer: (caseId: string) => void;
  /** What the customer now has. */
  sent: (caseId: string, text: string) => void;
}

/** The operator did not want the message to go to whoever it would have reached. */
class HeldBack extends Error {}

interface Sent {
  content?: string;
  message?: { text?: string };
  attachments?: PendingAttachment[];
  aiSuggestionUse?: number;
  asAssistant?: boolean;
  /** The message was not typed into the field: what stands there is another one, and stays. */
  isApart?: boolean;
}

interface Dispatch {
  isNote?: boolean;
  send: (message: OutgoingMessage) => Promise<CaseInteractionJson | undefined>;
  take: (stored: CaseInteractionJson | undefined, message: OutgoingMessage) => void;
  failed: (error: unknown) => void;
}

export function useConversationSending(
  desk: Console,
  settleWay: (item: CaseRow) => Promise<CaseReplyChannelJson | undefined>,
  hooks: SendingHooks,
) {
  const { service, state, selected, messages, user, updateRow } = desk;
  const replyTargets = shallowReactive(new Map<string, ChatMessage>());
  // Opening a conversation again drops the message that was quoted there before.
  watch(
    () => state.selectedId,
    (id) => replyTargets.delete(id),
  );
  const outgoing = reactive(new Map<string, Waiting[]>());
  const readerOf = (item?: CaseRow) => ({ userId: user.id, userName: user.name, visitorId: item?.visitorId });

  /** What the server would answer, for the rare answer that is empty. */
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
      content: previewText(target),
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

  /** Mutex by conversation: its messages are sent one after the other. */
  const oneByOne = makeMutex();

  /** Shows a message at once, and sends it after those before it. */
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
    return oneByOne(async () => {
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
    }, caseId);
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
    // The field is free at once: a second Enter must not find the same text there.
    const settled = settleWay(item);
    let channel: CaseReplyChannelJson["channel"];
    const isFirst = !item.operatorId;
    const sign = state.preferences.signWithName;
    replyTargets.delete(caseId);
    for (const [index, message] of takeMessages(isApart ? emptyDraft() : draft, content, attachments).entries()) {
      const quoted = index ? undefined : target;
      void dispatch(caseId, message, {
        send: async (what) => {
          const way = await settled;
          if (!way) throw new HeldBack();
          channel = way.channel;
          return service.sendMessage(
            caseId,
            what.content,
            channelNumber(channel),
            what.attachments,
            quoted?.id ?? "",
            null,
            sign,
            aiSuggestionUse,
            asAssistant,
            way.channelId,
            what.once,
            way.recipient,
          );
        },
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
          if (isRefusal(error, "DONE_BY_OTHER"))
            return void $showMessage({ type: "info", message: getErrorMessage(error, "") });
          giveBack(draft, message);
          if (quoted && !replyTargets.has(caseId)) replyTargets.set(caseId, quoted);
          if (error instanceof HeldBack) return;
          logged("enviar mensagem")(error);
          tell("alert", "Não foi possível enviar", error, "Falha ao enviar a mensagem. Tente novamente.");
        },
      });
    }
  }

  const templating = useWorks("Enviar modelo");
  /** To whom and through what it goes is settled when the template is looked for: another conversation may open meanwhile. */
  const sendTemplate = (
    { item, channelId, recipient }: TemplateTarget,
    text: string,
    template: OutgoingTemplate,
    once: OnceKey,
  ) =>
    templating(item.id).run(
      async () => {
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
      },
      { failed: "Não foi possível enviar o modelo.", lost: logged("enviar modelo") },
    );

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
          logged("adicionar nota")(error);
          giveBack(draft, message);
          tell("alert", "Nota interna", error, "Não foi possível adicionar a nota.");
        },
      });
    }
  }

  /** Messages being sent. One may be in the conversation already while its answer is missing, and then shows once. */
  const waiting = computed(() =>
    (outgoing.get(state.selectedId) ?? []).filter(({ content, after }) => {
      const list = messages.get(state.selectedId);
      const newer = list.slice(list.findIndex(({ id }) => id === after) + 1);
      return !content || !newer.some((message) => message.authorId === user.id && message.content === content);
    }),
  );
  const isSending = computed(() => [...outgoing.values()].some((list) => list.length > 0));

  return { replyTargets, waiting, isSending, readerOf, send, sendTemplate, addNote };
}
