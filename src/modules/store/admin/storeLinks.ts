/** Where a store and its carts are seen from outside. */
const origin = () => globalThis.location?.origin ?? "";

export const storeAddress = (slug = ""): string => (slug ? `${origin()}/loja/${slug}` : "");
/** Opens this very cart, in whatever browser. */
export const cartAddress = (slug = "", id = ""): string =>
  slug && id ? `${storeAddress(slug)}/carrinho?id=${id}` : "";
export const checkoutAddress = (slug = "", id = ""): string =>
  slug && id ? `${storeAddress(slug)}/checkout/${id}` : "";

/** Through the clipboard, else through a hidden text that the browser copies. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    const area = Object.assign(document.createElement("textarea"), { value: text, readOnly: true });
    area.style.cssText = "position:fixed;opacity:0";
    document.body.append(area);
    area.select();
    const isDone = document.execCommand("copy");
    area.remove();
    return isDone;
  }
}
