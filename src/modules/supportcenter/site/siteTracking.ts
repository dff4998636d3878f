/** Where on the site the visitor is, and for how long he has been looking on. */
import { SiteChatService as calls } from "#schema/supportcenter/visitor/site_calls.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { visitor as server } from "@/core/visitors/visitor";

const SIGN_EVERY = 30_000;

interface PageSign {
  url: string;
  title: string;
  referrer: string;
  hidden: boolean;
}

/** What the script on the site tells of its page. */
export interface SiteSign {
  page?: PageSign & { moved: number };
  moved?: number;
}

interface Answer {
  visitor?: VisitorJson;
  secret?: string;
}

export function makeTracking(own: () => { widgetKey: string; secret: string }, known: (answer: Answer) => void) {
  let page: PageSign | undefined;
  let moved = Date.now();

  let tracking: Promise<unknown> = Promise.resolve();
  /** Sends one request after the other: the first answer brings the secret that the next one needs. */
  function track(isNewPage = false, inviteShown = false): Promise<unknown> {
    tracking = tracking.then(async () => {
      if (!page) return;
      const request = {
        ...own(),
        ...page,
        isNewPage,
        inviteShown,
        idleSeconds: Math.max(0, Math.round((Date.now() - moved) / 1000)),
        language: navigator.language,
        timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      };
      try {
        known(await server.call(calls.track, request, { skipDedup: true }));
      } catch (error) {
        console.warn("[chat] A página não pôde ser contada:", error);
      }
    });
    return tracking;
  }
  setInterval(() => void track(), SIGN_EVERY);

  function follow({ page: now, moved: lately }: SiteSign) {
    if (lately || now) moved = lately ?? now!.moved;
    if (!now) return;
    const isNewPage = now.url !== page?.url;
    page = { url: now.url, title: now.title, referrer: now.referrer, hidden: now.hidden };
    void track(isNewPage);
  }

  return { track, follow, address: () => page?.url ?? "" };
}
