// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { TurnstileChallenge } from "./turnstile";

type Callbacks = Record<string, () => void>;
const overlay = () => document.querySelector<HTMLElement>("[data-overlay-role=captcha]");

/**
 * Puts a fake widget on the window that hands its callbacks to the test.
 */
function widget(report: (callbacks: Callbacks) => void) {
  window.turnstile = {
    // The microtask lets render return its id first, so the code under test holds that id when a
    // callback ends the check.
    render: (_container, options) => (queueMicrotask(() => report(options as Callbacks)), "widget"),
    reset() {},
    remove: vi.fn(() => {
      // Every case runs with a failing removal, which must neither change the outcome nor leave
      // the overlay in the page.
      throw new Error("gone");
    }),
  };
}

describe("check of the edge protection", () => {
  afterEach(() => delete window.turnstile);

  it("says so when its script is missing", async () => {
    await expect(TurnstileChallenge()).rejects.toThrow("Turnstile não carregou");
  });

  it.each([
    ["passed in silence", ["callback"], "none", undefined],
    ["passed by hand", ["before-interactive-callback", "callback"], "flex", undefined],
    ["refused", ["error-callback"], "none", "Turnstile recusou a verificação"],
  ])("%s", async (_, steps, display, failure) => {
    let shown = "";
    widget((callbacks) => {
      for (const step of steps) {
        // Read before the callback, since an ending one removes the overlay; "passed by hand"
        // reads "none", then "flex".
        shown = overlay()!.style.display;
        callbacks[step]!();
      }
    });
    const outcome = await TurnstileChallenge().then(
      () => undefined,
      (error: Error) => error.message,
    );
    expect([shown, outcome, overlay()]).toEqual([display, failure, null]);
  });
});
