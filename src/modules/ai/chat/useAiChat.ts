/** The assistant's panel: conversations, the reply that is being written, and what waits for the user's word. */
import { computed, nextTick, ref, shallowRef, toRef } from "vue";
import type { ChatAttachmentJson, ChatMessageJson } from "#schema/ai/chat/chat_pb.js";
import { useWork, useWorks } from "@/core/dialogs/useWork";
import { useRealtimeChannel } from "@/core/realtime";
import { getErrorMessage } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { getAiErrorMessage, handleAiFailure } from "../shared/aiErrors";
import { AiChatService } from "./AiChatService";
import { useReplies } from "./useReplies";
import { isAssistant, useSessions } from "./useSessions";

const SESSION_LIMIT = 50;
/**
 * Three minutes in milliseconds, counted from sending; pieces that arrive do not extend them.
 */
const REPLY_TIMEOUT = 180_000;

interface StreamEvent {
  session_id: string;
  /**
   * Where the piece begins in the reply, compared with the length of the text gathered so far.
   */
  position?: number;
  text?: string;
  name?: string;
  state?: string;
  message?: string;
  code?: string;
}

/** Methods of the conversation's view: to focus its field, and to put back a text that could not be sent. */
interface Conversation {
  focusComposer: () => void;
  restorePrompt: (content: string, attachments: ChatAttachmentJson[]) => void;
}

/**
 * Joins the list of conversations, the reply states and the realtime channel. While a reply is
 * written, its text grows from `delta` events in the state of its conversation; on `done` the
 * stored messages are read and take its place. `conversation` is a function because the view may
 * be absent, so it is asked for at the moment of use.
 */
