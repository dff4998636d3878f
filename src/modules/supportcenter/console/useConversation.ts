/** What is read and written in the open conversation. */
import { computed, shallowReactive, toRef, watch } from "vue";
import type { CaseInteractionJson, CaseReplyChannelJson } from "#schema/supportcenter/case/case_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useLoad } from "@/core/dialogs/useLoad";
import { tell } from "@/core/dialogs/useWork";
import type { CaseRow } from "../shared/caseRow";
import { type ChatAttachment, type ChatMessage, fromInteraction } from "../shared/chatMessage";
import { previewText } from "../shared/preview";
import { logged } from "../shared/logged";
import { joinPage } from "./messageStore";
import { takesPart } from "./rings";
import type { Console } from "./state";
import { type SendingHooks, useConversationSending } from "./useConversationSending";
import { useMessageSteps } from "./useMessageSteps";

export function useConversation(desk: Console, hooks: SendingHooks) {
  const { service, state, selected, messages, user, updateRow } = desk;
  const hasMore = shallowReactive(new Map<string, boolean>());
  /** Conversations whose messages could not be read. */
  const unread = shallowReactive(new Set<string>());
  const shown = computed(() => (state.selectedId ? messages.get(state.selectedId) : []));

  /** The channel on which the answer goes. Until the channels are loaded, the server uses that of the case. */
  const way = computed(() => {
    const ways = desk.replyChannels.value;
    const chosen = desk.chosenChannels.get(state.selectedId);
    const isChosen = ({ channelId, recipient }: CaseReplyChannelJson) =>
      channelId === chosen?.channelId && recipient === chosen?.recipient;
    return (chosen && ways.find(isChosen)) ?? ways[0];
  });
  const sending = useConversationSending(desk, (item) => settleWay(item), hooks);
  const steps = useMessageSteps(desk, sending.readerOf);
  const toMessages = (list: readonly CaseInteractionJson[], item: CaseRow) =>
    list.map((message) => fromInteraction(message, sending.readerOf(item)));

  /** Read is what somebody has before his eyes who takes part; a colleague who looks on has read it for nobody. */
  const mayMark = (item: CaseRow) => takesPart(item, user.id) && desk.isInView();

  const loading = useLoad();
  async function load(item: CaseRow) {
    const isRead = mayMark(item);
    // Stores the messages under their case, even if another one is open by then.
    const read = async () => {
      const page = await service.getMessages(item.id, { markRead: isRead });
      const list = toMessages(page.interactions, item);
      const joined = joinPage(messages.get(item.id), list);
      // Older messages stay loaded, so `hasMore` keeps its value for them.
      if (joined.length === list.length || !hasMore.has(item.id)) hasMore.set(item.id, page.hasMore);
      messages.replace(item.id, joined);
      unread.delete(item.id);
      if (isRead) updateRow(item.id, { unreadCount: 0 });
    };
    const lost = (error: unknown) => {
      logged("carregar mensagens")(error);
      unread.add(item.id);
      if (state.selectedId === item.id && !messages.has(item.id))
        tell("alert", "Conversa", error, "Não foi possível carregar a conversa.");
    };
    await loading.run(read, () => {}, { lost });
  }

  async function markRead() {
    const item = selected.value;
    if (!item?.unreadCount || !mayMark(item)) return;
    updateRow(item.id, { unreadCount: 0 });
    await service.getMessages(item.id, { limit: 1, markRead: true }).catch(() => undefined);
  }

  const older = useLoad();
  async function loadOlder() {
    const item = selected.value;
    const oldest = item && messages.get(item.id).find(({ id }) => id);
    if (!item || !oldest || older.isBusy || !hasMore.get(item.id)) return;
    await older.run(
      () => service.getMessages(item.id, { beforeId: oldest.id }),
      (page) => {
        messages.prepend(item.id, toMessages(page.interactions, item));
        hasMore.set(item.id, page.hasMore);
      },
      { lost: logged("carregar mensagens anteriores") },
    );
  }

  const asking = useLoad();
  let asked: Promise<unknown> = Promise.resolve();
  const loadReplyChannels = (item: CaseRow) =>
    (asked = asking.run(
      () => service.replyChannels(item.id),
      (found) => {
        if (state.selectedId === item.id) desk.replyChannels.value = found;
      },
      { lost: logged("carregar os canais de resposta") },
    ));

  /** For whom the operator has begun to write, by conversation: several people may take part in one. */
  const meant = new Map<string, string>();
  watch(
    () => [state.selectedId, Boolean(state.selectedId && desk.draftOf(state.selectedId).text), way.value?.visitorId],
    ([id, isWriting, visitorId]) => {
      if (!isWriting) meant.delete(id as string);
      else if (visitorId && !meant.has(id as string)) meant.set(id as string, visitorId as string);
    },
  );

  function chooseWay(one: CaseReplyChannelJson) {
    desk.chosenChannels.set(state.selectedId, one);
    if (one.visitorId) meant.set(state.selectedId, one.visitorId);
  }

  /** Where several people take part, whose words are quoted gets the answer. */
  function answerTo({ senderType, senderId, channelId }: ChatMessage) {
    const ways = desk.replyChannels.value;
    if (senderType !== "visitor" || ways.every(({ visitorId }) => visitorId === ways[0]?.visitorId)) return;
    const own = ways.filter(({ visitorId }) => visitorId === senderId);
    const one = own.find((candidate) => candidate.channelId === channelId) ?? own[0];
    if (one) chooseWay(one);
  }

  /** The answer goes where the customer wrote last. What was chosen before holds only for an answer to him that is being written. */
  function forgetChoice(caseId: string, { senderId }: ChatMessage) {
    const { visitorId = "" } = desk.chosenChannels.get(caseId) ?? {};
    if ((visitorId && visitorId !== senderId) || !desk.hasDraft(caseId)) desk.chosenChannels.delete(caseId);
  }

  /**
   * Where an answer goes. If somebody else has written since it was begun, the operator says whether it is for him; if not, it comes back into the
   * field. An operator who has gone on to the next customer answers whom he had before him.
   */
  async function settleWay(item: CaseRow): Promise<CaseReplyChannelJson | undefined> {
    const { id } = item;
    const [begun, before] = [way.value ?? desk.chosenChannels.get(id) ?? {}, meant.get(id)];
    // Who was on the site when his conversation was opened may have left it since.
    const mayHaveLeft = begun.channel === "CHANNEL_WEB" && desk.replyChannels.value.length > 1;
    if (mayHaveLeft && !desk.chosenChannels.has(id)) await loadReplyChannels(item);
    if (asking.isBusy) await asked;
    if (state.selectedId !== id) return begun;
    const now = way.value ?? begun;
    const { visitorId, visitorName, recipient } = now;
    if (!before || !visitorId || before === visitorId) return now;
    const name = visitorName || recipient;
    const question = `${name} escreveu enquanto você respondia, e a mensagem vai para ${name}. Enviar assim?`;
    return (await agrees($confirm(question, { title: "Para quem vai a resposta", type: "error" }))) ? now : undefined;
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

  return {
    shown,
    hasMore,
    unread,
    isLoading: toRef(loading, "isBusy"),
    isLoadingOlder: toRef(older, "isBusy"),
    way,
    files,
    load,
    markRead,
    loadOlder,
    loadReplyChannels,
    chooseWay,
    answerTo,
    forgetChoice,
    ...sending,
    ...steps,
    quoteText: (message: ChatMessage) => previewText(message),
  };
}

export type Conversation = ReturnType<typeof useConversation>;
