/**
 * The operator's one call: with the visitor of a site, or over the company's telephone line. It belongs to the page and not
 * to the console, so that it goes on while he looks something up elsewhere.
 */
import { watch } from "vue";
import { $showMessage } from "@/core/dialogs";
import { formatPhone } from "@/core/format/text";
import { prepareSound } from "@/core/kit/media/sound";
import { subscribeRealtime } from "@/core/realtime";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { closeDesktopNotice, notifyDesktop } from "@/modules/notifications/shared/desktopNotification";
import { CallMedia, cameraText, microphoneText, stayAlive, supportsCalls } from "../shared/callMedia";
import { ChatService } from "../shared/ChatService";
import { insistOnCall } from "../shared/insist";
import { PhoneMedia } from "../shared/phoneMedia";
import { playTone, VOLUME } from "../shared/tones";
import { callState, callStreams, type CurrentCall } from "./callState";

/** What the console does for calls: names the customer of a case, and opens the case. */
export interface CallHost {
  personOf: (caseId: string) => { name?: string; avatar?: string } | undefined;
  open: (caseId: string) => unknown;
}

const RING_MS = 45_000;
const RING_AGAIN = { "ringing-in": 2500, "ringing-out": 4000 };

let service: ChatService | undefined;
const server = () => (service ??= new ChatService());
let media: CallMedia | PhoneMedia | undefined;
let ringTimer: ReturnType<typeof setTimeout> | undefined;
let ringing: ReturnType<typeof setInterval> | undefined;
let clock: ReturnType<typeof setInterval> | undefined;
let stopSigns: (() => void) | undefined;
let stopWatching: (() => void) | undefined;
/** Events of a dialled phone call that came before the server had answered its id. */
let early: { kind: "accepted" | "ended"; callId: string; status?: string }[] = [];
/** WebRTC signals that came before the connection was made. */
let earlySignals: string[] = [];
let host: CallHost | undefined;
let isMuted = () => false;

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each event has a form of its own
type Data = any;

const warn = (message: string) => $showMessage({ type: "warning", message });
const failure = (error: unknown, fallback: string) => warn(getErrorMessage(error, fallback));
const isUnsupported = (error: unknown) => (error as Error | undefined)?.message === "unsupported";

function stopRinging() {
  clearTimeout(ringTimer);
  clearInterval(ringing);
}

function ring(tone: "ring" | "ringback", milliseconds: number, whenOver: () => void) {
  stopRinging();
  prepareSound();
  const play = () => {
    if (!isMuted()) playTone(tone, VOLUME);
  };
  play();
  ringing = setInterval(play, RING_AGAIN[tone === "ring" ? "ringing-in" : "ringing-out"]);
  ringTimer = setTimeout(whenOver, milliseconds);
}

const noticeTag = (callId: string) => `supportcenter-call-${callId}`;

function clearCall(): void {
  if (callState.call?.status === "ringing-in") void closeDesktopNotice(noticeTag(callState.call.callId));
  stopRinging();
  removeEventListener("pagehide", leavePage);
  clearInterval(clock);
  stopSigns?.();
  stopWatching?.();
  clock = stopSigns = stopWatching = undefined;
  const old = media;
  media = undefined;
  old?.close();
  [early, earlySignals] = [[], []];
  Object.assign(callStreams, { local: undefined, remote: undefined, screen: undefined });
  Object.assign(callState, {
    call: undefined,
    isOpen: false,
    notice: "",
    seconds: 0,
    isMicOn: true,
    isCameraOn: false,
    isSharing: false,
    isAnswering: false,
  });
  follow();
}

function connected() {
  const { call } = callState;
  if (!call) return;
  callState.notice = "";
  call.status = "connected";
  if (clock) return;
  const since = Date.now();
  clock = setInterval(() => (callState.seconds = Math.floor((Date.now() - since) / 1000)), 1000);
}

const isCurrent = (callId: string) => callState.call?.callId === callId;

/** Whoever closes the page hangs up. What still rings for him rings again when he is back. */
function leavePage() {
  const { caseId, callId, status } = callState.call ?? {};
  if (caseId && callId && status !== "ringing-in")
    void server()
      .endCall(caseId, callId, "", true)
      .catch(() => undefined);
}

function begin(call: CurrentCall) {
  callState.call = call;
  addEventListener("pagehide", leavePage);
  const store = useAppStore();
  // Hang up when the operator signs out or enters another company.
  stopWatching = watch(() => store.isAuthenticated && store.currentOrg.id, clearCall);
  follow();
}

function giveSigns({ caseId, callId }: CurrentCall) {
  stopSigns?.();
  stopSigns = stayAlive(
    (signal) => server().callSignal(caseId, callId, signal),
    () => {
      if (!isCurrent(callId)) return;
      warn("A chamada terminou.");
      clearCall();
    },
  );
}

