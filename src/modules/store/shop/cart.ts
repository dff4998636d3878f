/** The visitor's cart: it lives on the server, the browser keeps its id. One change goes after the other. */
import { defineStore } from "pinia";
import { computed, ref, shallowRef } from "vue";
import type { RouteLocationRaw } from "vue-router";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { CartJson, CartSelectionJson } from "#schema/ecommerce/store_pb.js";
import { OnceKeys } from "@/core/services/once";
import { track } from "./analytics";
import { ask, codeOf, failureText } from "./api";
import { dropCartId, keepCartId, keptCartId } from "./cartCookie";
import { useCoupon } from "./cartCoupon";
import { useFreight } from "./cartFreight";
import { usePictures } from "./cartPictures";
import { cartLines } from "./cartPricing";
import { fail, type Result } from "./cartResult";
import { useTurns } from "./cartTurns";
import { useProductsStore } from "./products";
import { t } from "./texts";
import { getOrCreateDeviceId, trackingOfVisit } from "./visitorData";

interface ItemOptions {
  variationProductId?: string;
  color?: string;
  size?: string;
}
type Changed = Result<{ cart: CartJson | null }>;

/**
 * A cart without a status counts as open, and so does " pendente ", since spaces and case are
 * dropped before comparing. Whatever else stands there closes the cart.
 */
const isOver = ({ situacao }: CartJson) =>
  !["", "PENDENTE"].includes(
    String(situacao ?? "")
      .trim()
      .toUpperCase(),
  );

/** Why nothing went into the cart, for the visitor. */
export function cartFault(error: string): string {
  // The store's own refusals, "OrgId not configured" and "No cart to modify", are matched by their
  // wording. Changing those texts means changing this pattern too; other errors reach the visitor
  // as they are.
  if (!/OrgId|No cart/.test(error)) return error;
  return useProductsStore().previewMode
    ? t("Esta é uma prévia: nada vai para o carrinho.")
    : t("Não foi possível colocar no carrinho. Recarregue a página.");
}

