/** Links within a store stay within its addresses: "/loja/{slug}/…", or the store's own domain. */
import type { RouteLocationNormalizedLoaded, RouteLocationRaw, Router } from "vue-router";
import { isExternalLink } from "../shared/links";

export { isExternalLink, isInternalStorePath } from "../shared/links";

type Place = Pick<RouteLocationNormalizedLoaded, "params" | "meta">;

/** The part of the address below which the open store's pages live; empty on its own domain. */
const storeBasePath = ({ params, meta }: Place): string =>
  meta.isCustomDomainStore || !params.slug ? "" : `/loja/${String(params.slug)}`;

export function resolveStoreLink<Link extends string | { path?: string } | object>(link: Link, route: Place): Link {
  if (typeof link === "object") {
    return link && "path" in link && typeof link.path === "string"
      ? { ...link, path: resolveStoreLink(link.path, route) }
      : link;
  }
  const text = String(link ?? "").trim();
  const base = storeBasePath(route);
  const isDone =
    !text ||
    isExternalLink(text) ||
    text.startsWith("#") ||
    !base ||
    text === base ||
    text.startsWith(`${base}/`) ||
    text.startsWith("/loja/");
  return (isDone ? text : `${base}${text.startsWith("/") ? "" : "/"}${text}`) as Link;
}

export function navigateStoreLink(router: Router, link: string | RouteLocationRaw): void {
  if (!link) return;
  if (typeof link === "string" && isExternalLink(link)) return void window.open(link.trim(), "_blank", "noopener");
  void router.push(resolveStoreLink(link as string, router.currentRoute.value));
}