export async function endCall(reason = ""): Promise<void> {
  const { call } = callState;
  if (!call) return;
  if (call.status === "ringing-in") return declineCall();
  const { caseId, callId } = call;
  if (call.status === "connected") playTone("fim", VOLUME);
  clearCall();
  if (!callId) return;
  try {
    await server().endCall(caseId, callId, reason);
  } catch (error) {
    console.warn("[call] O fim da chamada não chegou ao servidor:", error);
    // The server ends a call without signs of life by itself; a second try spares the customer the wait.
    setTimeout(
      () =>
        void server()
          .endCall(caseId, callId, reason)
          .catch(() => undefined),
      3000,
    );
  }
}

export async function declineCall(): Promise<void> {
  const { call } = callState;
  if (call?.status !== "ringing-in") return;
  clearCall();
  await server()
    .rejectCall(call.caseId, call.callId)
    .catch((error: unknown) => console.warn("[call] Falha ao recusar a chamada:", error));
}

async function startMedia(isInitiator: boolean) {
  const { call } = callState;
  if (!call || call.kind === "phone") return;
  const { caseId, callId } = call;
  const own: CallMedia = new CallMedia({
    iceServers: call.iceServers,
    kind: call.kind,
    send: (signal) => server().callSignal(caseId, callId, signal),
    onLocal: (stream) => media === own && (callStreams.local = stream && new MediaStream(stream.getTracks())),
    onRemote: (stream) => media === own && (callStreams.remote = stream),
    onScreen: (stream) => media === own && (callStreams.screen = stream),
    onState: (state) => {
      if (media !== own || !isCurrent(callId)) return;
      if (state === "connected") connected();
      else if (state === "failed") callState.notice = "Não foi possível conectar. Verifique a rede.";
      else if (state === "disconnected") callState.notice = "Conexão instável…";
    },
  });
  own.onScreenEnded = () => media === own && (callState.isSharing = false);
  media = own;
  callState.isOpen = true;
  for (const signal of earlySignals.splice(0)) own.receive(signal);
  try {
    await own.start(isInitiator);
    if (media !== own) return;
    callState.isCameraOn = own.cameraOn;
    if (own.cameraError)
      warn(`${cameraText(own.cameraError) || "Não foi possível abrir a câmera."} A chamada segue só com áudio.`);
  } catch (error) {
    if (media !== own) return;
    console.warn("[call] falha ao abrir a mídia:", error);
    warn(
      isUnsupported(error)
        ? "Este navegador não suporta chamadas de vídeo."
        : microphoneText(error) || "Não foi possível acessar a câmera ou o microfone.",
    );
    await endCall();
  }
}

let isStarting = false;
/** Events of a call to a visitor that came before the server had answered its id. */
let untimely: [event: string, data: Data][] = [];
/** Calls the visitor of the open conversation. */
export async function startCall(
  { id, visitorName, visitorAvatarUrl }: { id: string; visitorName?: string; visitorAvatarUrl?: string },
  kind: "video" | "audio" = "video",
): Promise<void> {
  if (!id || callState.call || isStarting) return;
  if (!supportsCalls()) return void warn("Este navegador não suporta chamadas de vídeo.");
  isStarting = true;
  try {
    const { interaction, iceServers = [] } = await insistOnCall(
      (once) => server().startCall(id, kind, once),
      () => false,
      (message) => $showMessage({ type: "info", message }),
    );
    if (!interaction?.id) throw new Error("chamada sem id");
    const callId = interaction.id;
    begin({
      callId,
      caseId: interaction.caseId || id,
      kind,
      status: "ringing-out",
      peerName: visitorName || "Cliente",
      peerAvatar: visitorAvatarUrl ?? "",
      number: "",
      startedBy: "operator",
      iceServers,
    });
    giveSigns(callState.call!);
    ring(
      "ringback",
      RING_MS,
      () => isCurrent(callId) && callState.call?.status === "ringing-out" && void endCall("no_answer"),
    );
    isStarting = false;
    for (const [event, data] of untimely.splice(0)) callEvents[event](data);
  } catch (error) {
    failure(error, "Não foi possível iniciar a chamada.");
  } finally {
    isStarting = false;
    untimely = [];
  }
}

function makePhoneMedia(): PhoneMedia {
  const own: PhoneMedia = new PhoneMedia({
    onRemote: (stream) => media === own && (callStreams.remote = stream),
    onState: (state) => {
      if (media !== own) return;
      if (state === "connected") {
        callState.notice = "";
        if (callState.call?.status === "connecting") connected();
      } else if (state === "failed") callState.notice = "Não foi possível conectar o áudio. Verifique a rede.";
      else if (state === "disconnected") callState.notice = "Conexão instável…";
    },
  });
  media = own;
  callState.isOpen = true;
  return own;
}

