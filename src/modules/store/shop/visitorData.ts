/** Who comes by, as far as his own browser remembers it: no account, no name. */
import type { PedidoTrackingJson } from "#schema/pedido/pedido_pb.js";

const DEVICE = "ecommerce_device_id";
let fallback = "";

export function getOrCreateDeviceId(): string {
  const made = () => `dev_${Date.now()}_${Math.random().toString(36).slice(2, 10)}`;
  try {
    const known = localStorage.getItem(DEVICE);
    if (known) return known;
    const id = made();
    localStorage.setItem(DEVICE, id);
    return id;
  } catch {
    return (fallback ||= made());
  }
}

const VISIT = "ecommerce_tracking";
const names = {
  utm_source: "utmSource",
  utm_medium: "utmMedium",
  utm_campaign: "utmCampaign",
  utm_content: "utmContent",
  utm_term: "utmTerm",
  campaign_id: "campaignId",
} as const;

/** Where this visit came from; a newer campaign takes the place of an older one. */
export function trackingOfVisit(): PedidoTrackingJson {
  const query = new URLSearchParams(location.search);
  const own = Object.fromEntries(
    Object.entries(names).flatMap(([name, member]) =>
      query.get(name) ? [[member, query.get(name)!.slice(0, 200)]] : [],
    ),
  );
  try {
    const known = JSON.parse(sessionStorage.getItem(VISIT) ?? "null") as PedidoTrackingJson | null;
    if (known && !Object.keys(own).length) return known;
    const isOutside = document.referrer && new URL(document.referrer).host !== location.host;
    const tracking = {
      ...own,
      ...(isOutside && { referrer: document.referrer.slice(0, 500) }),
      landingPage: location.pathname.slice(0, 500),
    };
    sessionStorage.setItem(VISIT, JSON.stringify(tracking));
    return tracking;
  } catch {
    return own;
  }
}