export function useAiChat(conversation: () => Conversation | null | undefined, service = new AiChatService()) {
  const { sessions, notice, reading, loadSessions, replace, saveTitle, nameSession, pin } = useSessions(service);
  const { states, stateOf, endReply, processingIds } = useReplies();
  const currentId = ref("");
  const messages = shallowRef<ChatMessageJson[]>([]);
  const search = ref("");
  const focusTrigger = ref(0);
  const current = computed(() => sessions.value.find(({ id }) => id === currentId.value));
  // Reads the map directly, because `stateOf` would add an entry and so change reactive state
  // inside a computed value.
  const state = computed(() => (currentId.value ? states.get(currentId.value) : undefined));

  /** Replaces a conversation by what the server has stored. */
  async function reload(id: string) {
    try {
      const session = await service.open(id);
      replace(session);
      // The user may have opened another conversation while the call ran.
      if (id === currentId.value) messages.value = session.messages ?? [];
      // The server's word counts: a reply that ended unnoticed is closed here, and one still being
      // written is marked as running.
      if (!session.replying) endReply(id);
      else stateOf(id).streaming = true;
      return session;
    } catch (failure) {
      if (id === currentId.value) stateOf(id).error = getErrorMessage(failure, "A conversa não pôde ser aberta.");
      return undefined;
    }
  }

  async function select(id: string) {
    currentId.value = id;
    // Emptied before the call, so that the messages of the previous conversation do not stand
    // under the new one.
    messages.value = [];
    await reload(id);
    focusTrigger.value++;
  }

  const creating = useWork("", "inPlace");
  async function create() {
    if (sessions.value.length >= SESSION_LIMIT) {
      notice.value = `Limite de ${SESSION_LIMIT} conversas atingido. Exclua conversas antigas para criar novas.`;
      return;
    }
    const begin = async () => {
      const { record } = await service.crudCreate({ title: "Nova conversa", status: "SESSION_STATUS_ACTIVE" });
      if (!sessions.value.some(({ id }) => id === record.id)) sessions.value = [record, ...sessions.value];
      currentId.value = record.id!;
      messages.value = [];
      notice.value = "";
      focusTrigger.value++;
      // Lets Vue draw the new conversation before its field is focused.
      await nextTick();
      conversation()?.focusComposer();
    };
    await creating.run(begin, {
      lost: (failure) => (notice.value = getErrorMessage(failure, "A conversa não pôde ser criada. Tente de novo.")),
    });
  }

  async function send(content: string, { internal = false, anexos = [] as ChatAttachmentJson[] } = {}) {
    if (typeof content !== "string" || !content) return;
    if (!internal && !content.trim()) return;
    // At the limit `create` returns without a conversation, and `currentId` stays empty.
    if (!currentId.value) await create();
    // Held for the rest of the call: the user may switch conversations during the waits, but
    // state, timer and errors belong to this one.
    const id = currentId.value;
    // The box is empty already, and no conversation has the question.
    if (!id) return void (internal || conversation()?.restorePrompt(content, anexos));
    const own = stateOf(id);
    // Set before the call: a quick reply may end before its answer comes.
    own.autoTitle ||= messages.value.length === 0;
    // Must be read before the next statement resets it.
    const isRepeated = own.isUnsure;
    Object.assign(own, { error: "", streaming: true, isUnsure: false });
    const typed: ChatMessageJson = {
      id: `local-${Date.now()}`,
      role: "MESSAGE_ROLE_USER",
      content,
      attachments: anexos.map(({ name }) => ({ name })),
    };
    if (id === currentId.value) messages.value = [...messages.value, typed];
    // A timer left from an earlier message would otherwise end the new reply too soon.
    clearTimeout(own.timeout);
    own.timeout = setTimeout(() => {
      if (!own.streaming) return;
      endReply(id);
      own.error = "Tempo limite de resposta excedido";
      void reload(id);
    }, REPLY_TIMEOUT);
    try {
      const { chatSession } = await service.sendMessage(id, content, anexos);
      if (chatSession) {
        const { messages: stored, replying: _replying, ...session } = chatSession;
        replace(session);
        // Events may have brought the reply already: a late answer must not take it away.
        if (id === currentId.value && stored && stored.length >= messages.value.length) messages.value = stored;
      }
      // The first try may have come through, and its reply be over.
      if (isRepeated) await reload(id);
    } catch (failure) {
      // Also stops the timer, so that its message cannot replace the error set below.
      endReply(id);
      // Makes the next successful send read the conversation again.
      own.isUnsure = true;
      console.error("[AiChat] Erro ao enviar mensagem:", failure);
      own.error = getAiErrorMessage(failure, "Erro ao enviar mensagem");
      // Finding the message by identity works because `messages` is a shallow ref and does not
      // wrap its items in proxies.
      messages.value = messages.value.filter((message) => message !== typed);
      if (!internal && id === currentId.value) conversation()?.restorePrompt(content, anexos);
    }
  }

  // Keyed by the event's name on the channel; names without a handler are ignored. Events also
  // arrive for conversations that are not open, so the handlers work by `session_id`.
  const events: Record<string, (event: StreamEvent) => void | Promise<void>> = {
    // With `Olá` gathered the length is 3: a piece at position 3 is added, while a repeated one at
    // 0 or a later one at 7 is left out.
    delta({ session_id: id, position = 0, text = "" }) {
      const own = stateOf(id);
      own.streaming = true;
      // A piece that went missing on the way comes with the stored message.
      if (position === own.text.length) own.text += text;
    },
    tool({ session_id: id, name = "", state: step }) {
      const own = stateOf(id);
      // Any state other than `running` counts as the tool's end.
      own.tools = step === "running" ? [...own.tools, name] : own.tools.filter((one) => one !== name);
    },
    async done({ session_id: id }) {
      const own = stateOf(id);
      // Taken and cleared before the first wait, so that a second `done` or a `catchUp` meanwhile
      // does not name the conversation again.
      const wantsTitle = own.autoTitle;
      own.autoTitle = false;
      const session = await reload(id);
      if (session && !session.replying) endReply(id);
      if (wantsTitle) await nameSession(id, session?.messages ?? []);
    },
    error({ session_id: id, message = "", code = "" }) {
      endReply(id);
      stateOf(id).error = message;
      if (id === currentId.value) handleAiFailure({ code, message });
    },
  };

  /** Reads a conversation again: the end of a reply may have been missed while the connection was down. */
  async function catchUp(id: string) {
    // A failed reload gives no messages, so the function returns below and `autoTitle` stays set
    // for a later try.
    const { messages: stored = [], replying } = (await reload(id)) ?? {};
    const own = stateOf(id);
    if (replying || !own.autoTitle || !stored.some(isAssistant)) return;
    own.autoTitle = false;
    await nameSession(id, stored);
  }

  const { currentOrg, infoLogin } = useAppStore();
  useRealtimeChannel("ai-chat", {
    params: { org: currentOrg.id, user: infoLogin.userId },
    onMessage: (data: StreamEvent, name) => void events[name]?.(data),
    onReconnect: () => {
      // The open conversation may also be among those with a running reply; the set has it read
      // once.
      for (const id of new Set([currentId.value, ...processingIds.value])) if (id) void catchUp(id);
    },
  }).connect();

  const removing = useWorks("", "inPlace");
  const remove = (id: string) =>
    removing(id).run(
      async () => {
        await service.crudDelete!(id);
        // Reached only when the server has deleted the conversation; a failure leaves the list as
        // it was.
        sessions.value = sessions.value.filter((one) => one.id !== id);
        if (id === currentId.value) [currentId.value, messages.value] = ["", []];
        notice.value = "";
      },
      { lost: (failure) => (notice.value = getErrorMessage(failure, "A conversa não pôde ser excluída.")) },
    );

  const answering = useWork("", "inPlace");
  function answerAction(actionId: string, approved: boolean) {
    // Fixed before the call, so that an error goes to the conversation the action belongs to, even
    // after a switch.
    const id = currentId.value;
    const answer = async () => {
      stateOf(id).error = "";
      const session = await service.answerAction(id, actionId, approved);
      if (id === currentId.value) messages.value = session?.messages ?? messages.value;
    };
    const lost = (failure: unknown) =>
      (stateOf(id).error = getErrorMessage(failure, "A resposta não foi enviada. Tente de novo."));
    return answering.run(answer, { as: actionId, lost });
  }

  return {
    sessions,
    currentId,
    current,
    messages,
    notice,
    search,
    focusTrigger,
    isLoading: toRef(reading, "isBusy"),
    state,
    processingIds,
    answering: toRef(answering, "doing"),
    loadSessions,
    select,
    create,
    send,
    saveTitle,
    remove,
    pin,
    answerAction,
  };
}