function phoneFailure(error: unknown, fallback: string) {
  clearCall();
  if (isUnsupported(error)) warn("Este navegador não faz ligações.");
  else if (microphoneText(error)) warn(microphoneText(error));
  else failure(error, fallback);
}

export async function acceptCall(): Promise<void> {
  const { call } = callState;
  if (call?.status !== "ringing-in" || callState.isAnswering) return;
  callState.isAnswering = true;
  stopRinging();
  const { caseId, callId } = call;
  void closeDesktopNotice(noticeTag(callId));
  if (call.kind === "phone") return answerPhone(call);
  try {
    const { iceServers = [] } = await insistOnCall(
      (once) => server().acceptCall(caseId, callId, once),
      () => !isCurrent(callId),
    );
    if (!isCurrent(callId)) return hangUpUnheard(caseId, callId);
    Object.assign(callState.call!, { status: "connecting", iceServers });
    giveSigns(callState.call!);
    openCase(caseId);
    await startMedia(false);
  } catch (error) {
    if (!isCurrent(callId)) return void hangUpUnheard(caseId, callId);
    clearCall();
    failure(error, "Não foi possível atender a chamada.");
  }
}

/** Ends a call that was given up while the server was still connecting it. */
const hangUpUnheard = (caseId: string, callId: string) =>
  server()
    .endCall(caseId, callId, "")
    .catch(() => undefined);

/**
 * Answering stops the ringing at the colleagues at once, since opening the microphone takes a while. If that fails, the
 * call rings anew, so that the caller still finds somebody.
 */
async function answerPhone({ caseId, callId }: CurrentCall) {
  const own = makePhoneMedia();
  const isOver = () => media !== own;
  const tell = (isAnswering: boolean) =>
    server().callSignal(caseId, callId, JSON.stringify({ type: "answering", data: isAnswering }));
  const fail = (error: unknown) => isOver() || phoneFailure(error, "Não foi possível atender a ligação.");
  // If the answer is lost, the next call to the server tells whether a colleague was quicker.
  const claim = tell(true).catch((error: unknown) => hasErrorCode(error, "NO_RESPONSE") || fail(error));
  let offer: string;
  try {
    offer = await own.offer();
  } catch (error) {
    if (isOver()) return;
    fail(error);
    await claim;
    return void tell(false).catch(() => undefined);
  }
  try {
    const { sdp = "" } = await insistOnCall((once) => server().answerPhoneCall(caseId, callId, offer, once), isOver);
    if (isOver()) return void hangUpUnheard(caseId, callId);
    callState.call!.status = "connecting";
    giveSigns(callState.call!);
    openCase(caseId);
    await own.answer(sdp);
  } catch (error) {
    fail(error);
  }
}

/** Dials a number over the company's line. */
export async function startPhoneCall(number: string, caseId = "", name = ""): Promise<void> {
  if (!number) return;
  if (callState.call) return void warn("Encerre a chamada em andamento antes de ligar.");
  if (!supportsCalls()) return void warn("Este navegador não faz ligações.");
  begin({
    callId: "",
    caseId,
    kind: "phone",
    status: "ringing-out",
    peerName: name || formatPhone(number) || number,
    peerAvatar: "",
    number,
    startedBy: "operator",
    iceServers: [],
  });
  const own = makePhoneMedia();
  const call = callState.call as CurrentCall | undefined;
  try {
    const offer = await own.offer();
    const { interaction = {}, sdp = "" } = await insistOnCall(
      (once) => server().startPhoneCall(number, offer, caseId, once),
      () => media !== own,
    );
    const callId = interaction.id ?? "";
    if (media !== own) {
      // The operator has hung up meanwhile.
      await server()
        .endCall(interaction.caseId || caseId, callId, "")
        .catch(() => undefined);
      return;
    }
    Object.assign(call!, { callId, caseId: interaction.caseId || caseId });
    giveSigns(call!);
    await own.answer(sdp);
    const told = early.filter((event) => event.callId === callId);
    early = [];
    const ended = told.find(({ kind }) => kind === "ended");
    if (ended) return ended.status ? tellEnd(ended.status) : clearCall();
    if (told.length) connected();
    else
      ring("ringback", RING_MS, () => isCurrent(callId) && call!.status === "ringing-out" && void endCall("no_answer"));
    openCase(call!.caseId);
  } catch (error) {
    if (media === own) phoneFailure(error, "Não foi possível ligar.");
  }
}

const openCase = (caseId: string) => void (caseId && host?.open(caseId));

