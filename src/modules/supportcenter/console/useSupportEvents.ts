/** What happens while the console is open: messages, rings and who types, with their sounds and notices. */
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { subscribeRealtime } from "@/core/realtime";
import { useAppStore } from "@/core/stores/app";
import { notifyDesktop, prepareNotices } from "@/modules/notifications/shared/desktopNotification";
import { type CaseRow, toRow } from "../shared/caseRow";
import { channelNumber } from "../shared/channelKinds";
import { fromEvent, fromInteraction } from "../shared/chatMessage";
import { listPreview, previewText } from "../shared/preview";
import { usaPresencaOperadores } from "../shared/visitorPresence";
import { makeBell } from "./bell";
import { takesPart } from "./rings";
import { shouldSound } from "./soundRule";
import type { CaseActions } from "./useCaseActions";
import type { CaseList } from "./useCaseList";
import type { Conversation } from "./useConversation";
import { useRings } from "./useRings";
import type { Console } from "./state";

/** After this time somebody counts as no longer typing, even without an event. */
const TYPING_MS = 10_000;

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each event has a form of its own
type Data = any;

/**
 * Listening begins with this call and lasts until stop. Events for the whole team and those for
 * this operator come by two ways, but both pass through run, which parses them and picks the
 * handler by the event's name.
 */
