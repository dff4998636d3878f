/** Start page of the stores: small, and with the store's name from the beginning. */
import type { IncomingMessage } from "node:http";
import { Context } from "../../core/context.ts";
import { defineStartPage, escapeHtml } from "../../core/pages.ts";
import type { Store } from "../../core/store.ts";
import { resolveHost } from "../identity/shared/hosts.ts";
import { siteChatOrigin } from "../supportcenter/shared/widgets.ts";
import { findItems, readItem } from "./catalogue.ts";
import { findStoreBySlug, isStoreOpen, slugOfStore, type StorePlace } from "./shared/stores.ts";
import { storeConfig } from "./store.rules.ts";

/** Name of the store to which the address belongs. */
function ownStore(store: Store, { headers }: IncomingMessage): string {
  const { orgId, domain } = resolveHost(new Context(store), headers.host ?? "") ?? {};
  return domain?.usageType === "DOMAIN_USAGE_TYPE_STORE" ? slugOfStore(store, orgId!, domain.targetRef) || "-" : "";
}

const inShop = /^\/(loja|checkout|rastreio)(\/|$)/;
const placeOf = (request: IncomingMessage, path: string, store: Store): StorePlace | undefined =>
  findStoreBySlug(store, ownStore(store, request) || /^\/loja\/([^/]+)/.exec(path)?.[1]);

const json = (id: string, value: unknown) =>
  `<script type="application/json" id="${id}">${JSON.stringify(value).replaceAll("<", "\\u003c")}</script>`;

defineStartPage({
  file: "loja.html",
  fits: (request, path, store) => inShop.test(path) || Boolean(ownStore(store, request)),
  head(request, path, store) {
    const place = placeOf(request, path, store);
    if (!place) return '<title>Loja</title><link rel="icon" href="data:,">';
    const { storeFavicon, storeInfo, theme } = place.record;
    const isLive = isStoreOpen(place) && !request.url?.includes("preview=1");
    const item = isLive ? namedItem(place, path) : undefined;
    // Metadata for search engines and messengers.
    const storeTitle = place.record.metaTitle || storeInfo?.storeName || "Loja";
    const title = item
      ? `${item.ecommerce?.metaTitle || item.nome} · ${storeInfo?.storeName || storeTitle}`
      : storeTitle;
    const metaDescription =
      item?.ecommerce?.metaDescription || item?.ecommerce?.shortDescription || place.record.metaDescription;
    const tags = [
      `<title>${escapeHtml(title)}</title>`,
      metaDescription && `<meta name="description" content="${escapeHtml(metaDescription)}">`,
      `<link rel="icon" href="${escapeHtml(storeFavicon || "data:,")}">`,
      theme?.colors?.primary && `<meta name="theme-color" content="${escapeHtml(theme.colors.primary)}">`,
      // Include the first data of the page, so that products appear at once. The preview has its own catalogue.
      isLive &&
        json("store", {
          slug: place.record.storeSlug,
          config: storeConfig(place),
          ...(isHome(request, path) && { products: firstProducts(place) }),
          item,
        }),
    ];
    return tags.filter(Boolean).join("");
  },
  allows(request, path, store) {
    const { catalogDisplayConfig, embedSites = [] } = placeOf(request, path, store)?.record ?? {};
    const isEmbedded = catalogDisplayConfig?.layoutMode === "CATALOG_LAYOUT_MODE_EMBEDDED";
    const frames = { "frame-ancestors": isEmbedded ? embedSites.join(" ") : "" };
    // Allow third-party scripts for chat and analytics only on the store's own address.
    const slug = ownStore(store, request);
    const record = slug ? findStoreBySlug(store, slug)?.record : undefined;
    if (!record?.enableChat && !record?.googleAnalyticsId && !record?.facebookPixelId) return frames;
    // Our own chat is loaded from the system's address.
    const chat = siteChatOrigin();
    return {
      ...frames,
      "script-src": `https: 'unsafe-inline' ${chat}`,
      "connect-src": "https: wss:",
      "style-src": "https:",
      "frame-src": chat,
    };
  },
});

const isHome = (request: IncomingMessage, path: string) =>
  path === "/" || /^\/loja\/[^/]+\/?$/.test(path) || request.url === "/";
const firstProducts = ({ context, record }: StorePlace) =>
  findItems(context, record, "product", { limit: 12, page: 1, featured: true }).items;
/** The product in the address, to which searches and messages often link. */
function namedItem({ context, record }: StorePlace, path: string) {
  const [, kind, id = ""] = /^(?:\/loja\/[^/]+)?\/(produto|servico)\/(\w+)(?:\/[^/]*)?\/?$/.exec(path) ?? [];
  return kind ? readItem(context, record, kind === "produto" ? "product" : "service", id) : undefined;
}
