/** The sound of a telephone call: the browser makes one whole offer, and the company's line answers it. */
import { supportsCalls } from "./callMedia";

interface PhoneMediaOptions {
  onRemote?: (stream: MediaStream) => void;
  onState?: (state: RTCPeerConnectionState) => void;
  /** How long to gather ICE candidates before the offer is sent. */
  gatheringMs?: number;
}

/**
 * Serves one call, in the order `offer`, `answer`, `close`. Once closed it stays closed, and
 * another call needs a new object.
 */
export class PhoneMedia {
  /**
   * A telephone line carries sound alone, so camera and screen sharing stay false here and
   * `toggleCamera` changes nothing.
   */
  readonly cameraOn = false;
  readonly sharing = false;
  closed = false;
  private peer?: RTCPeerConnection;
  private microphone?: MediaStream;
  private readonly options: PhoneMediaOptions;

  constructor(options: PhoneMediaOptions = {}) {
    this.options = options;
  }

  /**
   * True before the microphone is there. Afterwards one silenced track is enough to make it false.
   */
  get micOn(): boolean {
    return this.microphone?.getAudioTracks().every(({ enabled }) => enabled) ?? true;
  }

  async offer(): Promise<string> {
    if (!supportsCalls()) throw new Error("unsupported");
    const microphone = await navigator.mediaDevices.getUserMedia({ audio: true, video: false });
    // `close` may run while the browser still asks for permission. The stream is not in
    // `this.microphone` yet, so `close` cannot stop it and it has to be stopped here, or the
    // microphone would stay on.
    if (this.closed) {
      microphone.getTracks().forEach((track) => track.stop());
      throw new Error("closed");
    }
    this.microphone = microphone;
    const peer = (this.peer = new RTCPeerConnection());
    // One stream collects the other side's tracks, so `onRemote` gets the same object for each
    // track that arrives.
    const remote = new MediaStream();
    peer.ontrack = ({ track }) => {
      if (!remote.getTracks().includes(track)) remote.addTrack(track);
      this.options.onRemote?.(remote);
    };
    peer.onconnectionstatechange = () => this.options.onState?.(peer.connectionState);
    for (const track of microphone.getTracks()) peer.addTrack(track, microphone);
    await peer.setLocalDescription(await peer.createOffer());
    // The offer goes out whole, with no candidates sent after it. So the text is read from
    // `localDescription` after the wait; what `createOffer` returned does not contain the
    // candidates.
    await this.gathered(peer);
    return peer.localDescription?.sdp ?? "";
  }

  /**
   * Ends at whichever comes first, complete gathering or the time limit. At the limit (1500 ms by
   * default) the offer goes with the candidates found so far, so a slow network delays the call
   * but does not block it.
   */
  private gathered(peer: RTCPeerConnection): Promise<void> {
    return new Promise((resolve) => {
      if (peer.iceGatheringState === "complete") return resolve();
      const timer = setTimeout(resolve, this.options.gatheringMs ?? 1500);
      peer.addEventListener("icegatheringstatechange", () => {
        if (peer.iceGatheringState !== "complete") return;
        clearTimeout(timer);
        resolve();
      });
    });
  }

  async answer(sdp: string): Promise<void> {
    // Does nothing after `close`, before `offer` has made the connection, or for an empty answer.
    if (!this.closed && this.peer && sdp) await this.peer.setRemoteDescription({ type: "answer", sdp });
  }

  toggleMic(): boolean {
    const enabled = !this.micOn;
    for (const track of this.microphone?.getAudioTracks() ?? []) track.enabled = enabled;
    return enabled;
  }

  toggleCamera(): boolean {
    return false;
  }

  close(): void {
    if (this.closed) return;
    // Set before anything is released: an `offer` still waiting for the microphone sees it and
    // gives up.
    this.closed = true;
    try {
      this.peer?.close();
    } catch {
      // The connection had ended by itself.
    }
    this.microphone?.getTracks().forEach((track) => track.stop());
    this.peer = this.microphone = undefined;
    // A connection closed from this side fires no state event, so the listener is told by hand.
    this.options.onState?.("closed");
  }
}