export function useSupportEvents(
  desk: Console,
  list: CaseList,
  conversation: Conversation,
  actions: CaseActions,
  loadSettings: () => unknown,
) {
  const { state, cases, selected, messages, rings, typing, user, updateRow } = desk;
  // Handed to shouldSound with each message, so it has to live as long as the console and not be
  // made anew per event.
  const seen = new Set<string>();
  const ignored = new Set<string>();
  const org = useAppStore().currentOrg.id;
  const operators = usaPresencaOperadores();
  const bell = makeBell(desk);
  const { dropRings, onRing, loadRescues, accept, reject } = useRings(desk, list, actions, bell);

  // The open conversation may be missing from the list, for instance when it no longer fits the
  // tab, so it is the second place to look. A case that is in neither gives undefined, which the
  // callers must expect.
  const rowOf = (caseId: string) =>
    cases.value.find(({ id }) => id === caseId) ?? (selected.value?.id === caseId ? selected.value : undefined);

  function noticeMessage(caseId: string, message: ReturnType<typeof fromEvent>, data: Data) {
    // A case that rings has a notice of its own with buttons to accept or join; a message notice
    // would compete with it.
    if (!state.preferences.desktopNotifications || rings.value.some((ring) => ring.caseId === caseId)) return;
    const row = rowOf(caseId);
    // A new customer's case is not in the list yet, so the event says whether it is free.
    const isFree = data.is_open !== false && !data.operator_id;
    // Ignoring holds only while the case is free. Once it has an operator, its messages can give
    // notices again.
    if (isFree && ignored.has(caseId)) return;
    const text = previewText(message).slice(0, 120);
    void notifyDesktop(data.visitor_name || row?.visitorName || row?.title || "Nova mensagem no atendimento", {
      ...bell.notice(caseId),
      body: message.isNote ? `Nota de ${message.senderName}: ${text}` : text,
      actions: isFree
        ? [
            { action: "assume", title: "Aceitar" },
            { action: "ignore", title: "Ignorar" },
          ]
        : [],
      backgroundActions: ["ignore"],
    });
  }

  function onNewMessage(data: Data) {
    const caseId: string = data.case_id ?? data.conversation_id ?? "";
    if (!caseId) return;
    const row = rowOf(caseId);
    const message = fromEvent(data, conversation.readerOf(row));
    const isOpen = state.selectedId === caseId;
    // A conversation that was never loaded begins with its page, not with its last message.
    if (messages.has(caseId)) messages.append(caseId, message);
    // A message that has arrived ends the typing sign at once, without waiting for its time to run
    // out.
    if (message.senderType === "visitor" && typing.has(caseId)) typing.delete(caseId);
    // A signal may change the channels for replying, but it does not touch the preview, the unread
    // count or the sound.
    if (message.signal) {
      if (isOpen && row) void conversation.loadReplyChannels(row);
      return;
    }
    if (!message.isNote) {
      // The case's own event may have come first, and has counted this message already.
      if (row?.lastMessageInteractionId !== message.id) {
        // With 2 unread messages, one from the customer makes 3 and one from anybody else makes 0,
        // since the customer has then been answered. The bot flag changes only for a known row
        // outside triage, and only if the event speaks of it.
        updateRow(caseId, {
          lastMessagePreview: listPreview(message),
          lastActivityAt: message.createdAt,
          unreadCount: message.senderType === "visitor" ? (row?.unreadCount ?? 0) + 1 : 0,
          ...(message.channel && { lastMessageChannel: message.channel }),
          ...(row && "with_ai" in data && !row.triageMode && { botActive: Boolean(data.with_ai) }),
        });
      }
      if (message.senderType === "visitor") conversation.forgetChoice(caseId, message);
      if (message.senderType === "visitor" && isOpen) {
        void conversation.markRead();
        // A customer's message allows free text again, and he is answered on the channel where he wrote last.
        const [first, ...others] = desk.replyChannels.value;
        // With a single reply channel that is also the message's channel this is false, and
        // nothing is loaded unless free text was locked. A second channel, or a different first
        // one, makes it true.
        const isElsewhere = others.length > 0 || first?.channelId !== message.channelId;
        if ((conversation.way.value?.sentMessageLocked || isElsewhere) && row) void conversation.loadReplyChannels(row);
      } else if (!row && !isOpen && state.tab === "all") list.reloadSoon();
    }
    // Calls have updated the row by now, but they make no message sound or notice here.
    if (message.call) return;
    // While the console is not active no case counts as open, so the selected conversation is
    // judged like the others.
    const isHeard = shouldSound(message, {
      caseId,
      userId: user.id,
      operatorId: data.operator_id ?? "",
      joinedOperatorIds: data.joined_operator_ids ?? [],
      withAi: Boolean(data.with_ai),
      alertTeamOnAiCases: state.alertTeamOnAiCases,
      openCaseId: state.isActive ? state.selectedId : "",
      inView: desk.isInView(),
      seen,
      lastSound: bell.lastSound(),
      now: Date.now(),
    });
    if (!isHeard) return;
    // Without an operator the message is for whoever takes it, so it sounds like a ring.
    bell.sound(data.operator_id ? state.preferences.messageTone : state.preferences.ringTone);
    noticeMessage(caseId, message, data);
  }

  function onDeleted(data: Data) {
    const caseId: string = data.case_id ?? data.conversation_id ?? "";
    if (!caseId || !data.interaction_id) return;
    conversation.forget(caseId, data.interaction_id);
    updateRow(caseId, {
      lastMessagePreview: data.last_message_preview ?? "",
      lastMessageInteractionId: data.last_message_interaction_id ?? "",
      lastMessageDeliveryStatus: data.last_message_delivery_status ?? "",
    });
  }

  function onTyping(data: Data) {
    if (data.operator_id) return;
    // Empty ids fall through to the next one. The last resort is the visitor's first listed case
    // whose status is not 4; the test of visitor_id keeps an event without one from matching rows
    // that lack it too.
    const caseId: string =
      data.case_id ||
      data.conversation_id ||
      cases.value.find((row) => data.visitor_id && row.visitorId === data.visitor_id && row.status !== 4)?.id;
    if (!caseId) return;
    if (data.state !== "typing") return void typing.delete(caseId);
    // Each event renews the 10 seconds. If no other comes, the clock below removes the sign
    // between 10 and about 11 seconds after the last one.
    typing.set(caseId, {
      state: data.state,
      channel: channelNumber(data.channel) || (rowOf(caseId)?.channelOrigin ?? 0),
      until: Date.now() + TYPING_MS,
    });
  }

  function onCase({ case: item, case_id: id, deleted }: { case?: CaseJson; case_id?: string; deleted?: boolean }) {
    if (deleted) return actions.gone(id!);
    if (!item?.id) return;
    // The known row is spread first, so members that toRow does not make survive the update. The
    // contact count is passed on because the old row is where it is taken from.
    const { sameContactCount = 0, ...known } = rowOf(item.id) ?? ({} as ReturnType<typeof toRow>);
    const row = { ...known, ...toRow(item, sameContactCount) };
    // A merged case hands its drafts over before its row goes and the target opens, so that
    // nothing written is lost. A known case is updated, and leaves the list if it no longer
    // belongs, unless it is open. A new one is put on top only when no filter is set, because a
    // filter cannot be judged here.
    if (item.mergedIntoCaseId) {
      desk.moveDrafts(item.id, item.mergedIntoCaseId);
      cases.value = cases.value.filter((one) => one.id !== item.id);
      if (state.selectedId === item.id) void list.openById(item.mergedIntoCaseId);
    } else if (known.id) {
      updateRow(item.id, row);
      if (!desk.belongs(row) && state.selectedId !== item.id)
        cases.value = cases.value.filter((one) => one.id !== item.id);
    } else if (!desk.isFiltered.value && desk.belongs(row)) cases.value = [row, ...cases.value];
    // Invited, or with a call accepted: from now on he has read what stands before his eyes.
    const wasIn = Boolean(known.id) && takesPart(known as CaseRow, user.id);
    // The known members were copied before the row was updated, so wasIn tells how it stood
    // earlier. Only the step from outside to inside marks the conversation as read, not every
    // later event.
    if (state.selectedId === item.id && !wasIn && takesPart(row, user.id)) void conversation.markRead();
    // For user 8, a case that now rings for 7 loses its ordinary ring; for user 7 it stays. Rescue
    // rings are left to the next test, as they end when the customer is no longer waiting or the
    // user has joined.
    if (row.operatorId || row.ringOperatorId !== user.id)
      dropRings(({ caseId, rescue }) => caseId === item.id && !rescue && !(row.ringOperatorId === user.id));
    if (!row.rescuing || takesPart(row, user.id)) dropRings(({ caseId, rescue }) => caseId === item.id && rescue);
    list.reloadSoon();
  }

  /** A click on a notice, or on one of its buttons. */
  async function onNotice(action: string, caseId: string) {
    // Ignoring and refusing need no window, so both are done before the console is brought to the
    // front.
    if (action === "ignore") return void ignored.add(caseId);
    if (action === "reject-ring") return reject(caseId);
    await list.toFront();
    if (action === "accept-ring" || action === "join") await accept(caseId);
    else {
      // Opening comes before rowOf, because a case known only from its notice may have no row
      // until then.
      await list.openById(caseId);
      // The notice's case, even if another one is open by now.
      const row = rowOf(caseId);
      if (action === "assume" && row) await actions.assume(row);
    }
  }

  let settling: ReturnType<typeof setTimeout> | undefined;
  const team: Record<string, (data: Data) => void> = {
    new_message: onNewMessage,
    message_deleted: onDeleted,
    typing: onTyping,
    case_updated: onCase,
    message_updated: ({ case_id: caseId, interaction }: { case_id: string; interaction: CaseInteractionJson }) => {
      const message = fromInteraction(interaction, conversation.readerOf(rowOf(caseId)));
      messages.change(caseId, message.id, message);
    },
    visitor_updated: ({ visitor }: { visitor: VisitorJson }) => actions.applyVisitor(visitor),
    settings_changed: () => {
      clearTimeout(settling);
      // Each event starts the wait anew: three changes within 200 ms cause one load, 300 ms after
      // the last.
      settling = setTimeout(loadSettings, 300);
    },
  };

  const own: Record<string, (data: Data) => void> = {
    case_ring: onRing,
    ring_ended: ({ case_id: id }) => dropRings(({ caseId }) => caseId === id),
    transfer_returned: ({ text }) => {
      $showMessage({ type: "warning", message: text });
      list.reloadSoon();
    },
    invited: ({ by, visitor_name: name }) => {
      $showMessage({ type: "info", message: `${by} chamou você para a conversa com ${name || "um cliente"}` });
      list.reloadSoon();
    },
  };

  const parse = (data: Data): Data => {
    // Events come as text or as objects. Text that is not JSON gives undefined, which run drops,
    // while a missing content becomes an empty object.
    if (typeof data !== "string") return data ?? {};
    try {
      return JSON.parse(data) as Data;
    } catch {
      return undefined;
    }
  };

  const run = (handlers: typeof team) => (data: Data, event: string) => {
    // A typing event with unreadable content still reaches its handler as an empty object, where
    // it finds no case and ends. Events without a handler of that name are passed over.
    const content = parse(data) ?? (event === "typing" ? {} : undefined);
    if (content) handlers[event]?.(content);
  };

  /** Whatever came while nobody listened is loaded again. */
  function catchUp() {
    void list.reload();
    void loadRescues();
    void loadSettings();
    // The open conversation is loaded again in place, while the others are dropped. Until one of
    // those is loaded anew, onNewMessage does not append to it, so no gap can hide between old and
    // new messages.
    if (selected.value) void conversation.load(selected.value);
    // Drop the cached conversations: messages may have been missed while the connection was down.
    for (const { id } of cases.value) if (id !== state.selectedId) messages.forget(id);
  }

  const end = subscribeRealtime("supportcenter", { params: { org }, onMessage: run(team), onReconnect: catchUp });
  // This source gives the event's name first and the data second, the reverse of what run expects.
  operators.begin((event, data) => run(own)(data, event));

  const clock = setInterval(() => {
    for (const [id, { until }] of typing) if (until <= Date.now()) typing.delete(id);
  }, 1000);

  async function askForNotices() {
    if (!state.preferences.desktopNotifications) return;
    const { getPushDeviceState, usePushNotifications } = await import("@/modules/notifications/shared/device");
    const { isPhoneApp } = await import("@/core/phoneApp");
    // In the phone app the operator is asked in plain words before the system's own request. If he
    // declines, the notices are not prepared either; elsewhere the question is skipped.
    if (isPhoneApp() && (await getPushDeviceState()) === "no-permission") {
      const question =
        "Permitir as notificações para receber as chamadas e as mensagens novas, também com o aplicativo fechado?";
      if (!(await agrees($confirm(question, "Avisos do atendimento")))) return;
      await usePushNotifications().enable();
    }
    await prepareNotices();
  }

  function stop() {
    end();
    operators.leave();
    clearInterval(clock);
    // A settings load that is still waiting would otherwise run after the console has closed.
    clearTimeout(settling);
  }

  return { accept, reject, loadRescues, onNotice, askForNotices, operators, stop, catchUp };
}
