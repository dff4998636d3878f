import type { RouteLocationNormalized } from "vue-router";
import type { PinnedTab } from "@/core/stores/app";

export const HOME = "/";
/** Route for unknown addresses. */
export const NOT_FOUND = "NotFound";

/** What a menu entry or a link tells about the page that it opens. */
export interface PageTarget extends Partial<Omit<PinnedTab, "route">> {
  route: string;
}

/**
 * The address by which a page is known: two orders are two pages, while the screens nested in one page share its own.
 * A route with `singleTab` has one page, whatever its parameters say.
 */
export function pageRoute(to: Pick<RouteLocationNormalized, "path" | "matched" | "params" | "meta">): string {
  const top = to.matched[0];
  if (!top || (to.matched.length === 1 && !to.meta.singleTab)) return to.path;
  const path = top.path.replace(/\/?:(\w+)(\([^)]*\))?([?*+])?/g, (part, name: string) => {
    const value = to.meta.singleTab ? "" : [to.params[name] ?? ""].flat().join("/");
    return value && `${part.startsWith("/") ? "/" : ""}${value}`;
  });
  return path || HOME;
}

/** The pinned tab updated with what the menu entry or link brings. */
export function refreshPinned(pinned: PinnedTab, target: PageTarget): PinnedTab {
  return {
    route: pinned.route,
    title: target.title || pinned.title,
    iconClass: target.iconClass || pinned.iconClass,
    iconImage: target.iconImage || pinned.iconImage,
    iconRenderMode: target.iconRenderMode || pinned.iconRenderMode,
  };
}

const swap = <T>(list: T[], one: number, other: number): T[] =>
  list.map((entry, index) => (index === one ? list[other]! : index === other ? list[one]! : entry));

/** The order of tabs after a drop. Pinned and other tabs do not mix, and home stays first. */
export function dropTab(
  tabs: { pinned: PinnedTab[]; open: string[] },
  dragged: string,
  target: string,
): { pinned: PinnedTab[]; open: string[] } {
  if (!dragged || dragged === target || dragged === HOME || target === HOME) return tabs;
  const [from, to] = [dragged, target].map((route) => tabs.pinned.findIndex((tab) => tab.route === route)) as [
    number,
    number,
  ];
  if (from >= 0 && to >= 0) return { ...tabs, pinned: swap(tabs.pinned, from, to) };
  if (from >= 0 || to >= 0) return tabs;
  const [one, other] = [tabs.open.indexOf(dragged), tabs.open.indexOf(target)];
  return one < 0 || other < 0 ? tabs : { ...tabs, open: swap(tabs.open, one, other) };
}
