/** Page views and purchases for the store's own analytics: on its own domain alone, and after the visitor has agreed. */
import { ref } from "vue";

const CONSENT = "ecommerce_analytics_consent";

/**
 * "" means not answered yet, which track() treats differently from "no".
 */
export type Consent = "" | "yes" | "no";
const read = (): Consent => {
  try {
    return (localStorage.getItem(CONSENT) as Consent | null) ?? "";
  } catch {
    // Where storage cannot be read, this counts as a refusal, so nothing loads unless
    // answerConsent is given a "yes".
    return "no";
  }
};
export const consent = ref<Consent>(read());

interface Ids {
  googleAnalyticsId: string;
  facebookPixelId: string;
}
type Page = Window & {
  dataLayer?: unknown[];
  gtag?: (...args: unknown[]) => void;
  fbq?: ((...args: unknown[]) => void) & {
    queue?: unknown[];
    loaded?: boolean;
    version?: string;
    callMethod?: (...args: unknown[]) => void;
  };
};

/**
 * Undefined where there is no window, and start() then does nothing.
 */
const page = globalThis.window as Page | undefined;
let wanted: Ids | undefined;
let isRunning = false;
const waiting: (() => void)[] = [];

const load = (source: string) => {
  const script = document.createElement("script");
  script.async = true;
  script.src = source;
  document.head.append(script);
};

function start(): void {
  // Called both when the ids arrive and when the visitor agrees, in either order; only the call
  // that finds everything present goes on, and only once.
  if (isRunning || !wanted || consent.value !== "yes" || !page) return;
  isRunning = true;
  const { googleAnalyticsId, facebookPixelId } = wanted;
  if (googleAnalyticsId) {
    page.dataLayer ??= [];
    // The tag reads the call's own `arguments`.
    page.gtag = function () {
      // eslint-disable-next-line prefer-rest-params
      page.dataLayer!.push(arguments);
    };
    page.gtag("js", new Date());
    // The automatic page view is off because page views are reported through track(); otherwise
    // the first would count twice.
    page.gtag("config", googleAnalyticsId, { send_page_view: false });
    load(`https://www.googletagmanager.com/gtag/js?id=${encodeURIComponent(googleAnalyticsId)}`);
  }
  if (facebookPixelId) {
    // Calls made before the script has loaded gather in this queue; once the script sets
    // callMethod, they go straight to it.
    const queue: unknown[] = [];
    const fbq: NonNullable<Page["fbq"]> = (...args) =>
      void (fbq.callMethod ? fbq.callMethod(...args) : queue.push(args));
    Object.assign(fbq, { queue, loaded: true, version: "2.0" });
    page.fbq = fbq;
    fbq("init", facebookPixelId);
    load("https://connect.facebook.net/en_US/fbevents.js");
  }
  // Must follow the setup of gtag and fbq, or the waiting events would find neither. splice(0)
  // empties the list while handing over its events in their order.
  for (const send of waiting.splice(0)) send();
}

/** Whether the store has analytics at all; without them nobody is asked anything. */
export const wantsConsent = ref(false);

export function startAnalytics(ids: Ids): void {
  if (!ids.googleAnalyticsId && !ids.facebookPixelId) return;
  wanted = ids;
  wantsConsent.value = true;
  start();
}

export function answerConsent(answer: "yes" | "no"): void {
  consent.value = answer;
  try {
    localStorage.setItem(CONSENT, answer);
  } catch {
    // Asked again at the next visit.
  }
  if (answer === "yes") start();
  else waiting.length = 0;
}

const pixelNames: Record<string, string> = {
  page_view: "PageView",
  add_to_cart: "AddToCart",
  begin_checkout: "InitiateCheckout",
  purchase: "Purchase",
};

/** Reports an event to the analytics; failures are ignored. */
export function track(event: string, facts: Record<string, unknown> = {}): void {
  // Wrapped in a function so that the same event can go out now or after consent.
  const send = () => {
    try {
      page?.gtag?.("event", event, facts);
      // Only events named in pixelNames reach the pixel; others go to gtag alone.
      if (pixelNames[event]) page?.fbq?.("track", pixelNames[event], facts);
    } catch (failure) {
      console.warn("O evento não foi registrado:", failure);
    }
  };
  // While the visitor has not answered, up to 50 events wait; further ones, and those after a
  // refusal or without ids, are dropped.
  if (isRunning) send();
  else if (wanted && consent.value === "" && waiting.length < 50) waiting.push(send);
}
