import { inject } from "vue";
import { routeLocationKey, routerKey } from "vue-router";
import type { GridSort } from "@/core/kit/grid/types";
import { type FilterBarState, readSession, writeSession } from "@/core/filters/session";
import { readListAddress, withListAddress } from "./listAddress";

const sameList = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other);

/**
 * The address of a page remembers its list, so that a link to it shows the same rows to a colleague. The filter bar
 * starts from the session; a list that came with the address is put there for it.
 */
export function useListAddress(sessionKey: string) {
  const route = inject(routeLocationKey, undefined);
  const router = inject(routerKey, undefined);

  const start = sessionKey && route ? readListAddress(route.query) : undefined;
  const kept = readSession<FilterBarState>(sessionKey);
  // A reload finds its own list in both places; the session knows more about it, such as the chosen preset.
  if (start && !(kept && sameList(withListAddress({}, { ...kept, sort: start.sort }), withListAddress({}, start)))) {
    writeSession(sessionKey, { filters: start.filters, main: start.main, presetId: null });
  }

  function remember(sort: GridSort | undefined): void {
    // The page may wait behind another tab by now.
    if (!sessionKey || !route || !router || router.currentRoute.value.path !== route.path) return;
    const { filters = [], main = "" } = readSession<FilterBarState>(sessionKey) ?? {};
    const query = withListAddress(route.query, { main, filters, sort });
    if (!sameList(query, route.query)) void router.replace({ query, hash: route.hash });
  }

  return { startSort: start?.sort, remember };
}
