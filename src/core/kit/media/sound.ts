let output: AudioContext | undefined;
let isAwaited = false;
let sounding = 0;

/** An output that stays open keeps the device awake, and its battery: it rests while nothing sounds. */
const rest = () => {
  if (!sounding) void output?.suspend().catch(() => undefined);
};

/** Where tones go. The first one needs a click or a key before it, or browsers hold it back. */
export function soundOutput(): AudioContext {
  output ??= new AudioContext();
  void output.resume().catch(() => undefined);
  return output;
}

/** From the first click or key on, tones sound that nobody clicked for. */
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

/** Nobody has clicked yet: what would sound now is not played late. */
export const isSilent = (): boolean => !output;

/** Sounds from `start` to `end`, in the output's time, once it is connected. */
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
