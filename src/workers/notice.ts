/** What a push says, and how it becomes a notification. Rules only; `push.ts` talks to the browser. */

interface NoticeAction {
  action: string;
  title: string;
  url?: string;
}

/** The push message of the server. It is short: the whole text stays in the inbox. */
interface PushPayload {
  title?: string;
  body?: string;
  tag?: string;
  requireInteraction?: boolean;
  actions?: NoticeAction[];
  data?: Record<string, unknown>;
  actionUrl?: string;
  inboxId?: string;
  /** Milliseconds since the epoch. */
  expiresAt?: number;
}

/** What a shown notification carries. The last three come with notices that an open page shows itself. */
export interface NoticeData extends Record<string, unknown> {
  actionUrl?: string;
  inboxId?: string;
  actions?: NoticeAction[];
  expiresAt?: number;
  relayToPage?: boolean;
  pageUrl?: string;
  backgroundActions?: string[];
}

const TITLE = "Nova notificação";
const ICON = "/img/icons/android-chrome-192x192.png";
const JUST_ALERTED_MS = 10_000;

export function readPayload(text: string): PushPayload {
  if (!text) return {};
  try {
    const payload: unknown = JSON.parse(text);
    if (typeof payload === "object" && payload !== null && !Array.isArray(payload)) return payload;
  } catch {
    // Plain text is a message too.
  }
  return { title: TITLE, body: text };
}

export const isOver = ({ expiresAt }: PushPayload, now = Date.now()) => Boolean(expiresAt && expiresAt < now);

const pathOf = (url: URL) => url.pathname.replace(/\/+$/, "");

function parse(address: string, base: string): URL | undefined {
  try {
    return new URL(address, base);
  } catch {
    return undefined;
  }
}

/** Whether a page at this address already shows what the notice is about. */
export function showsTarget(pageUrl: string, actionUrl: string | undefined, origin: string): boolean {
  const target = parse(actionUrl || "/", origin);
  if (target?.origin !== origin || !pathOf(target)) return false;
  const page = new URL(pageUrl);
  return page.origin === origin && `${pathOf(page)}/`.startsWith(`${pathOf(target)}/`);
}

/** Safari ends the subscription of a site whose pushes show nothing. */
export const mustAlwaysShow = (userAgent: string) =>
  userAgent.includes("Safari") && !/Chrome|Chromium|Edg|OPR/.test(userAgent);

/** A notification that stands under the same tag now. */
export interface ShownNotice {
  data?: NoticeData | null;
  timestamp?: number;
}

/** The notification for a payload: its title and its options. */
export function noticeOf(payload: PushPayload, shown: ShownNotice[] = [], now = Date.now()) {
  const {
    title,
    body = "",
    tag,
    requireInteraction = false,
    actions = [],
    data,
    actionUrl,
    inboxId,
    expiresAt,
  } = payload;
  // An open page heard of it first and has rung; the push then only takes the bubble's place.
  const rang = shown.some((notice) => notice.data?.relayToPage && now - (notice.timestamp ?? 0) < JUST_ALERTED_MS);
  return {
    title: title || TITLE,
    options: {
      body,
      icon: ICON,
      badge: ICON,
      ...(tag && { tag, renotify: !rang }),
      requireInteraction,
      actions: actions.map(({ action, title }) => ({ action, title })),
      data: { ...data, actionUrl: actionUrl || "/", inboxId: inboxId || "", actions, expiresAt } satisfies NoticeData,
    },
  };
}

/** Where a click leads. Never to another site, whatever the notice says. */
export function addressOf(data: NoticeData, action: string, origin: string): string {
  const button = action ? data.actions?.find((entry) => entry.action === action) : undefined;
  const url = parse(button?.url || data.actionUrl || data.pageUrl || "/", origin);
  return url?.origin === origin ? url.href : new URL("/", origin).href;
}
