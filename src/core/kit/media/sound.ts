let output: AudioContext | undefined;
let isAwaited = false;
let sounding = 0;

/** Suspend the audio output while nothing plays: it would drain the battery. */
const rest = () => {
  if (!sounding) void output?.suspend().catch(() => undefined);
};

/** The audio output for tones. Browsers block it until the first click or key. */
export function soundOutput(): AudioContext {
  output ??= new AudioContext();
  void output.resume().catch(() => undefined);
  return output;
}

/** Opens the audio output at the first click or key, so that later tones can play by themselves. */
export function prepareSound(): void {
  if (isAwaited || !globalThis.AudioContext) return;
  isAwaited = true;
  const gestures = ["pointerdown", "keydown"];
  const isAwake = () => {
    for (const gesture of gestures) globalThis.removeEventListener(gesture, wake, { capture: true });
    rest();
  };
  const wake = () =>
    void soundOutput()
      .resume()
      .then(isAwake, () => undefined);
  if (navigator.userActivation?.hasBeenActive) wake();
  for (const gesture of gestures) globalThis.addEventListener(gesture, wake, { capture: true });
}

/** The browser still blocks sounds: skip them, rather than play them late. */
export const isSilent = (): boolean => !output;

/** An oscillator that plays from `start` to `end`, in the output's time, once it is connected. */
export function oscillate(start: number, end: number): OscillatorNode {
  const oscillator = soundOutput().createOscillator();
  sounding += 1;
  oscillator.addEventListener("ended", () => {
    sounding -= 1;
    rest();
  });
  oscillator.start(start);
  oscillator.stop(end);
  return oscillator;
}
