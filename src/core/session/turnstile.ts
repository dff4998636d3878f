/*
 * Loads the Turnstile script and runs one human check with it, as a promise that resolves on a
 * pass and rejects on a refusal. The two functions share only the global that the script sets: the
 * check does not load it, so a caller must first wait for the loader, or the check rejects at
 * once. Each check builds its own overlay and takes it away when it ends.
 */
import { settings } from "@/core/settings";

export interface Turnstile {
  render(container: HTMLElement, options: Record<string, unknown>): string;
  reset(widget: string): void;
  remove(widget: string): void;
}

declare global {
  interface Window {
    turnstile?: Turnstile;
  }
}

let loading: Promise<Turnstile> | undefined;

/** Loads the script of the widget, once. */
export function loadTurnstile(): Promise<Turnstile> {
  // Calls made during or after a successful load share this one promise, so the script tag is
  // added once.
  loading ??= new Promise<Turnstile>((resolve, reject) => {
    if (window.turnstile) return resolve(window.turnstile);
    const fail = () => {
      // Forget the failure, so that the next call tries again.
      loading = undefined;
      script.remove();
      reject(new Error("Turnstile não carregou"));
    };
    const script = document.createElement("script");
    script.src = settings.captchaScriptUrl;
    // A script that loads without setting the global counts as a failure too.
    script.onload = () => (window.turnstile ? resolve(window.turnstile) : fail());
    script.onerror = fail;
    document.head.append(script);
  });
  return loading;
}

/** Runs the check of the edge protection, which becomes visible only if the visitor has to act. */
export function TurnstileChallenge(): Promise<void> {
  const { turnstile } = window;
  if (!turnstile?.render) return Promise.reject(new Error("Turnstile não carregou"));

  const overlay = document.createElement("div");
  overlay.dataset.overlayRole = "captcha";
  overlay.style.cssText =
    "position:fixed;inset:0;z-index:100000;display:none;align-items:center;justify-content:center;background:rgb(0 0 0 / 40%)";
  const container = overlay.appendChild(document.createElement("div"));
  document.body.append(overlay);

  return new Promise((resolve, reject) => {
    // Stays empty if render throws; removal is then tried with an empty id, and an error from it
    // is swallowed.
    let widget = "";
    // Builds a callback that cleans up before it settles. A second callback does no harm: the
    // overlay is already detached and a promise settles only once.
    const end = (settle: () => void) => () => {
      try {
        turnstile.remove(widget);
      } catch {
        // The widget may have been removed already.
      }
      overlay.remove();
      settle();
    };
    const refuse = end(() => reject(new Error("Turnstile recusou a verificação")));
    try {
      widget = turnstile.render(container, {
        sitekey: settings.captchaSiteKey,
        appearance: "interaction-only",
        callback: end(resolve),
        "before-interactive-callback": () => (overlay.style.display = "flex"),
        "error-callback": refuse,
        "timeout-callback": refuse,
        "unsupported-callback": refuse,
      });
    } catch {
      refuse();
    }
  });
}
