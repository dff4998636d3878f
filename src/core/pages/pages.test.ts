// @vitest-environment happy-dom
import { createPinia } from "pinia";
import { describe, expect, it } from "vitest";
import { createApp } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { installServiceBase, ServiceTransport } from "@/core/services/ServiceTransport";
import { type PageHandle, pageKey } from "./page";
import { dropTab, pageRoute } from "./tabs";

const tab = (route: string) => ({ route, title: "", iconClass: "", iconImage: "", iconRenderMode: "" });

describe("tabs", () => {
  const tabs = { pinned: [tab("/p"), tab("/q")], open: ["/a", "/b", "/c"] };
  it.each([
    ["/p", "/q", "/q /p | /a /b /c"],
    ["/a", "/c", "/p /q | /c /b /a"],
    ["/p", "/a", "/p /q | /a /b /c"],
    ["/a", "/", "/p /q | /a /b /c"],
    ["", "/a", "/p /q | /a /b /c"],
  ])("%s dropped on %s", (dragged, target, expected) => {
    // A drop exchanges two tabs and does not shift those between: "/a" on "/c" turns /a /b /c into
    // /c /b /a. Pinned on open, the home page as target and an empty route leave both lists as
    // they were.
    const { pinned, open } = dropTab(tabs, dragged, target);
    expect(`${pinned.map(({ route }) => route).join(" ")} | ${open.join(" ")}`).toBe(expected);
  });

  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: "/", component: {} },
      { path: "/pedidos/:id", component: {} },
      { path: "/config/:org?", component: {}, children: [{ path: "fiscal", component: {} }] },
      { path: "/atendimentos/:number?", component: {}, meta: { singleTab: true } },
    ],
  });
  it.each([
    ["/?x=1", "/"],
    ["/pedidos/7?aba=2", "/pedidos/7"],
    ["/config/a/fiscal", "/config/a"],
    ["/atendimentos/12", "/atendimentos"],
  ])("%s is the page %s", (address, page) => {
    // A single matched record gives the path without its query. "/config/a/fiscal" matches two, so
    // the parent's "/config/:org?" is filled in to "/config/a". With `singleTab` the parameter is
    // dropped, and 12 leaves no trace.
    expect(pageRoute(router.resolve(address))).toBe(page);
  });
});

it("a service made in a page speaks for that page's company, whatever company is in front", () => {
  const app = createApp({}).use(createPinia());
  const store = app.runWithContext(() => useAppStore());
  installServiceBase(app, store, createRouter({ history: createMemoryHistory(), routes: [] }));
  store.setInfoLogin({ token: "t" });
  store.setCurrentOrg("b");
  // The page belongs to "a" while the store's current company is "b", so the headers reveal which
  // of the two was used.
  app.provide(pageKey, { org: "a" } as PageHandle);
  const tenant = (service: ServiceTransport) => [
    service.getGrpcOption().HEADERS["Grpc-Metadata-tenant"],
    service.getHeaders().org,
  ];
  // Inside `runWithContext` the new service can inject the page. The one made outside finds none
  // and takes the store's company.
  expect(app.runWithContext(() => tenant(new ServiceTransport()))).toEqual(["a", "a"]);
  expect(tenant(new ServiceTransport())).toEqual(["b", "b"]);
});

it("a page that is opened again while its tab is still closing begins anew", async () => {
  const app = createApp({}).use(createPinia());
  const pages = app.runWithContext(() => usePagesStore());
  const router = createRouter({
    history: createMemoryHistory(),
    routes: ["/", "/produtos"].map((path) => ({ path, component: {} })),
  });
  router.afterEach((to) => pages.show(to));
  pages.start(router);
  await router.push("/produtos?busca=café");
  // The next screen comes over a slow line.
  router.beforeEach(({ path }) => (path === "/" ? new Promise<void>((resolve) => setTimeout(resolve, 20)) : undefined));
  // Both calls start in the same tick, and the way to "/" takes 20 ms, so the page is asked for
  // again before its closing has settled.
  const [isClosed] = await Promise.all([pages.close("/produtos"), pages.openPage({ route: "/produtos" })]);
  // The address without "?busca=café" shows that the page is a new one, and the length of 1 that
  // the old tab did not stay beside it.
  expect([isClosed, pages.active?.address, pages.tabs.length]).toEqual([true, "/produtos", 1]);
});
