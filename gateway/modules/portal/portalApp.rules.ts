/** The portal as an installable app with the company's name, icon and start page. */
import type { IncomingMessage } from "node:http";
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import { openPortal } from "../../core/access/customers.ts";
import { Context } from "../../core/context.ts";
import { unlessRefused } from "../../core/errors.ts";
import { definePage, defineStartPage, escapeHtml } from "../../core/pages.ts";
import type { Store } from "../../core/store.ts";
import { resolveHost } from "../identity/shared/hosts.ts";
import { siteChatOrigin } from "../supportcenter/shared/widgets.ts";

const PORTAL_DOMAIN = "DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL";

interface Face {
  orgId: string;
  name: string;
  settings: PortalSettingsJson;
  isOwnAddress: boolean;
}

/** Company of a portal page, by its address or its parameters. A closed portal shows nothing of its company. */
function faceOf(store: Store, { headers, url = "" }: IncomingMessage): Face {
  const { orgId: owner = "", domain } = resolveHost(new Context(store), headers.host ?? "") ?? {};
  const isOwnAddress = domain?.usageType === PORTAL_DOMAIN;
  const orgId = (isOwnAddress && owner) || new URL(url, "http://x").searchParams.get("empresa") || "";
  const none = { orgId: "", name: "Portal do cliente", settings: {}, isOwnAddress };
  const settings = orgId ? unlessRefused(() => openPortal(store, orgId)) : undefined;
  if (!settings) return none;
  const org = new Context(store, { orgId }).orgs.get(orgId);
  return {
    orgId,
    settings,
    isOwnAddress,
    name: settings.brandingAppName || org.orgCodinome || org.name2 || org.name || none.name,
  };
}

const colorOf = ({ brandingPrimaryColor = "" }: PortalSettingsJson) =>
  /^#[\da-f]{6}$/i.test(brandingPrimaryColor) ? brandingPrimaryColor : "#0f766e";

definePage("/portal.webmanifest", (store, request) => {
  const { orgId, name, settings, isOwnAddress } = faceOf(store, request);
  const query = orgId ? `?empresa=${encodeURIComponent(orgId)}` : "";
  return {
    type: "application/manifest+json",
    body: JSON.stringify({
      id: `/portal${query}`,
      name,
      short_name: name.slice(0, 24),
      lang: "pt-BR",
      display: "standalone",
      scope: isOwnAddress ? "/" : "/portal",
      start_url: isOwnAddress ? "/" : "/portal",
      background_color: "#ffffff",
      theme_color: colorOf(settings),
      icons: [
        { src: `/portal-icone.svg${query}`, sizes: "any", type: "image/svg+xml", purpose: "any" },
        { src: "/icon-512.png", sizes: "512x512", type: "image/png" },
      ],
    }),
  };
});

/** An icon with the company's initials on its colour. */
definePage("/portal-icone.svg", (store, request) => {
  const { name, settings } = faceOf(store, request);
  const letters =
    name
      .split(/\s+/)
      .filter((word) => word.length > 2)
      .slice(0, 2)
      .map((word) => word[0]!.toUpperCase())
      .join("") || "P";
  return {
    type: "image/svg+xml",
    body: `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512"><rect width="512" height="512" rx="96" fill="${colorOf(settings)}"/><text x="256" y="270" fill="#fff" font-family="Arial,sans-serif" font-size="220" font-weight="700" text-anchor="middle" dominant-baseline="middle">${escapeHtml(letters)}</text></svg>`,
  };
});

/** Put the manifest into the page from the start: browsers need it to offer the installation. */
defineStartPage({
  file: "index.html",
  fits: (request, path, store) =>
    /^\/(portal|p)(\/|$)/.test(path) ||
    (path === "/" && resolveHost(new Context(store), request.headers.host ?? "")?.domain?.usageType === PORTAL_DOMAIN),
  head: () => '<link rel="manifest" href="/portal.webmanifest">',
  // Allow the script of the company's chat, which is always loaded from the system's own address.
  allows: () => ({ "script-src": siteChatOrigin() }),
});
