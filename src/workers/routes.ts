/** Files whose address changes with their content, or whose age does not matter. */
const STATIC = /\.(js|css|ico|png|svg|jpg|jpeg|gif|webp|woff|woff2|ttf|eot)$/;

/** Whether the answer to a GET may come from the cache. Pages and everything of the API never do. */
export function isStaticFile(address: string): boolean {
  const { pathname } = new URL(address);
  const isPage = pathname.endsWith(".html") || !pathname.includes(".");
  const isApi = address.includes("/api/") || /\/[^/]+\/api(\?|$)/.test(address);
  return !isPage && !isApi && STATIC.test(pathname);
}
