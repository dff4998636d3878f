// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";

/** As the browser's: it tells by `state` whether it keeps the device awake. */
class Output {
  /**
   * Gives the test the instance that the sound module creates for itself.
   */
  static last: Output;
  state = "suspended";
  currentTime = 0;
  oscillators: EventTarget[] = [];
  constructor() {
    Output.last = this;
  }
  /**
   * The state changes before the promise is returned, so it can be checked without waiting.
   */
  resume = async () => void (this.state = "running");
  suspend = async () => void (this.state = "suspended");
  createOscillator() {
    // A real event target, so that the test can end a tone by hand.
    const oscillator = Object.assign(new EventTarget(), { start() {}, stop() {} });
    this.oscillators.push(oscillator);
    return oscillator;
  }
}

beforeEach(() => void vi.stubGlobal("AudioContext", Output));
// The sound of one test is not that of the next.
afterEach(() => void vi.resetModules());

it("keeps the sound awake only until the last tone has ended", async () => {
  // Imported only here, after the stub is in place and with fresh module state.
  const { isSilent, oscillate, prepareSound } = await import("./sound");
  prepareSound();
  expect(isSilent()).toBe(true);
  globalThis.dispatchEvent(new Event("pointerdown"));
  await vi.waitFor(() => expect(Output.last.state).toBe("suspended"));
  // Both rounds use the same output, whose list grows: the first takes tones 0 and 1, the second 2
  // and 3.
  for (const round of [0, 2]) {
    oscillate(0, 1);
    oscillate(0, 2);
    expect(Output.last.state).toBe("running");
    const [first, second] = Output.last.oscillators.slice(round);
    first.dispatchEvent(new Event("ended"));
    expect(Output.last.state).toBe("running");
    second.dispatchEvent(new Event("ended"));
    expect(Output.last.state).toBe("suspended");
  }
});
