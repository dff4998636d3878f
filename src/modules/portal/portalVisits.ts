import { watch } from "vue";
import { useRoute } from "vue-router";
import { PortalUsageService as calls } from "#schema/portal/usage_calls.js";
import { portalPages } from "./menu";
import { PortalService } from "./PortalService";

/** The page's name for the count; a document counts as its area. */
export const visitedPage = (path: string): string =>
  portalPages.find((page) => path === page.path || path.startsWith(`${page.path}/`))?.area ??
  (path.startsWith("/portal/perfil") ? "profile" : "home");

/** Tells the company which areas are used. Nobody waits for it, and nothing depends on it. */
export function useVisits(): void {
  const route = useRoute();
  watch(
    () => visitedPage(route.path),
    (area) =>
      PortalService.call(calls.noteVisit, { area }).catch((failure: unknown) =>
        console.warn("A visita não foi contada:", failure),
      ),
    { immediate: true },
  );
}
