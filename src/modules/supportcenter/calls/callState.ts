/** What the page knows of the operator's call; small, since it stands beside every screen. */
import { reactive, shallowReactive } from "vue";
import type { IceServer } from "../shared/callMedia";

export interface CurrentCall {
  /** Empty while a number is being dialled. */
  callId: string;
  caseId: string;
  kind: "video" | "audio" | "phone";
  status: "ringing-out" | "ringing-in" | "connecting" | "connected";
  peerName: string;
  peerAvatar: string;
  number: string;
  startedBy: "operator" | "visitor";
  iceServers: readonly IceServer[];
}

export const callState = reactive({
  call: undefined as CurrentCall | undefined,
  isOpen: false,
  notice: "",
  seconds: 0,
  isMicOn: true,
  isCameraOn: false,
  isSharing: false,
  isAnswering: false,
});
export const callStreams = shallowReactive({
  local: undefined as MediaStream | undefined,
  remote: undefined as MediaStream | undefined,
  screen: undefined as MediaStream | undefined,
});
