import {
  type Component,
  defineComponent,
  h,
  nextTick,
  onActivated,
  provide,
  ref,
  shallowReactive,
  watch,
} from "vue";
import { type RouteLocationNormalizedLoaded, routeLocationKey, RouterView, START_LOCATION } from "vue-router";
import ClosedPage from "@/core/pages/ClosedPage.vue";
import ErrorBoundary from "@/core/pages/ErrorBoundary.vue";
import { useAppStore } from "@/core/stores/app";
import { type OpenPage, usePagesStore } from "@/core/stores/pages";
import { type PageHandle, pageKey } from "./page";

/** A route that stays where its page stands, whatever the address bar says meanwhile. */
function ownRoute(page: OpenPage): RouteLocationNormalizedLoaded {
  const route = {};
  for (const name of Object.keys(START_LOCATION) as (keyof RouteLocationNormalizedLoaded)[]) {
    Object.defineProperty(route, name, { enumerable: true, get: () => (page.location ?? START_LOCATION)[name] });
  }
  return shallowReactive(route) as RouteLocationNormalizedLoaded;
}

/** A page leaves the document while it is hidden and would come back scrolled to the top. */
function useScrollMemory() {
  const places = new Map<Element, { top: number; left: number }>();
  onActivated(async () => {
    await nextTick();
    for (const [element, { top, left }] of places) {
      if (element.isConnected) element.scrollTo({ top, left, behavior: "instant" });
      else places.delete(element);
    }
  });
  return (event: Event) => {
    const element = event.target as Element;
    places.set(element, { top: element.scrollTop, left: element.scrollLeft });
  };
}

/** An address that the user typed may lead to what his menu does not show. */
function isClosed({ location }: OpenPage): boolean {
  const permission = location?.meta.permission;
  return Boolean(permission && !useAppStore().hasPermission(permission));
}

function createHost(page: OpenPage): Component {
  return defineComponent({
    // The name tells the cache of open pages which one this is.
    name: page.id,
    setup() {
      const store = usePagesStore();
      const container = ref<HTMLElement>();
      const handle: PageHandle = {
        org: page.org,
        guard(guard) {
          page.guards.add(guard);
          return () => page.guards.delete(guard);
        },
        setTitle(title, iconClass) {
          page.title = title;
          if (iconClass) page.iconClass = iconClass;
        },
        close: () => store.close(page.route),
      };
      provide(pageKey, handle);
      provide(routeLocationKey, ownRoute(page));
      const onScrollCapture = useScrollMemory();
      // Another record in the same page starts at its top.
      watch(
        () => page.location?.path,
        () => container.value?.scrollTo({ top: 0 }),
      );
      return () =>
        h("div", { ref: container, class: "page", "data-page-route": page.route, onScrollCapture }, [
          h(ErrorBoundary, null, () => (isClosed(page) ? h(ClosedPage) : h(RouterView, { route: page.location ?? undefined }))),
        ]);
    },
  });
}

const hosts = new WeakMap<OpenPage, Component>();

/** The component that holds a page's screen as long as its tab is open. */
export function hostOf(page: OpenPage): Component {
  let host = hosts.get(page);
  if (!host) hosts.set(page, (host = createHost(page)));
  return host;
}
