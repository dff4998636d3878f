/** The chat's own window asks the system's tab to go to an address. */
export const NAVIGATE = "navegar";

/** Links into the system open in its tab, and not in the small window. */
export function openInOpener(event: MouseEvent): void {
  const link = (event.target as HTMLElement).closest?.("a[href]") as HTMLAnchorElement | null;
  if (!link || link.origin !== location.origin || !window.opener || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  const opener = window.opener as Window;
  opener.postMessage({ tipo: NAVIGATE, caminho: link.pathname + link.search + link.hash }, location.origin);
  opener.focus();
}
