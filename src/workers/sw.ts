/// <reference lib="webworker" />
/** The site's one service worker: static files from the cache, push notifications and their clicks. */
import { cacheFirst, precache, removeOldPrecaches } from "./fileCache";
import { openNotice, showPush } from "./push";
import { isStaticFile } from "./routes";

declare const self: ServiceWorkerGlobalScope;
/** Written in by the build: the files that a start needs, and a name for this set of them. */
declare const PRECACHE: { version: string; files: string[] };
const { version, files } = PRECACHE;

/** Newer browsers take rules for requests that pass the worker by. */
type InstallEvent = ExtendableEvent & { addRoutes?: (rule: object) => Promise<void> };

self.addEventListener("install", (event: InstallEvent) => {
  event.waitUntil(precache(version, files));
  // A call to the server does not wait until the worker has woken up.
  event.addRoutes?.({ condition: { urlPattern: { pathname: "/api/*" } }, source: "network" }).catch(console.warn);
  void self.skipWaiting();
});

self.addEventListener("activate", (event) => {
  event.waitUntil(Promise.all([self.clients.claim(), removeOldPrecaches(version)]));
});

self.addEventListener("fetch", (event) => {
  const { request } = event;
  // Everything else goes to the network by itself.
  if (request.method === "GET" && isStaticFile(request.url)) {
    event.respondWith(cacheFirst(request, (work) => event.waitUntil(work)));
  }
});

self.addEventListener("push", (event) => event.waitUntil(showPush(self, event.data?.text() ?? "")));

self.addEventListener("notificationclick", (event) =>
  event.waitUntil(openNotice(self, event.notification, event.action)),
);
