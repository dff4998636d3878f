/** The visitor's side of the conversation, within a page of the company's site. */
import { computed, reactive } from "vue";
import { SiteChatService as calls } from "#schema/supportcenter/visitor/site_calls.js";
import type { SiteCallJson, SiteChatMessageJson } from "#schema/supportcenter/visitor/site_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { visitor as server } from "@/core/visitors/visitor";
import { previewText } from "../shared/preview";
import { playTone, VOLUME } from "../shared/tones";
import { LINK_MS, makeFileLinks } from "./fileLinks";
import { makeInvitation } from "./siteInvitation";
import { type CallEvent, makeSiteLine } from "./siteLine";
import { keep, kept, session } from "./siteMemory";
import { makeTracking, type SiteSign } from "./siteTracking";
import { useSiteSending } from "./useSiteSending";

export function useSiteChat(onCall: (event: CallEvent, data: Record<string, string>) => void) {
  const widgetKey = new URLSearchParams(location.search).get("w") ?? "";
  // Prefix for what is stored, so that widgets with different keys keep separate conversations.
  const place = `site-chat.${widgetKey.slice(0, 16)}`;
  const state = reactive({
    widget: undefined as WidgetConfigJson | undefined,
    companyName: "",
    isOpenNow: true,
    isOpen: false,
    invitation: "",
    messages: [] as SiteChatMessageJson[],
    operatorName: "",
    typing: "",
    mayCall: false,
    me: {} as VisitorJson,
    failure: "",
    seenId: kept(`${place}.seen`),
  });
  // Kept beyond the visit, unlike the open state. Empty until the first tracking answer brings
  // one; read(), tellTyping() and listen() do nothing before that.
  let secret = kept(place);
  let orgId = "";

  // A function, because the secret may change: each request must read the latest one.
  const own = () => ({ widgetKey, secret });

  // What is done to the frame is the site's business.
  const tellSite = (data: object) => parent.postMessage({ siteChat: data }, "*");

  const { outgoing, draft, send, deliver } = useSiteSending({
    own,
    introduce: () => track(true),
    take: (stored) => {
      // read() may have brought the stored message already; it must not appear twice.
      if (!state.messages.some(({ id }) => id === stored.id)) state.messages = [...state.messages, stored];
    },
  });

  const { track, follow, address } = makeTracking(own, (answer) => {
    state.me = answer.visitor ?? {};
    // An answer with the same secret changes only `me`. A new one is kept and the line opened
    // again, since the channel's address contains the secret.
    if (!answer.secret || answer.secret === secret) return;
    secret = answer.secret;
    keep(place, secret);
    listen();
  });

  // What is said.

  const isTheirs = ({ own: isOwn, call }: SiteChatMessageJson) => !isOwn && !call?.call_status;
  const unread = computed(
    () => state.messages.filter((message) => isTheirs(message) && message.id! > state.seenId).length,
  );

  function markSeen() {
    const last = state.messages.at(-1)?.id ?? "";
    // Seen means open and on a visible page. An empty list gives "", which is never greater than
    // seenId, so the mark does not move back.
    if (!state.isOpen || document.hidden || last <= state.seenId) return;
    state.seenId = last;
    keep(`${place}.seen`, last);
  }

  const { withKnownLinks, hasAny } = makeFileLinks();
  // Reads again to renew file addresses. One taken at the last tick is about 240 seconds old, past
  // the 230 up to which withKnownLinks keeps it.
  setInterval(() => state.isOpen && hasAny() && void read(), LINK_MS);

  let reading = 0;
  async function read() {
    if (!secret) return;
    // Reads may overlap; only the newest may write, or a slow older answer would put back an
    // outdated list.
    const turn = ++reading;
    try {
      const answer = await server.call(
        calls.read,
        { ...own(), seen: state.isOpen && !document.hidden },
        { skipDedup: true },
      );
      if (turn !== reading) return;
      // Taken before the list is replaced; afterwards nothing would look new.
      const known = new Set(state.messages.map(({ id }) => id));
      const fresh = (answer.messages ?? []).filter(
        (message) => isTheirs(message) && !known.has(message.id) && message.id! > state.seenId,
      );
      const isFirst = !known.size;
      state.messages = (answer.messages ?? []).map(withKnownLinks);
      state.operatorName = answer.operatorName ?? "";
      state.mayCall = answer.mayCall ?? false;
      state.failure = "";
      if (fresh.length) {
        state.typing = "";
        // The first filling of an open chat is silent, since it is the conversation so far; in a
        // closed chat even that one sounds.
        if (!isFirst || !state.isOpen) playTone("toque", VOLUME / 2);
        if (!state.isOpen)
          state.invitation = previewText({ content: fresh.at(-1)!.content }) || "Você recebeu uma mensagem";
      }
      markSeen();
      // Handed back for `ready`, which looks for a call in it; an outdated or failed read gives
      // undefined.
      return answer;
    } catch (error) {
      if (turn === reading) state.failure = getErrorMessage(error, "Sem conexão com o atendimento.");
    }
  }

  async function identify(given: { name: string; email: string }) {
    const { visitor = {} } = await server.call(calls.identify, { ...own(), ...given });
    state.me = visitor;
  }

  let typedAt = 0;
  function tellTyping() {
    // At most one sign in four seconds, however fast he types.
    if (!secret || Date.now() - typedAt < 4000) return;
    typedAt = Date.now();
    void server.call(calls.type, { ...own(), typing: true }).catch(() => undefined);
  }

  // What comes in.

  const connect = makeSiteLine({
    news: () => void read(),
    // `invitation` is declared further down; that works because this runs only when an event comes
    // in.
    invited: (text) => invitation.invite(text),
    typing: (name) => (state.typing = name),
    call: onCall,
    // Runs at each subscription, so messages and calls missed while the line was down are caught
    // up with.
    ready: () => void read().then((answer) => answer?.call && followCall(answer.call)),
  });
  // Needs both parts, which arrive in either order: begin() brings the organisation, tracking the
  // secret. Whichever comes last opens the line.
  const listen = () => void (secret && orgId && connect(orgId, secret));

  const followCall = (call: SiteCallJson) => {
    const data = { call_id: call.callId!, kind: call.kind!, operator_name: call.operatorName ?? "" };
    // A call that the visitor himself started and that still rings is left alone; passed on as
    // call_ring it would look like one from the team.
    if (call.status === "RINGING" && call.startedBy === "operator") onCall("call_ring", data);
    else if (call.status === "ACCEPTED") onCall("call_accepted", { ...data, again: "true" });
  };

  const callAction = (action: string, more: object = {}, once?: OnceKey) =>
    server.call(calls.call, { ...own(), action, ...more }, { skipDedup: true, once });

  // The site around.

  function setOpen(isOpen: boolean) {
    // Set before read(), which tells the server whether the messages are being seen and moves the
    // mark by it.
    state.isOpen = isOpen;
    state.invitation = "";
    keep(`${place}.open`, isOpen ? "1" : "", session);
    if (isOpen) {
      void read();
      tellSite({ focus: true });
    }
  }

  const talks = () => state.isOpen || state.messages.length > 0;
  const invitation = makeInvitation(place, talks, (text) => {
    state.invitation = text;
    // Not a new page, only word to the server that the invitation was shown.
    void track(false, true);
  });

  addEventListener("message", ({ source, data }) => {
    // Only the page around the frame may steer the chat; messages from other windows are passed
    // over.
    if (source !== parent || !data?.siteChat) return;
    const { open, ...sign } = data.siteChat as SiteSign & { open?: boolean };
    if (typeof open === "boolean") setOpen(open);
    follow(sign);
  });
  document.addEventListener("visibilitychange", () => state.isOpen && void read());

  async function begin() {
    try {
      const { widget, companyName = "", isOpen = false, orgId: org = "" } = await server.call(calls.open, own());
      Object.assign(state, { widget, companyName, isOpenNow: isOpen });
      orgId = org;
      // Set directly rather than through setOpen(), so that going to another page of the site does
      // not ask for the focus; the messages come once the line is ready.
      if (kept(`${place}.open`, session)) state.isOpen = true;
      tellSite({ ready: true });
      if (secret) listen();
      // `address` is passed as a function, since the visitor may be on another page by the time
      // the invitation is due.
      invitation.inviteLater(state.widget ?? {}, address);
    } catch (error) {
      // A site without its chat is better than one with a broken one.
      console.warn("[chat] O chat não está disponível:", error);
    }
  }
  void begin();

  return {
    state,
    draft,
    outgoing,
    unread,
    send,
    deliver,
    identify,
    tellTyping,
    setOpen,
    tellSite,
    callAction,
    hasConversation: computed(() => state.messages.length > 0 || outgoing.length > 0),
  };
}

export type SiteChatState = ReturnType<typeof useSiteChat>;
