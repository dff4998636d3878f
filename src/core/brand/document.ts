import { PRODUCT_NAME } from "./whiteLabel";

interface DocumentBrand {
  systemName?: string;
  faviconUrl?: string;
}

function link(rel: string): HTMLLinkElement {
  const found = document.querySelector<HTMLLinkElement>(`link[rel="${rel}"]`);
  if (found) return found;
  const made = document.createElement("link");
  made.rel = rel;
  return document.head.appendChild(made);
}

/** Shows a brand in the browser's own places: the tab's icon and the installable application. */
export function applyBrandToDocument({ systemName, faviconUrl }: DocumentBrand): void {
  if (faviconUrl) {
    for (const icon of document.querySelectorAll('link[rel~="icon"]')) icon.remove();
    link("icon").href = faviconUrl;
    link("apple-touch-icon").href = faviconUrl;
  }
  if (systemName || faviconUrl) writeManifest(systemName || PRODUCT_NAME, faviconUrl);
}

function writeManifest(name: string, icon?: string) {
  // A generated manifest has no address of its own, so its own addresses must be whole ones.
  const absolute = (address: string) => new URL(address, location.origin).href;
  const manifest = {
    name: `${name} - Sistema de Gestão`,
    short_name: name,
    start_url: absolute("/"),
    display: "standalone",
    background_color: "#ffffff",
    ...(icon && {
      icons: [
        { src: absolute(icon), sizes: "192x192", purpose: "any" },
        { src: absolute(icon), sizes: "512x512", purpose: "any maskable" },
      ],
    }),
  };
  const target = link("manifest");
  if (target.dataset.brandBlob) URL.revokeObjectURL(target.href);
  target.href = URL.createObjectURL(new Blob([JSON.stringify(manifest)], { type: "application/manifest+json" }));
  target.dataset.brandBlob = "1";
}

/** Gives the page its own icon and manifest back, once a company without a brand is the current one. */
export function removeBrandFromDocument(): void {
  const manifest = document.querySelector<HTMLLinkElement>('link[rel="manifest"][data-brand-blob]');
  if (!manifest) return;
  URL.revokeObjectURL(manifest.href);
  manifest.href = "/manifest.webmanifest";
  delete manifest.dataset.brandBlob;
  link("icon").href = "/favicon-32x32.png";
  link("apple-touch-icon").href = "/apple-touch-icon.png";
}
