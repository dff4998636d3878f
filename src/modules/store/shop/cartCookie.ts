/** The browser keeps the id of the visitor's cart in each store. */
const DAYS = 30;

const nameOf = (slug: string) => `loja_carrinho_${slug}`;
/** Within another site, browsers keep a cookie only when it belongs to this site there. */
const scope = () => (window.self === window.top ? "SameSite=Lax" : "SameSite=None; Secure; Partitioned");
const write = (slug: string, value: string, seconds: number) =>
  void (document.cookie = `${nameOf(slug)}=${encodeURIComponent(value)}; path=/; max-age=${seconds}; ${scope()}`);

export function keptCartId(slug: string): string | null {
  const found = document.cookie.split("; ").find((part) => part.startsWith(`${nameOf(slug)}=`));
  return found ? decodeURIComponent(found.slice(nameOf(slug).length + 1)) || null : null;
}
export const keepCartId = (slug: string, id: string): void => write(slug, id, DAYS * 86_400);
export const dropCartId = (slug: string): void => write(slug, "", 0);
