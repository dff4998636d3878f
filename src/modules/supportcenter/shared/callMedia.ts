/** Sound and pictures of a call between two browsers, for both of its sides. */
import { insist } from "./insist";

export interface IceServer {
  urls?: string[];
  username?: string;
  credential?: string;
}

export interface CallSignal {
  type: "offer" | "answer" | "candidate" | "camera" | "screen" | "alive";
  data?: unknown;
}

interface CallMediaOptions {
  iceServers?: readonly IceServer[];
  kind: "audio" | "video";
  /** Hands a signal to the other side. */
  send: (signal: string) => Promise<unknown>;
  onLocal?: (stream: MediaStream | undefined) => void;
  onRemote?: (stream: MediaStream) => void;
  /** The other side shows its screen, or does so no longer. */
  onScreen?: (stream: MediaStream | undefined) => void;
  onState?: (state: RTCPeerConnectionState) => void;
}

export const supportsCalls = (): boolean =>
  Boolean(globalThis.RTCPeerConnection && navigator.mediaDevices?.getUserMedia);

const reasons: Record<string, [camera: string, microphone: string]> = {
  NotAllowedError: [
    "O navegador não tem permissão para usar a câmera.",
    "O navegador não tem permissão para usar o microfone.",
  ],
  NotFoundError: ["Nenhuma câmera foi encontrada.", "Nenhum microfone foi encontrado."],
  NotReadableError: ["A câmera está em uso por outro programa.", "O microfone está em uso por outro programa."],
};
const nameOf = (error: unknown) => (error as { name?: string } | undefined)?.name ?? "";
export const cameraText = (error: unknown): string => reasons[nameOf(error)]?.[0] ?? "";
export const microphoneText = (error: unknown): string => reasons[nameOf(error)]?.[1] ?? "";

const FIRST_SIGN = 2000;
const ALIVE_EVERY = 20_000;

/** Confirms that this page is there for its call, soon and then again and again: otherwise the server ends it. */
export function stayAlive(send: (signal: string) => Promise<unknown>, onGone: () => void): () => void {
  const tell = () =>
    void send(JSON.stringify({ type: "alive" })).catch((error: unknown) => {
      if ((error as { code?: string } | undefined)?.code === "NOT_FOUND") onGone();
    });
  // What ends at once, such as on a busy line, says why by itself.
  const first = setTimeout(tell, FIRST_SIGN);
  const clock = setInterval(tell, ALIVE_EVERY);
  return () => {
    clearTimeout(first);
    clearInterval(clock);
  };
}
const VIDEO = { width: { ideal: 1280 }, height: { ideal: 720 } };

/**
 * The first offer has room for everything: voice, camera and screen. What is switched on later takes its place there, so
 * that nothing needs to be agreed upon again.
 */
export class CallMedia {
  cameraError: unknown;
  private peer?: RTCPeerConnection;
  private local?: MediaStream;
  private screen?: MediaStream;
  private isInitiator = false;
  private isClosed = false;
  /** The other side's camera is on. Its place in the connection is always there. */
  private isSeeing = false;
  private sending: Promise<unknown> = Promise.resolve();
  private receiving: Promise<unknown> = Promise.resolve();
  /** What came before our own microphone was open. */
  private early: CallSignal[] | undefined = [];
  private candidates: RTCIceCandidateInit[] = [];
  private readonly options: CallMediaOptions;

  constructor(options: CallMediaOptions) {
    this.options = options;
  }

  get micOn(): boolean {
    return this.local?.getAudioTracks().some(({ enabled }) => enabled) ?? false;
  }
  get cameraOn(): boolean {
    return (this.local?.getVideoTracks().length ?? 0) > 0;
  }
  get sharing(): boolean {
    return Boolean(this.screen);
  }

  /** Sends signals one after the other, since a candidate that overtakes its offer is lost. Without a connection they wait. */
  private signal(signal: CallSignal): void {
    const send = async () => (this.isClosed ? undefined : this.options.send(JSON.stringify(signal)));
    this.sending = this.sending
      .then(() => insist(send, () => undefined))
      .catch((error: unknown) => {
        if (!this.isClosed) console.warn("[call] Um sinal da chamada se perdeu:", error);
      });
  }

  async start(isInitiator: boolean, isFresh = false): Promise<void> {
    if (!supportsCalls()) throw new Error("unsupported");
    this.isInitiator = isInitiator;
    const audio = await navigator.mediaDevices.getUserMedia({ audio: true });
    if (this.isClosed) return audio.getTracks().forEach((track) => track.stop());
    this.local = audio;
    if (this.options.kind === "video") await this.openCamera().catch((error: unknown) => (this.cameraError = error));
    if (this.isClosed) return;
    this.options.onLocal?.(this.local);
    if (isInitiator) {
      this.connect();
      await this.offer({}, isFresh);
      this.tellCamera();
    }
    const waiting = this.early ?? [];
    this.early = undefined;
    for (const signal of waiting) this.take(signal);
  }

  private async openCamera(): Promise<void> {
    const [track] = (await navigator.mediaDevices.getUserMedia({ video: VIDEO })).getVideoTracks();
    if (this.isClosed) return track.stop();
    this.local!.addTrack(track);
  }

