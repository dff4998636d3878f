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

/** The route of a hidden page, which keeps its own address while another page is in front. */
function ownRoute(page: OpenPage): RouteLocationNormalizedLoaded {
  const route = {};
  for (const name of Object.keys(START_LOCATION) as (keyof RouteLocationNormalizedLoaded)[]) {
    Object.defineProperty(route, name, { enumerable: true, get: () => (page.location ?? START_LOCATION)[name] });
  }
  return shallowReactive(route) as RouteLocationNormalizedLoaded;
}

/** Restores the scroll position of a page, which is lost while the page is removed from the document. */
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

/** Whether the user lacks permission for the page, whose address he may have typed. */
function isClosed({ location }: OpenPage): boolean {
  if (!location) return false;
  const { currentOrg, hasPermission } = useAppStore();
  const { permission, makerOnly } = location.meta;
  if (makerOnly && !currentOrg.isTavensa) return true;
  // A screen that the user's menu hides is closed to him as well.
  return permission ? !hasPermission(permission) : !useMenuStore().mayOpen(location.path);
}

function createHost(page: OpenPage): Component {
  const Screen = defineComponent({
    name: "PageScreen",
    render: () => h(RouterView, { route: page.location ?? undefined }),
  });
  return defineComponent({
    // `KeepAlive` identifies the page by this name.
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
      // Scroll to the top when the page shows another record.
      watch(
        () => page.location?.path,
        () => container.value?.scrollTo({ top: 0 }),
      );
      return () =>
        h("div", { ref: container, class: "page", "data-page-route": page.route, onScrollCapture }, [
          // Keep the page's state behind the notice: permissions may be missing for a moment, as when a session has ended.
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
