/** Pictures of the catalogue for the lines of a cart that bring none. */
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { CartJson, CartLineJson, StoreItemJson } from "#schema/ecommerce/store_pb.js";
import { ask } from "./api";
import { useProductsStore } from "./products";

type Items = Map<string, StoreItemJson>;

/**
 * Writes the new lines into the given cart and returns that same object; a line that needs no
 * picture stays the same object too.
 */
export function mergeCartProductImages<Cart extends CartJson>(
  cart: Cart,
  products: Items = new Map(),
  services: Items = new Map(),
): Cart {
  // The line's own picture wins, and an item without one changes nothing.
  const withImage = (line: CartLineJson, item: StoreItemJson | undefined): CartLineJson =>
    line.imageUrl || !item?.primaryMedia?.url ? line : { ...line, imageUrl: item.primaryMedia.url };
  return Object.assign(cart, {
    produtos: cart.produtos?.map((line) => withImage(line, products.get(line.produtoId ?? ""))),
    servicos: cart.servicos?.map((line) => withImage(line, services.get(line.servicoId ?? ""))),
  });
}

/**
 * Ids to look up: lines with a picture or without an id fall out.
 */
const bare = (lines: readonly CartLineJson[] = [], idOf: (line: CartLineJson) => string | undefined) =>
  lines.flatMap((line) => (line.imageUrl ? [] : (idOf(line) ?? [])));

/** What the pages have shown is known; the others are asked for once, also those that have no picture. */
export function usePictures(slug: () => string) {
  // Lives as long as the store, so a later change of the cart asks for nothing already found.
  const lookedUp: Items = new Map();

  return async function enrichCartImages(cart: CartJson): Promise<CartJson> {
    const products = bare(cart.produtos, ({ produtoId }) => produtoId);
    const services = bare(cart.servicos, ({ servicoId }) => servicoId);
    if (!slug() || (!products.length && !services.length)) return cart;
    const seen = useProductsStore();
    // Looked-up items come last, so they win over a listed item of the same id.
    const known = (items: readonly StoreItemJson[]): Items =>
      new Map([...items, ...lookedUp.values()].map((item) => [item.id!, item]));
    // A function, not a value: it is called again after the look-ups, when `lookedUp` holds what
    // they brought.
    const knownProducts = () => known([...seen.products, ...seen._featuredProducts]);
    const knownServices = () => known([...seen.services, ...seen._featuredServices]);
    const lookUp = (call: typeof calls.product, ids: readonly string[], items: Items) =>
      ids
        .filter((id) => id && !items.has(id))
        .map(async (id) => lookedUp.set(id, { ...(await ask(call, { slug: slug(), id })), id }));
    // One failed look-up gives the cart back without the missing pictures, since a cart must not
    // fail for them. Look-ups that succeed stay in `lookedUp` for the next time.
    try {
      await Promise.all([
        ...lookUp(calls.product, products, knownProducts()),
        ...lookUp(calls.service, services, knownServices()),
      ]);
    } catch (failure) {
      console.warn("Error enriching cart item images:", failure);
      return cart;
    }
    return mergeCartProductImages(cart, knownProducts(), knownServices());
  };
}
