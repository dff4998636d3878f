/** The visitor's end of a call with the team. */
import { reactive, shallowReactive } from "vue";
import type { IceServerJson } from "#schema/supportcenter/case/calls_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { CallMedia, cameraText, microphoneText, stayAlive, supportsCalls } from "../shared/callMedia";
import { insistOnCall } from "../shared/insist";
import { playTone, VOLUME } from "../shared/tones";
import { keepCall, keptCall } from "./siteMemory";
import type { CallEvent } from "./siteLine";
import type { SiteChatState } from "./useSiteChat";

type Action = SiteChatState["callAction"];

export function useSiteCall(act: () => Action) {
  const call = reactive({
    id: "",
    kind: "video" as "audio" | "video",
    status: "" as "" | "ringing-in" | "ringing-out" | "connecting" | "connected",
    name: "",
    notice: "",
    since: 0,
    isMicOn: true,
    isCameraOn: false,
    isSharing: false,
  });
  const streams = shallowReactive({
    local: undefined as MediaStream | undefined,
    remote: undefined as MediaStream | undefined,
    screen: undefined as MediaStream | undefined,
  });
  let media: CallMedia | undefined;
  let ringing: ReturnType<typeof setInterval> | undefined;
  let ringEnd: ReturnType<typeof setTimeout> | undefined;
  let stopSigns: (() => void) | undefined;
  let early: string[] = [];
  /** Events of the visitor's own call that came before the server had answered its id. */
  let untimely: [CallEvent, Record<string, string>][] = [];
  let iceServers: readonly IceServerJson[] = [];

  /** Changes with each call that ends here. */
  let turn = 0;
  // Remembers the present turn; the function returned says true as soon as clear() has run since.
  // Take it before an await and ask it afterwards.
  const untilOver = () => {
    const own = turn;
    return () => turn !== own;
  };

  const signal = (text: string) => act()("signal", { callId: call.id, signal: text });
  // The default is worked out at the moment of the call. end() asks after clear(), so its request
  // belongs to the new turn and does not count as over from the outset.
  const ask = (action: string, more: object, isOver = untilOver()) =>
    insistOnCall((once) => act()(action, more, once), isOver);

  // Sounds at once and then repeats, every 2.5 seconds for "ring" and every 4 for other tones. It
  // leaves ringEnd alone; whoever rings sets that timer himself.
  function ring(tone: string) {
    const play = () => playTone(tone, VOLUME);
    play();
    clearInterval(ringing);
    ringing = setInterval(play, tone === "ring" ? 2500 : 4000);
  }
  function quiet() {
    clearInterval(ringing);
    clearTimeout(ringEnd);
  }

  // The one way back to rest, whoever ended the call. It tells the server nothing; that is left to
  // end(). The notice passed in stays on show after everything else has been emptied.
  function clear(notice = "") {
    turn++;
    quiet();
    stopSigns?.();
    const old = media;
    // Forgotten before it is closed: the callbacks in open() compare media with their own object,
    // so whatever close() still sets off changes nothing here.
    media = stopSigns = undefined;
    [early, untimely] = [[], []];
    old?.close();
    keepCall("");
    Object.assign(streams, { local: undefined, remote: undefined, screen: undefined });
    Object.assign(call, { id: "", status: "", notice, since: 0, isMicOn: true, isCameraOn: false, isSharing: false });
  }

  function giveSigns() {
    stopSigns?.();
    // The id is held fast, so that signs given up for an earlier call cannot clear a later one.
    const { id } = call;
    stopSigns = stayAlive(signal, () => call.id === id && clear("A chamada terminou."));
  }

  // Sets up the media for the call in `call`, whose id and kind must be set by then. The id is
  // kept for the visit, so that the next page of the site can recognise the call in call_accepted.
  async function open(isInitiator: boolean, isFresh = false) {
    keepCall(call.id);
    const own: CallMedia = new CallMedia({
      iceServers,
      kind: call.kind,
      send: signal,
      // Wrapped in a new MediaStream: shallowReactive notices a new object, but not tracks that
      // change within the same one.
      onLocal: (stream) => media === own && (streams.local = stream && new MediaStream(stream.getTracks())),
      onRemote: (stream) => media === own && (streams.remote = stream),
      onScreen: (stream) => media === own && (streams.screen = stream),
      onState: (state) => {
        if (media !== own) return;
        // A connection that drops and returns keeps its first `since`, so the duration does not
        // start again at zero.
        if (state === "connected")
          Object.assign(call, { status: "connected", notice: "", since: call.since || Date.now() });
        else if (state === "failed") call.notice = "Não foi possível conectar. Verifique a rede.";
        else if (state === "disconnected") call.notice = "Conexão instável…";
      },
    });
    own.onScreenEnded = () => media === own && (call.isSharing = false);
    media = own;
    // Signals that came before there was any media are handed over in the order of their arrival.
    for (const text of early.splice(0)) own.receive(text);
    try {
      await own.start(isInitiator, isFresh);
      // The call may have ended, or another begun, while the devices were being opened.
      if (media !== own) return;
      call.isCameraOn = own.cameraOn;
      if (own.cameraError)
        call.notice = `${cameraText(own.cameraError) || "Não foi possível abrir a câmera."} A chamada segue só com áudio.`;
    } catch (error) {
      if (media !== own) return;
      const text = microphoneText(error) || "Não foi possível acessar a câmera ou o microfone.";
      await end();
      // Set after end(), because the clear() within it empties the notice.
      call.notice = text;
    }
  }

  async function start(kind: "audio" | "video") {
    if (call.status) return;
    if (!supportsCalls()) return void (call.notice = "Este navegador não suporta chamadas de vídeo.");
    // The status is set before the first await, so a second click finds it and returns. Until the
    // id arrives, "ringing-out" with an empty id tells take() to hold events back.
    Object.assign(call, { kind, status: "ringing-out", notice: "" });
    const isOver = untilOver();
    try {
      const answer = await ask("start", { kind }, isOver);
      const { callId = "" } = answer.call ?? {};
      // The visitor hung up while the server was still answering. end() had no id to send then, so
      // the call that now exists is ended here.
      if (isOver()) return void (callId && (await ask("end", { callId })));
      if (!callId) return clear("Ninguém pode atender agora. Escreva a sua mensagem.");
      iceServers = answer.iceServers ?? [];
      call.id = callId;
      giveSigns();
      ring("ringback");
      // Checks id and status again, so that a call answered or replaced in the meantime is not
      // ended as unanswered.
      ringEnd = setTimeout(() => call.id === callId && call.status === "ringing-out" && void end("no_answer"), 45_000);
      // Replayed only now that call.id is set, as the handlers compare ids: a call_accepted that
      // overtook the answer would otherwise be lost.
      for (const [event, data] of untimely.splice(0)) take(event, data);
    } catch (error) {
      if (!isOver()) clear(getErrorMessage(error, "Não foi possível iniciar a chamada."));
    }
  }

  async function accept() {
    if (call.status !== "ringing-in") return;
    quiet();
    // Leaves "ringing-in" before waiting, so that a second accept() does nothing and a call_taken
    // no longer clears the call.
    call.status = "connecting";
    const isOver = untilOver();
    try {
      const answer = await ask("accept", { callId: call.id }, isOver);
      // Nothing to tell the server here: the id was known, so end() has already sent it.
      if (isOver()) return;
      iceServers = answer.iceServers ?? [];
      giveSigns();
      await open(false);
    } catch (error) {
      if (!isOver()) clear(getErrorMessage(error, "Não foi possível atender a chamada."));
    }
  }

  // Id and status are copied first because clear() wipes them. The page is at rest at once, and a
  // request that fails is passed over. Without an id there is nothing to send; start() sees to
  // that case.
  async function end(reason = "") {
    const { id, status } = call;
    clear(reason === "no_answer" ? "Ninguém atendeu. Escreva a sua mensagem." : "");
    if (!id) return;
    await ask(status === "ringing-in" ? "reject" : "end", { callId: id, reason }).catch(() => undefined);
  }

  const begin = (id: string, status: typeof call.status, { kind, operator_name: name }: Record<string, string>) =>
    Object.assign(call, { id, kind: kind === "audio" ? "audio" : "video", status, name });

  const onEvent: { [Event in CallEvent]?: (id: string, data: Record<string, string>) => void } = {
    call_ring(id, data) {
      if (call.status) return;
      begin(id, "ringing-in", data);
      call.notice = "";
      ring("ring");
      // Nobody picked up: the ringing stops here without a word to the server.
      ringEnd = setTimeout(() => call.id === id && call.status === "ringing-in" && clear(), 47_000);
    },
    call_accepted(id, data) {
      // `again` is set by followCall() in useSiteChat when the line is there. A page at rest
      // resumes only the call whose id was kept in this visit; one in the midst of a call falls
      // through to the next case or ignores it.
      if (data.again && !call.status && keptCall() === id) {
        // The visitor has gone to another page of the site: the call goes on there.
        begin(id, "connecting", data);
        giveSigns();
        void open(true, true);
      } else if (call.id === id && call.status === "ringing-out") {
        quiet();
        Object.assign(call, { status: "connecting", name: data.operator_name });
        void open(true);
      }
    },
    call_taken(id) {
      if (call.id === id && call.status === "ringing-in") clear();
    },
    call_ended(id) {
      if (call.id !== id) return;
      if (call.status === "connected") playTone("fim", VOLUME);
      // Only a visitor whose own call was still ringing is told that nobody could answer;
      // otherwise the call closes without a notice.
      clear(call.status === "ringing-out" ? "Ninguém pôde atender. Escreva a sua mensagem." : "");
    },
    call_signal(id, { signal: text }) {
      if (call.id !== id) return;
      // Signals may come before open() has made the media; they wait in `early` until then.
      if (media) media.receive(text);
      else early.push(text);
    },
  };

  function take(event: CallEvent, data: Record<string, string>) {
    // While the server has not yet given the id, no event can be matched to the call, so they wait
    // for start() to replay them.
    if (call.status === "ringing-out" && !call.id) untimely.push([event, data]);
    else onEvent[event]?.(data.call_id ?? "", data);
  }

  return {
    call,
    streams,
    start,
    accept,
    end,
    take,
    // Without media the microphone counts as on, the state in which a call begins.
    toggleMic: () => void (call.isMicOn = media?.toggleMic() ?? true),
    toggleCamera: async () => {
      // If the camera fails, isCameraOn keeps its value and the call goes on with a notice.
      try {
        call.isCameraOn = (await media?.toggleCamera()) ?? false;
      } catch (error) {
        call.notice = cameraText(error) || "Não foi possível abrir a câmera.";
      }
    },
    // A share that is refused or fails counts as not sharing.
    toggleScreen: async () => void (call.isSharing = (await media?.toggleScreen().catch(() => false)) ?? false),
  };
}