const endings: Record<string, string> = {
  BUSY: "A linha está ocupada.",
  DECLINED: "A chamada foi recusada.",
  MISSED: "Ninguém atendeu.",
};
function tellEnd(status: string) {
  const { call } = callState;
  if (call?.startedBy === "operator" && endings[status]) $showMessage({ type: "info", message: endings[status] });
  else if (call?.status === "connected") playTone("fim", VOLUME);
  clearCall();
}

const callEvents: Record<string, (data: Data) => void> = {
  call_ring(data) {
    const callId: string = data.call_id ?? "";
    if (!callId || callState.call) return;
    const caseId: string = data.case_id || data.conversation_id || "";
    const person = host?.personOf(caseId);
    const kind = data.kind === "audio" || data.kind === "phone" ? data.kind : "video";
    begin({
      callId,
      caseId,
      kind,
      status: "ringing-in",
      peerName: data.visitor_name || person?.name || (data.number && formatPhone(data.number)) || "Cliente",
      peerAvatar: person?.avatar ?? "",
      number: data.number ?? "",
      startedBy: "visitor",
      iceServers: [],
    });
    // The operator may be looking at another window.
    if (document.visibilityState === "hidden" || !document.hasFocus()) {
      const { currentOrg } = useAppStore();
      void notifyDesktop(`${callState.call!.peerName} está ligando`, {
        tag: noticeTag(callId),
        requireInteraction: true,
        data: { scope: "supportcenter", org: currentOrg.id, caseId },
      });
    }
    ring(
      "ring",
      Number(data.ring_timeout_seconds) * 1000 || RING_MS,
      () => isCurrent(callId) && callState.call?.status === "ringing-in" && clearCall(),
    );
  },
  call_accepted({ call_id: callId = "" }) {
    const { call } = callState;
    if (call?.kind === "phone" && !call.callId) return void early.push({ kind: "accepted", callId });
    if (!call || !isCurrent(callId) || call.status !== "ringing-out") return;
    stopRinging();
    if (call.kind === "phone") return connected();
    call.status = "connecting";
    void startMedia(true);
  },
  call_ended({ call_id: callId = "", reason, by, operator_id: operatorId, status = "" }) {
    const { call } = callState;
    if (call?.kind === "phone" && !call.callId) return void early.push({ kind: "ended", callId, status });
    if (!call || !isCurrent(callId)) return;
    if (reason === "answered") {
      // The user himself has just answered the call on this page.
      if (call.status !== "ringing-in" || (callState.isAnswering && operatorId === useAppStore().infoLogin.userId))
        return;
      if (by) $showMessage({ type: "info", message: `${by} atendeu a chamada` });
      return clearCall();
    }
    tellEnd(status);
  },
  call_signal({ call_id: callId, signal }) {
    if (!isCurrent(callId)) return;
    if (media instanceof CallMedia) media.receive(signal);
    else earlySignals.push(signal);
  },
};

let listeners = 0;
let end: (() => void) | undefined;
/** Listens to events of calls while a console is open, and as long as a call goes on. */
function follow() {
  const isWanted = listeners > 0 || Boolean(callState.call);
  if (isWanted && !end) {
    const { currentOrg, infoLogin } = useAppStore();
    end = subscribeRealtime("supportcenter-operator", {
      params: { org: currentOrg.id, user: infoLogin.userId },
      onMessage: (data, event) => {
        if (isStarting && event !== "call_ring" && Object.hasOwn(callEvents, event)) untimely.push([event, data]);
        else callEvents[event]?.(data);
      },
      // The other side may have hung up meanwhile: the answer to the next sign tells.
      onReconnect: () => callState.call?.callId && callState.call.status !== "ringing-in" && giveSigns(callState.call),
    });
  } else if (!isWanted) {
    end?.();
    end = undefined;
  }
}

/** An open console takes the calls of customers. */
export function takeCalls(own: CallHost, muted: () => boolean): () => void {
  host = own;
  isMuted = muted;
  listeners++;
  follow();
  return () => {
    listeners--;
    if (host === own) host = undefined;
    follow();
  };
}

export const toggleMic = (): void => void (callState.isMicOn = media?.toggleMic() ?? true);

export async function toggleCamera(): Promise<void> {
  try {
    callState.isCameraOn = (await media?.toggleCamera()) ?? false;
  } catch (error) {
    warn(cameraText(error) || "Não foi possível abrir a câmera.");
  }
}

export async function toggleScreen(): Promise<void> {
  if (!(media instanceof CallMedia)) return;
  try {
    callState.isSharing = await media.toggleScreen();
  } catch {
    // The operator closed the browser's dialog without choosing a window.
    callState.isSharing = false;
  }
}
