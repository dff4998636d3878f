/** Voice messages: from the microphone to a clip that can be heard before it goes. */
import { onScopeDispose, ref } from "vue";
import { getBase64 } from "@/core/format/files";
import type { Draft, PendingAttachment, RecordingPreview } from "./drafts";

/**
 * In order of preference: the first type the browser can record is taken, and if it supports none,
 * the browser chooses.
 */
const types = ["audio/webm;codecs=opus", "audio/webm", "audio/mp4", "audio/ogg;codecs=opus"];
const PEAKS = 48;

/**
 * The loudest sample of each of 48 equal stretches, scaled so that the highest bar is 1. 48,000
 * samples give stretches of 1,000. In silence the divisor becomes 1, which leaves the bars at 0
 * instead of dividing by zero.
 */
const peaksOf = (samples: Float32Array): number[] => {
  const step = Math.max(1, Math.floor(samples.length / PEAKS));
  const peaks = Array.from({ length: PEAKS }, (_, index) =>
    samples.subarray(index * step, (index + 1) * step).reduce((most, value) => Math.max(most, Math.abs(value)), 0),
  );
  const highest = Math.max(...peaks) || 1;
  return peaks.map((peak) => peak / highest);
};

/**
 * Holds one recording at a time and must be called within a Vue scope. `startRecording` opens the
 * microphone, `stop` ends the recorder, and the recorder's `onstop` does the rest: it frees the
 * microphone, resets the state and puts the clip into the draft.
 */
export function useRecording() {
  const isRecording = ref(false);
  const seconds = ref(0);
  const microphones = ref<MediaDeviceInfo[]>([]);
  const microphoneId = ref("");
  let recorder: MediaRecorder | undefined;
  let clock: ReturnType<typeof setInterval> | undefined;
  // Set by `stop` and read in `onstop`, which runs later.
  let isCancelled = false;
  // Covers the time in which the browser asks for permission, when `isRecording` is still false.
  let isStarting = false;
  let isGone = false;

  async function toggleMicrophoneList() {
    // A second call closes the list.
    if (microphones.value.length) return void (microphones.value = []);
    try {
      // Browsers name the microphones only after access was allowed once.
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      // The stream was needed only for the permission; left open, it would keep the microphone on.
      for (const track of stream.getTracks()) track.stop();
      const devices = await navigator.mediaDevices.enumerateDevices();
      microphones.value = devices.filter(({ kind, deviceId }) => kind === "audioinput" && deviceId);
    } catch (error) {
      console.warn("[ChatComposer] Falha ao listar microfones:", error);
    }
  }

  // The clip can be heard at once, with flat bars and the seconds counted by the clock. Decoding
  // then brings the exact duration and the real bars; if it fails, the first preview stays.
  async function prepareRecordingPreview(draft: Draft, blob: Blob, counted: number) {
    const preview: RecordingPreview = {
      blob,
      url: URL.createObjectURL(blob),
      duracao: counted,
      picos: Array.from({ length: PEAKS }, () => 0),
    };
    draft.recording = preview;
    const decoder = new AudioContext();
    try {
      const sound = await decoder.decodeAudioData(await blob.arrayBuffer());
      // The address identifies the clip. If it was discarded or replaced during the decoding, the
      // late result must not bring it back.
      if (draft.recording?.url === preview.url)
        draft.recording = { ...preview, duracao: sound.duration, picos: peaksOf(sound.getChannelData(0)) };
    } catch (error) {
      console.warn("[ChatComposer] Falha ao decodificar o áudio gravado:", error);
    } finally {
      void decoder.close();
    }
  }

  /** The clip belongs to the draft in which it was begun, whatever conversation is open at its end. */
  async function startRecording(draft: Draft): Promise<boolean> {
    // True also when a recording is already running or starting; the draft given now is then not
    // used.
    if (isRecording.value || isStarting) return true;
    if (!navigator.mediaDevices?.getUserMedia || !globalThis.MediaRecorder) {
      console.warn("[ChatComposer] Gravação de áudio não suportada neste navegador");
      return false;
    }
    microphones.value = [];
    isStarting = true;
    try {
      // `exact` makes the request fail if the chosen microphone is gone, instead of quietly taking
      // another.
      const stream = await navigator.mediaDevices.getUserMedia({
        audio: microphoneId.value ? { deviceId: { exact: microphoneId.value } } : true,
      });
      // Allowed only after he had gone on to somebody else: nobody could turn it off again.
      if (isGone) {
        for (const track of stream.getTracks()) track.stop();
        return false;
      }
      const type = types.find((one) => MediaRecorder.isTypeSupported(one)) ?? "";
      const chunks: Blob[] = [];
      const own = new MediaRecorder(stream, type ? { mimeType: type } : undefined);
      recorder = own;
      isCancelled = false;
      own.ondataavailable = ({ data }) => void (data.size && chunks.push(data));
      // Runs after `stop`, and also when the microphone itself ends, for instance when it is
      // unplugged. What was recorded until then is kept, unless it was cancelled.
      own.onstop = () => {
        for (const track of stream.getTracks()) track.stop();
        // Read before the reset below, as the preview needs it.
        const counted = seconds.value;
        clearInterval(clock);
        isRecording.value = draft.isRecording = false;
        seconds.value = 0;
        if (!isCancelled && chunks.length)
          void prepareRecordingPreview(
            draft,
            new Blob(chunks, { type: (own.mimeType || type || "audio/webm").split(";")[0] }),
            counted,
          );
      };
      own.start();
      isRecording.value = draft.isRecording = true;
      seconds.value = 0;
      clock = setInterval(() => seconds.value++, 1000);
      return true;
    } catch (error) {
      console.warn("[ChatComposer] Falha ao acessar o microfone:", error);
      return false;
    } finally {
      isStarting = false;
    }
  }

  // The flag comes first, because `onstop` decides by it whether the clip is kept. With no
  // recording running nothing else happens, and the next start resets the flag.
  function stop(cancel = false) {
    isCancelled = cancel;
    if (recorder?.state === "recording") recorder.stop();
  }

  // Stop recording; the recorded part stays in the conversation's draft.
  onScopeDispose(() => {
    isGone = true;
    stop();
  });
  return { isRecording, seconds, microphones, microphoneId, toggleMicrophoneList, startRecording, stop };
}

/**
 * Revokes the address before the draft forgets it; afterwards nobody could release the blob.
 */
export function discardRecording(draft: Draft): void {
  if (draft.recording) URL.revokeObjectURL(draft.recording.url);
  draft.recording = undefined;
}

/**
 * Turns the clip into an attachment like any other. With `now` at 1000, an "audio/mp4" clip is
 * named "audio-1000.m4a".
 */
export async function recordingFile({ blob }: RecordingPreview, now = Date.now()): Promise<PendingAttachment> {
  const format = blob.type || "audio/webm";
  return {
    name: `audio-${now}.${format.includes("mp4") ? "m4a" : "webm"}`,
    format,
    size: blob.size,
    data: await getBase64(blob),
  };
}