export const useCartStore = defineStore("storeCart", () => {
  const storeSlug = ref("");
  const orgId = ref("");
  // Shallow, so pages notice a cart that is replaced, not a member changed in place. Changes
  // therefore go through `setCartData` or `forget`.
  const cart = shallowRef<CartJson | null>(null);
  const cartId = ref<string | null>(null);
  const loading = ref(false);
  const error = ref<string | null>(null);
  const sidebarOpen = ref(false);
  const turns = useTurns();
  const { oneByOne, onLine } = turns;
  const freight = useFreight(storeSlug, cartId);
  // `fetchCart` is defined further down, so it is wrapped in a function that runs after the setup.
  // Silent, because the coupon has a loading flag of its own.
  const coupons = useCoupon({ storeSlug, cartId, oneByOne, renew: () => fetchCart({ silent: true }) });

  const loadCartFromCookie = () => keptCartId(storeSlug.value);
  const setCartCookie = (id: string) => keepCartId(storeSlug.value, id);
  const clearCartCookie = () => dropCartId(storeSlug.value);
  // Cart, id, coupon and cookie go together: a cookie left behind would bring the same cart back
  // at the next fetch.
  function forget(): void {
    cart.value = null;
    cartId.value = null;
    coupons.members.coupon.value = null;
    clearCartCookie();
  }

  const enrichCartImages = usePictures(() => storeSlug.value);
  // Pictures are awaited first, so pages never get the new cart without those that could be found.
  // The cookie is not written here: callers whose cart may have a new id do that themselves.
  async function setCartData(given: CartJson): Promise<CartJson> {
    cart.value = await enrichCartImages(given);
    cartId.value = given.id ?? null;
    coupons.followCart(given);
    // Has to come after the id is set, because a new freight calculation reads `cartId` at once.
    freight.followCart(cart.value);
    return cart.value;
  }

  /** A change that fails leaves the cart as it is, and the visitor reads why. */
  async function attempt<Answer extends object>(log: string, work: () => Promise<Answer>) {
    // Clears the error of the change before, so what is shown belongs to the latest one. A thrown
    // failure becomes a failed result, hence callers need no `catch` of their own.
    error.value = null;
    try {
      return await work();
    } catch (failure) {
      console.error(log, failure);
      return fail((error.value = failureText(failure)));
    }
  }

  // Callers pass a line's own id or that of its product or service, so all three are compared.
  // With no line found, the given id stands with price 0 and quantity 1.
  const factsOf = (itemId: string, given = cart.value) => {
    const line = cartLines(given).find((one) => [one.id, one.produtoId, one.servicoId].includes(itemId));
    return {
      id: line?.produtoId || line?.servicoId || itemId,
      name: line?.nome ?? "",
      price: Number(line?.valorUnitario) || 0,
      quantidade: Number(line?.quantidade) || 1,
    };
  };

  const fetchCart = ({ silent = false } = {}): Promise<void> =>
    oneByOne(async () => {
      if (!storeSlug.value) return console.warn("A loja não tem endereço.");
      if (!silent) loading.value = true;
      error.value = null;
      try {
        const id = loadCartFromCookie();
        // Without a kept id there is nothing to ask for. The return still passes through
        // `finally`, so the loading flag is taken back.
        if (!id) return void (cart.value = null);
        const { cart: found } = await ask(calls.cart, { slug: storeSlug.value, cartId: id });
        // A cart that was closed meanwhile is dropped with its cookie, so the next item added is
        // sent without a cart id.
        if (!found || isOver(found)) forget();
        else await setCartData(found);
      } catch (failure) {
        console.error("Error fetching cart:", failure);
        error.value = failureText(failure);
        // Other failures, such as a lost connection, keep the id, and a later fetch can still find
        // the cart.
        if (codeOf(failure) === "NOT_FOUND") forget();
      } finally {
        if (!silent) loading.value = false;
      }
    });

  /** Opens a cart from a shared link in place of the visitor's own, unless it is closed already. */
  const openCart = (id: string): Promise<Result> =>
    oneByOne(async () => {
      // A link to the cart already open needs no request.
      if (!storeSlug.value || id === cartId.value) return { success: true as const };
      try {
        const { cart: found } = await ask(calls.cart, { slug: storeSlug.value, cartId: id });
        if (!found?.id || isOver(found)) return fail(t("Este carrinho já foi encerrado."));
        await setCartData(found);
        // Written once the server has given an open cart: a closed or failed link leaves the
        // visitor's own cart and cookie untouched.
        setCartCookie(found.id);
        return { success: true as const };
      } catch (failure) {
        console.error("Error fetching cart:", failure);
        return fail(failureText(failure));
      }
    });

  /** Idempotency keys: a retry after a lost answer is the same change, so nothing is added twice. */
  const keys = new OnceKeys();

  const addItem = (itemId: string, itemType = "product", quantity = 1, options: ItemOptions = {}): Promise<Changed> => {
    // The key is taken at the call, before the turn is waited for. The same item, type, quantity
    // and variation after a lost answer give the same key, as the test with "mel" shows.
    const once = keys.of("add", itemId, itemType, String(quantity), options.variationProductId);
    return onLine(itemId, itemType, async () => {
      if (!storeSlug.value) return fail((error.value = "OrgId not configured"));
      return attempt("Error adding item to cart:", async () => {
        // Built when the turn has come, not at the tap. If two items are added quickly to no cart,
        // the first goes with an empty id, and the second already carries the id that the first
        // answer brought.
        const request = {
          slug: storeSlug.value,
          cartId: cartId.value ?? "",
          itemId,
          itemType,
          quantity,
          ...options,
          deviceId: getOrCreateDeviceId(),
          tracking: trackingOfVisit(),
        };
        const answer = await ask(calls.addToCart, request, { once });
        // Once the item is in again, taking it out is a new change, so the key of an earlier
        // removal must not be reused.
        keys.forget("remove", itemId, itemType);
        if (answer.cart) {
          const stored = await setCartData(answer.cart);
          // The first item may have opened the cart, so its id has to be kept now or a reload
          // would lose it.
          if (stored.id) setCartCookie(stored.id);
        }
        // Read after the new cart is stored, so name and price are found for an item just added.
        // The line's quantity is left out because the event counts the pieces added: 1 more on a
        // line of 3 is tracked as 1.
        const { quantidade: _1, ...facts } = factsOf(itemId);
        track("add_to_cart", { ...facts, id: itemId, quantity });
        sidebarOpen.value = true;
        return { success: true as const, cart: cart.value };
      });
    });
  };

  // Takes one piece unless `removeAll` is set, in which case the whole line goes.
  const removeItem = (itemId: string, itemType = "product", removeAll = false): Promise<Changed> =>
    onLine(itemId, itemType, async () => {
      const place = { slug: storeSlug.value, cartId: cartId.value ?? "" };
      if (!place.slug || !place.cartId) return fail("No cart to modify");
      // Read before the request, because afterwards the line may be gone and its name and price
      // with it.
      const { quantidade, ...facts } = factsOf(itemId);
      return attempt("Error removing item from cart:", async () => {
        const once = keys.of("remove", itemId, itemType, String(removeAll));
        const { cart: rest } = await ask(calls.removeFromCart, { ...place, itemId, itemType, removeAll }, { once });
        // The counterpart of what `addItem` does: adding this item again after a removal is a new
        // change and needs a new key.
        keys.forget("add", itemId, itemType);
        // An emptied cart is forgotten with its cookie rather than kept as a cart without lines;
        // the same happens when the answer brings no cart.
        if (rest && cartLines(rest).length) await setCartData(rest);
        else forget();
        track("remove_from_cart", { ...facts, quantity: removeAll ? quantidade : 1 });
        return { success: true as const, cart: cart.value };
      });
    });

  const updateItemQuantity = (itemId: string, itemType: string, quantity: number): Promise<Changed> => {
    // Quantity 0 removes the line, but not pieces that another window has added meanwhile.
    if (quantity <= 0) return removeItem(itemId, itemType);
    // The request carries the quantity wanted, not a difference, and goes without a once key.
    return onLine(itemId, itemType, async () => {
      const place = { slug: storeSlug.value, cartId: cartId.value ?? "" };
      if (!place.slug || !place.cartId) return fail("No cart to modify");
      return attempt("Error updating item quantity:", async () => {
        const answer = await ask(calls.cartQuantity, { ...place, itemId, itemType, quantity });
        // An answer without a cart leaves the present one in place.
        if (answer.cart) await setCartData(answer.cart);
        return { success: true as const, cart: cart.value };
      });
    });
  };

  const clearCart = (): Promise<{ success: true }> =>
    oneByOne(async () => {
      // Before the first fetch the store has no id yet, so the cookie is read; without either, the
      // server is not asked.
      const id = cartId.value ?? (storeSlug.value ? loadCartFromCookie() : null);
      loading.value = true;
      await attempt("Error clearing cart:", async () =>
        storeSlug.value && id ? ask(calls.clearCart, { slug: storeSlug.value, cartId: id }) : {},
      );
      // Reached also when the request failed, since `attempt` does not throw: the visitor's cart
      // is emptied here in any case, and the reason stays in `error`.
      forget();
      freight.clear();
      turns.freeLines();
      loading.value = false;
      return { success: true as const };
    });

  const splitCheckoutSelection = (
    selections: CartSelectionJson[],
  ): Promise<Result<{ checkoutCartId: string; newCart?: CartJson; remaining?: CartJson }>> => {
    // Made from the chosen line ids in their order, so trying the same selection again after a
    // lost answer is the same split.
    const once = keys.of("split", ...selections.map(({ lineId }) => lineId));
    return oneByOne(async () => {
      if (!storeSlug.value) return fail("Loja não configurada");
      const id = cartId.value ?? loadCartFromCookie();
      if (!id || !selections.length) return fail("Seleção inválida");
      loading.value = true;
      const result = await attempt("Error splitting cart:", async () => {
        const request = { slug: storeSlug.value, cartId: id, selections };
        const { newCart, remainingCart: remaining } = await ask(calls.splitCart, request, { once });
        // The remaining lines become the visitor's cart, under an id that may be new. The
        // split-off cart is not stored: its id goes back to the caller, who leads on to the
        // checkout.
        if (remaining?.id) {
          await setCartData(remaining);
          setCartCookie(remaining.id);
        } else forget();
        return { success: true as const, checkoutCartId: newCart?.id ?? "", newCart, remaining };
      });
      // No `finally` is needed, because `attempt` turns failures into a result.
      loading.value = false;
      return result;
    });
  };

  /** What the chosen lines cost by themselves; nothing where that can't be told. */
  const checkSelection = async (selections: CartSelectionJson[]): Promise<CartJson | undefined> => {
    // The same call as a split, but with `onlyCheck`. It takes no turn and stores nothing, so
    // neither the cart nor `error` changes.
    const request = { slug: storeSlug.value, cartId: cartId.value ?? "", selections, onlyCheck: true };
    try {
      return (await ask(calls.splitCart, request)).newCart;
    } catch (failure) {
      console.error("Error checking a selection:", failure);
      return undefined;
    }
  };

  /** Joins the cart of an unpaid checkout with the current one. Answers the id of a cart that still waits for its payment. */
  const joinCart = (): Promise<string> =>
    oneByOne(async () => {
      const id = cartId.value ?? (storeSlug.value ? loadCartFromCookie() : null);
      if (!storeSlug.value || !id) return "";
      try {
        const { cart: whole, waitingCartId = "" } = await ask(calls.joinCart, { slug: storeSlug.value, cartId: id });
        // A closed or absent cart in the answer does not replace the one on show.
        if (whole && !isOver(whole)) await setCartData(whole);
        return waitingCartId;
      } catch (failure) {
        console.error("Error joining carts:", failure);
        return "";
      }
    });

  // The route's `pedidoId` is filled with a cart's id. Without an id or a store the answer is
  // false, which callers have to check before they navigate.
  const goToCheckoutWithPedidoId = (id: string | null): RouteLocationRaw | false =>
    id && storeSlug.value ? { name: "StoreCheckout", params: { slug: storeSlug.value, pedidoId: id } } : false;
  return {
    storeSlug,
    orgId,
    cart,
    cartId,
    loading,
    error,
    sidebarOpen,
    ...turns.members,
    ...coupons.members,
    ...freight.members,
    allItems: computed(() => cartLines(cart.value)),
    itemCount: computed(() => cartLines(cart.value).reduce((count, line) => count + (Number(line.quantidade) || 1), 0)),
    setStoreSlug: (slug: string) => void (storeSlug.value = slug),
    setOrgId: (id: string) => void (orgId.value = id),
    loadCartFromCookie,
    setCartCookie,
    clearCartCookie,
    forget,
    setCartData,
    enrichCartImages,
    fetchCart,
    openCart,
    addItem,
    removeItem,
    updateItemQuantity,
    clearCart,
    splitCheckoutSelection,
    checkSelection,
    joinCart,
    goToCheckout: () => goToCheckoutWithPedidoId(cartId.value),
    goToCheckoutWithPedidoId,
  };
});
