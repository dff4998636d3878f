import {
  type Component,
  defineComponent,
  h,
  KeepAlive,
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
import { useMenuStore } from "@/core/stores/menu";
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
  if (!location) return false;
  const { currentOrg, hasPermission } = useAppStore();
  const { permission, makerOnly } = location.meta;
  if (makerOnly && !currentOrg.isTavensa) return true;
  // What the menu does not show to somebody does not open for him either.
  return permission ? !hasPermission(permission) : !useMenuStore().mayOpen(location.path);
}

function createHost(page: OpenPage): Component {
  const Screen = defineComponent({
    name: "PageScreen",
    render: () => h(RouterView, { route: page.location ?? undefined }),
  });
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
          // Rights may go for a moment, as when a session has ended: what was typed waits until they are back.
          h(ErrorBoundary, null, () => h(KeepAlive, null, () => h(isClosed(page) ? ClosedPage : Screen))),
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