  private connect(): RTCPeerConnection {
    this.peer?.close();
    const peer = new RTCPeerConnection({
      iceServers: (this.options.iceServers ?? []).filter(({ urls }) => urls?.length) as RTCIceServer[],
    });
    this.peer = peer;
    peer.onicecandidate = ({ candidate }) => candidate && this.signal({ type: "candidate", data: candidate.toJSON() });
    peer.ontrack = () => this.showRemote();
    peer.onconnectionstatechange = () => {
      if (this.peer !== peer) return;
      this.options.onState?.(peer.connectionState);
      if (peer.connectionState === "failed" && this.isInitiator)
        void this.offer({ iceRestart: true }).catch(() => undefined);
    };
    if (this.isInitiator) {
      for (const kind of ["audio", "video", "video"]) peer.addTransceiver(kind, { direction: "sendrecv" });
      void this.fill();
    }
    return peer;
  }

  /** Shows the other side's voice, and its camera while it is on. The third place is that of the screen. */
  private showRemote(): void {
    const [voice, camera] = (this.peer?.getTransceivers() ?? []).map(({ receiver }) => receiver.track);
    if (voice) this.options.onRemote?.(new MediaStream(this.isSeeing && camera ? [voice, camera] : [voice]));
  }

  private tellCamera(): void {
    this.signal({ type: "camera", data: this.cameraOn });
  }

  /** Puts the local microphone, camera and screen into the connection. */
  private fill(): Promise<unknown> {
    const [voice, camera, screen] = this.peer?.getTransceivers() ?? [];
    return Promise.all([
      voice?.sender.replaceTrack(this.local?.getAudioTracks()[0] ?? null),
      camera?.sender.replaceTrack(this.local?.getVideoTracks()[0] ?? null),
      screen?.sender.replaceTrack(this.screen?.getVideoTracks()[0] ?? null),
    ]);
  }

  private async offer(options: RTCOfferOptions, isFresh = false): Promise<void> {
    const peer = this.peer;
    if (!peer || peer.signalingState === "closed") return;
    await peer.setLocalDescription(await peer.createOffer(options));
    this.signal({ type: "offer", data: { type: "offer", sdp: peer.localDescription?.sdp, isFresh } });
  }

  /** Takes what the other side has sent, in its order. */
  receive(text: string): void {
    const signal = JSON.parse(text) as CallSignal;
    if (this.early) this.early.push(signal);
    else this.take(signal);
  }

  private take(signal: CallSignal): void {
    this.receiving = this.receiving
      .then(() => this.apply(signal))
      .catch((error: unknown) => console.warn("[call] Um sinal não pôde ser usado:", error));
  }

  private async apply({ type, data }: CallSignal): Promise<void> {
    if (this.isClosed) return;
    if (type === "offer") {
      const { sdp, isFresh } = data as { sdp: string; isFresh?: boolean };
      // The other side has opened another page and begins anew.
      if (isFresh) this.isInitiator = false;
      const peer = this.peer && !isFresh ? this.peer : this.connect();
      await peer.setRemoteDescription({ type: "offer", sdp });
      for (const transceiver of peer.getTransceivers()) transceiver.direction = "sendrecv";
      await this.fill();
      await peer.setLocalDescription(await peer.createAnswer());
      this.signal({ type: "answer", data: { type: "answer", sdp: peer.localDescription?.sdp } });
      await this.addCandidates();
      this.tellCamera();
      if (this.screen) this.signal({ type: "screen", data: true });
    } else if (type === "answer") {
      await this.peer?.setRemoteDescription(data as RTCSessionDescriptionInit);
      await this.addCandidates();
    } else if (type === "candidate") {
      this.candidates.push(data as RTCIceCandidateInit);
      if (this.peer?.remoteDescription) await this.addCandidates();
    } else if (type === "camera") {
      this.isSeeing = Boolean(data);
      this.showRemote();
    } else if (type === "screen") {
      const track = this.peer?.getTransceivers()[2]?.receiver.track;
      this.options.onScreen?.(data && track ? new MediaStream([track]) : undefined);
    }
  }

  private async addCandidates(): Promise<void> {
    for (const candidate of this.candidates.splice(0))
      await this.peer?.addIceCandidate(candidate).catch(() => undefined);
  }

  toggleMic(): boolean {
    const enabled = !this.micOn;
    for (const track of this.local?.getAudioTracks() ?? []) track.enabled = enabled;
    return enabled;
  }

  async toggleCamera(): Promise<boolean> {
    if (!this.local) return false;
    const [track] = this.local.getVideoTracks();
    if (track) {
      track.stop();
      this.local.removeTrack(track);
    } else await this.openCamera();
    await this.fill();
    this.tellCamera();
    this.options.onLocal?.(this.local);
    return this.cameraOn;
  }

  async toggleScreen(): Promise<boolean> {
    if (this.screen) this.endScreen();
    else {
      const screen = await navigator.mediaDevices.getDisplayMedia({ video: true });
      if (this.isClosed) screen.getTracks().forEach((track) => track.stop());
      else {
        this.screen = screen;
        // The user may also end the sharing by the browser's own button.
        screen.getVideoTracks()[0]?.addEventListener("ended", () => this.screen === screen && this.endScreen());
        this.signal({ type: "screen", data: true });
      }
    }
    await this.fill();
    return this.sharing;
  }

  onScreenEnded?: () => void;

  private endScreen(): void {
    this.screen?.getTracks().forEach((track) => track.stop());
    this.screen = undefined;
    this.signal({ type: "screen", data: false });
    void this.fill();
    this.onScreenEnded?.();
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.peer?.close();
    for (const stream of [this.local, this.screen]) stream?.getTracks().forEach((track) => track.stop());
    this.options.onLocal?.(undefined);
  }
}
