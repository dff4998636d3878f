/** A new tab of the browser goes on with the session of an open one, so that links and typed addresses need no new sign-in. */
import { watch } from "vue";
import { useAppStore } from "@/core/stores/app";
import { setSessionData } from "./restore";

const CHANNEL = "session";
const WANTED = "wanted";
/** An open tab that computes answers late. */
const PATIENCE_MS = 3000;
const kept = ["infoLogin", "currentOrg"] as const;

interface Offer {
  /** When the user last had the tab before him. He may work in several companies: the new tab opens in that of the latest. */
  seenAt: number;
  session: Partial<Record<(typeof kept)[number], string>>;
}

/** Lets new tabs go on with the session of this one. Each signed-in tab holds a lock, by which a new tab knows of it. */
export function shareSession(): void {
  const store = useAppStore();
  if (!navigator.locks) return;
  watch(
    () => store.isAuthenticated,
    (isSignedIn, _, onCleanup) => {
      if (!isSignedIn) return;
      const signOut = new Promise<void>((resolve) => onCleanup(resolve));
      void navigator.locks.request(CHANNEL, { mode: "shared" }, () => signOut);
    },
    { immediate: true },
  );
  let leftAt = 0;
  addEventListener("blur", () => (leftAt = Date.now()));
  const channel = new BroadcastChannel(CHANNEL);
  channel.addEventListener("message", ({ data }) => {
    if (data !== WANTED || !store.isAuthenticated) return;
    const session = Object.fromEntries(kept.map((key) => [key, sessionStorage.getItem(key) ?? ""]));
    channel.postMessage({ seenAt: document.hasFocus() ? Date.now() : leftAt, session } satisfies Offer);
  });
}

/** Takes over the session of the tab that was in front last. False if nobody is signed in. */
export async function joinOtherTab(): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  const count = held.filter(({ name }) => name === CHANNEL).length;
  if (!count) return false;
  const channel = new BroadcastChannel(CHANNEL);
  const offers: Offer[] = [];
  await new Promise<void>((resolve) => {
    setTimeout(resolve, PATIENCE_MS);
    channel.addEventListener("message", ({ data }) => {
      if (data !== WANTED && offers.push(data as Offer) === count) resolve();
    });
    channel.postMessage(WANTED);
  });
  channel.close();
  const latest = offers.toSorted((one, other) => other.seenAt - one.seenAt)[0];
  for (const [key, text] of Object.entries(latest?.session ?? {})) if (text) sessionStorage.setItem(key, text);
  setSessionData();
  return useAppStore().isAuthenticated;
}
