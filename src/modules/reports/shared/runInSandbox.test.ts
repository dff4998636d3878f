// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { runInSandbox } from "./runInSandbox";

const frames = () => [...document.querySelectorAll("iframe")];
/**
 * Plays a message by hand, since runInSandbox compares the event's source with the window of its
 * own frame.
 */
const say = (source: unknown, data: unknown) => dispatchEvent(Object.assign(new Event("message"), { source, data }));

beforeEach(() => {
  vi.useFakeTimers();
  document.title = "Orbiva";
  // Frames left by an earlier test would shift the order in which frames() finds them.
  document.body.replaceChildren();
});
afterEach(() => vi.useRealTimers());

it("runs scripts in a frame apart, and ends with its own word only", async () => {
  const ended = vi.fn();
  void runInSandbox("<p>Oi</p>", "Vale", { comScript: true }).then(ended);
  const [frame] = frames();
  expect(frame!.getAttribute("sandbox")).toBe("allow-scripts allow-modals");
  expect(document.title).toBe("Vale");
  // The right word from the wrong window, then a wrong word from the right one: neither may end
  // the wait.
  say(window, "orbiva:print:done");
  say(frame!.contentWindow, "something else");
  await vi.advanceTimersByTimeAsync(10);
  expect(ended).not.toHaveBeenCalled();
  say(frame!.contentWindow, "orbiva:print:done");
  await vi.advanceTimersByTimeAsync(10);
  expect(ended).toHaveBeenCalled();
  // The promise resolves at once, but frame and title stay for another 1000 milliseconds.
  await vi.advanceTimersByTimeAsync(1000);
  expect([frames().length, document.title]).toEqual([0, "Orbiva"]);
});

it("stops waiting for scripts that fail, but not for an open print dialog", async () => {
  const [silent, printing] = [vi.fn(), vi.fn()];
  void runInSandbox("", undefined, { comScript: true }).then(silent);
  void runInSandbox("", undefined, { comScript: true }).then(printing);
  // This word cancels the second frame's time-out of 60 seconds, so 61 seconds end only the first.
  say(frames()[1]!.contentWindow, "orbiva:print:started");
  await vi.advanceTimersByTimeAsync(61_000);
  expect([silent.mock.calls.length, printing.mock.calls.length]).toEqual([1, 0]);
  expect(document.title).toBe("Orbiva");
});

// "Orbiva" is remembered when "Recibo" borrows the title. The first print to finish finds the
// other still open and leaves "Cupons" standing; the second then restores "Orbiva".
it("gives the first title back after prints that overlap", async () => {
  void runInSandbox("", "Recibo", { comScript: true });
  void runInSandbox("", "Cupons", { comScript: true });
  const [first, second] = frames();
  say(first!.contentWindow, "orbiva:print:done");
  await vi.advanceTimersByTimeAsync(1100);
  say(second!.contentWindow, "orbiva:print:done");
  await vi.advanceTimersByTimeAsync(1100);
  expect(document.title).toBe("Orbiva");
});
