import { inject } from "vue";
import { routeLocationKey, routerKey } from "vue-router";
import type { GridSort } from "@/core/kit/grid/types";
import { type FilterBarState, readSession, writeSession } from "@/core/filters/session";
import { readListAddress, withListAddress } from "./listAddress";

const sameList = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other);

/**
 * Keeps the list's filter in the page's address, so that a link shows a colleague the same rows. A filter from the address is put into the
 * session, from which the filter bar starts.
 */
export function useListAddress(sessionKey: string) {
  const route = inject(routeLocationKey, undefined);
  const router = inject(routerKey, undefined);

  const start = sessionKey && route ? readListAddress(route.query) : undefined;
  const kept = readSession<FilterBarState>(sessionKey);
  // After a reload, address and session hold the same filter; keep that of the session, which also knows the chosen preset.
  if (start && !(kept && sameList(withListAddress({}, { ...kept, sort: start.sort }), withListAddress({}, start)))) {
    writeSession(sessionKey, { filters: start.filters, main: start.main, presetId: null });
  }

  function remember(sort: GridSort | undefined): void {
    // Do not change the address if another page is in front by now.
    if (!sessionKey || !route || !router || router.currentRoute.value.path !== route.path) return;
    const { filters = [], main = "" } = readSession<FilterBarState>(sessionKey) ?? {};
    const query = withListAddress(route.query, { main, filters, sort });
    if (!sameList(query, route.query)) void router.replace({ query, hash: route.hash });
  }

  return { startSort: start?.sort, remember };
}
