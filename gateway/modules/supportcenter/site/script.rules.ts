/**
 * The script that sites install. It shows the chat in a frame, tells it which page the visitor looks at, and resizes it. It reads nothing else of
 * the site, and gives it no access to this system.
 */
import { OrgSchema } from "#schema/org/org_pb.js";
import { Context } from "../../../core/context.ts";
import { definePage, defineStartPage } from "../../../core/pages.ts";
import type { Store } from "../../../core/store.ts";
import { defaultWidget, SITE_CHAT_SCRIPT, widgetKey } from "../shared/widgets.ts";

/**
 * Used twice: the installed script builds the frame's address from it, and the start page below
 * answers to it. Both must keep the same value.
 */
const FRAME = "/chat-do-site";

/** The widget key of any company, for the sample site. */
function anyKey(store: Store): string {
  // Goes through the companies in the store's order and stops at the first one with a widget.
  // Whether that widget has a channel is not looked at here; `open` decides that later.
  for (const { id = "" } of store.live(OrgSchema.typeName, "") as { id?: string }[]) {
    const context = new Context(store, { orgId: id });
    const widget = defaultWidget(context);
    if (widget) return widgetKey(context, widget.id!);
  }
  // With an empty key the script only writes a warning to the console and adds no frame.
  return "";
}

/**
 * Makes the script for one key, which `JSON.stringify` turns into a valid string literal whatever
 * it contains. A second copy on the same page stops at `window.siteChat`. The frame begins at 1 ×
 * 1 pixel and grows when the chat sends its `room`; messages count only if they come from this
 * frame and its origin. The page is checked each second but told only when its URL, title or
 * visibility changed. Movement is told at most every 15 seconds: after one at 0 s, one at 5 s only
 * updates `moved`, one at 16 s is sent.
 */
const script = (key: string) => `(() => {
  const own = document.currentScript;
  if (window.siteChat || !own) return;
  const home = new URL(own.src);
  const key = ${JSON.stringify(key)};
  if (!key) return console.warn("O chat deste site não existe mais.");
  const frame = document.createElement("iframe");
  const origin = home.origin;
  frame.title = "Chat";
  frame.allow = "camera; microphone; display-capture; autoplay";
  frame.src = origin + "${FRAME}?w=" + encodeURIComponent(key);
  let moved = Date.now();
  let told = "";
  const style = (room) => {
    const small = innerWidth < 480 && room.open;
    const side = room.left ? "left" : "right";
    frame.style.cssText = "position:fixed;z-index:2147483000;border:0;background:none;color-scheme:normal;transition:none;" +
      (small ? "inset:0;width:100%;height:100%" : side + ":0;bottom:var(--site-chat-bottom,0px);width:" + Math.min(room.width, innerWidth) + "px;height:" + Math.min(room.height, innerHeight) + "px");
  };
  const tell = (data) => frame.contentWindow && frame.contentWindow.postMessage({ siteChat: data }, origin);
  const tellPage = (isFirst) => {
    const page = { url: location.href, title: document.title, hidden: document.visibilityState === "hidden" };
    const text = JSON.stringify(page);
    if (text === told && !isFirst) return;
    told = text;
    tell({ page: { ...page, referrer: document.referrer, moved } });
  };
  let last;
  const ending = new AbortController();
  const { signal } = ending;
  addEventListener("message", ({ source, origin: from, data }) => {
    if (source !== frame.contentWindow || from !== origin || !data || !data.siteChat) return;
    const { room, ready, focus } = data.siteChat;
    if (room) style((last = room));
    if (ready) tellPage(true);
    if (focus) frame.focus();
  }, { signal });
  addEventListener("resize", () => last && style(last), { signal });
  let movedTold = 0;
  const move = () => {
    moved = Date.now();
    if (moved - movedTold < 15000) return;
    movedTold = moved;
    tell({ moved });
  };
  for (const event of ["pointermove", "pointerdown", "keydown", "scroll"]) addEventListener(event, move, { passive: true, capture: true, signal });
  addEventListener("visibilitychange", () => tellPage(), { signal });
  // Check the address regularly: single-page sites change it without loading a page.
  const clock = setInterval(tellPage, 1000);
  style({ width: 1, height: 1 });
  const begin = () => document.body.append(frame);
  document.body ? begin() : addEventListener("DOMContentLoaded", begin);
  const remove = () => {
    ending.abort();
    clearInterval(clock);
    frame.remove();
    delete window.siteChat;
  };
  window.siteChat = { open: () => tell({ open: true }), close: () => tell({ open: false }), remove };
})();`;

definePage(SITE_CHAT_SCRIPT, (store, { url = "" }) => {
  // The base is only there so that a bare path can be parsed; its host has no effect on the
  // result.
  const given = new URL(url, "http://localhost").searchParams.get("w") ?? "";
  // An empty `w` counts like a missing one, which is what the sample site sends before it knows a
  // key. A key that is given is not checked here, but when the frame calls the service with it.
  return { type: "text/javascript", body: script(given || anyKey(store)) };
});

defineStartPage({
  file: "chat.html",
  // The path must match exactly; longer paths below it are not answered with the chat.
  fits: (_request, path) => path === FRAME,
  head: () => "<title>Chat</title>",
  // Every site may frame the chat, which only acts for its own visitor.
  allows: () => ({ "frame-ancestors": "*" }),
});
