/** The visitor's cart: it lives on the server, the browser keeps its id. One change goes after the other. */
import { defineStore } from "pinia";
import { computed, reactive, ref, shallowRef } from "vue";
import type { RouteLocationRaw } from "vue-router";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type {
  CartJson,
  CartLineJson,
  CartSelectionJson,
  ShippingOptionJson,
  StoreItemJson,
} from "#schema/ecommerce/store_pb.js";
import { OnceKeys } from "@/core/services/once";
import { track } from "./analytics";
import { ask, codeOf, failureText } from "./api";
import { cartLines } from "./cartPricing";
import { useProductsStore } from "./products";
import { useStoreConfigStore } from "./storeConfig";
import { t } from "./texts";
import { getOrCreateDeviceId, trackingOfVisit } from "./visitorData";

export interface ItemOptions {
  variationProductId?: string;
  color?: string;
  size?: string;
}
type Result<More = object> =
  ({ success: true; error?: undefined } & More) | ({ success: false; error: string } & Partial<More>);
/** What the delivery form needs of a cart store. */
export interface FreightCart {
  shippingOptions?: readonly ShippingOptionJson[];
  calculateShipping?: (cep: string) => Promise<Result<{ options: ShippingOptionJson[]; message?: string }>>;
}
const fail = (error: string) => ({ success: false as const, error });
const DAYS = 30;

const isOver = ({ situacao }: CartJson) =>
  !["", "PENDENTE"].includes(
    String(situacao ?? "")
      .trim()
      .toUpperCase(),
  );

/** Pictures of the catalogue for the lines that bring none. */
export function mergeCartProductImages<Cart extends CartJson>(
  cart: Cart,
  products = new Map<string, StoreItemJson>(),
  services = new Map<string, StoreItemJson>(),
): Cart {
  const withImage = (line: CartLineJson, item: StoreItemJson | undefined): CartLineJson =>
    line.imageUrl || !item?.primaryMedia?.url ? line : { ...line, imageUrl: item.primaryMedia.url };
  return Object.assign(cart, {
    produtos: cart.produtos?.map((line) => withImage(line, products.get(line.produtoId ?? ""))),
    servicos: cart.servicos?.map((line) => withImage(line, services.get(line.servicoId ?? ""))),
  });
}

/** Why nothing went into the cart, for the visitor. */
export function cartFault(error: string): string {
  if (!/OrgId|No cart/.test(error)) return error;
  return useProductsStore().previewMode
    ? t("Esta é uma prévia: nada vai para o carrinho.")
    : t("Não foi possível colocar no carrinho. Recarregue a página.");
}

export const useCartStore = defineStore("storeCart", () => {
  const storeSlug = ref("");
  const orgId = ref("");
  const cart = shallowRef<CartJson | null>(null);
  const cartId = ref<string | null>(null);
  const loading = ref(false);
  const error = ref<string | null>(null);
  const sidebarOpen = ref(false);
  const itemLoadingMap = reactive<Record<string, boolean>>({});
  const coupon = shallowRef<{ code: string; discount: number } | null>(null);
  const couponLoading = ref(false);
  const couponError = ref<string | null>(null);
  const shippingCep = ref("");
  const shippingOptions = shallowRef<ShippingOptionJson[]>([]);
  const shippingLoading = ref(false);
  const selectedShipping = shallowRef<ShippingOptionJson | null>(null);

  // --- The id that the browser keeps
  const cookieName = () => `loja_carrinho_${storeSlug.value}`;
  const loadCartFromCookie = (): string | null => {
    const found = document.cookie.split("; ").find((part) => part.startsWith(`${cookieName()}=`));
    return found ? decodeURIComponent(found.slice(cookieName().length + 1)) || null : null;
  };
  /** Within another site, browsers keep a cookie only when it belongs to this site there. */
  const scope = () => (window.self === window.top ? "SameSite=Lax" : "SameSite=None; Secure; Partitioned");
  const write = (value: string, seconds: number) =>
    void (document.cookie = `${cookieName()}=${encodeURIComponent(value)}; path=/; max-age=${seconds}; ${scope()}`);
  const setCartCookie = (id: string) => write(id, DAYS * 86_400);
  const clearCartCookie = () => write("", 0);
  function forget(): void {
    cart.value = null;
    cartId.value = null;
    coupon.value = null;
    clearCartCookie();
  }

  /** Asked for once, also those that have no picture. */
  const lookedUp = new Map<string, StoreItemJson>();

  async function enrichCartImages(given: CartJson): Promise<CartJson> {
    const missing = [...(given.produtos ?? []), ...(given.servicos ?? [])].some(({ imageUrl }) => !imageUrl);
    if (!missing || !storeSlug.value) return given;
    const known = useProductsStore();
    const byId = (items: readonly StoreItemJson[]) =>
      new Map([...items, ...lookedUp.values()].map((item) => [item.id!, item]));
    const wanted = [
      ...(given.produtos ?? []).map(({ imageUrl, produtoId }) =>
        imageUrl
          ? undefined
          : ([calls.product, produtoId, byId([...known.products, ...known._featuredProducts])] as const),
      ),
      ...(given.servicos ?? []).map(({ imageUrl, servicoId }) =>
        imageUrl
          ? undefined
          : ([calls.service, servicoId, byId([...known.services, ...known._featuredServices])] as const),
      ),
    ];
    try {
      await Promise.all(
        wanted.map(async (one) => {
          if (!one?.[1] || one[2].has(one[1])) return;
          const item = await ask(one[0], { slug: storeSlug.value, id: one[1] });
          lookedUp.set(one[1], { ...item, id: one[1] });
        }),
      );
    } catch (failure) {
      console.warn("Error enriching cart item images:", failure);
      return given;
    }
    return mergeCartProductImages(
      given,
      byId([...known.products, ...known._featuredProducts]),
      byId([...known.services, ...known._featuredServices]),
    );
  }

  async function setCartData(given: CartJson): Promise<CartJson> {
    cart.value = await enrichCartImages(given);
    cartId.value = given.id ?? null;
    // After a reload the coupon is known by the cart alone.
    coupon.value = given.cupomCodigo ? { code: given.cupomCodigo, discount: coupon.value?.discount ?? 0 } : null;
    followFreight();
    return cart.value;
  }

  const keyOf = (itemId: string, itemType: string) => `${itemType}:${itemId}`;
  const setItemLoading = (itemId: string, itemType: string, flag: boolean) =>
    void (itemLoadingMap[keyOf(itemId, itemType)] = flag);

  /** Two quick taps are two changes: the second one waits, and finds what the first has made. */
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const next = last.then(work, work);
    last = next.catch(() => undefined);
    return next;
  }

  /** A line that was tapped takes no other tap until its change is done, however long the change waits for its turn. */
  const waiting = new Map<string, number>();
  async function onLine<T>(itemId: string, itemType: string, work: () => Promise<T>): Promise<T> {
    const key = keyOf(itemId, itemType);
    const count = (by: number) => {
      const left = (waiting.get(key) ?? 0) + by;
      waiting.set(key, left);
      setItemLoading(itemId, itemType, left > 0);
    };
    count(1);
    try {
      return await inTurn(work);
    } finally {
      count(-1);
    }
  }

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
    inTurn(async () => {
      if (!storeSlug.value) return console.warn("A loja não tem endereço.");
      if (!silent) loading.value = true;
      error.value = null;
      try {
        const id = loadCartFromCookie();
        if (!id) return void (cart.value = null);
        const { cart: found } = await ask(calls.cart, { slug: storeSlug.value, cartId: id });
        if (!found || isOver(found)) forget();
        else await setCartData(found);
      } catch (failure) {
        console.error("Error fetching cart:", failure);
        error.value = failureText(failure);
        if (codeOf(failure) === "NOT_FOUND") forget();
      } finally {
        if (!silent) loading.value = false;
      }
    });

  /** A cart that somebody was sent the link of becomes his own; one that is over leaves him the cart that he has. */
  const openCart = (id: string): Promise<Result> =>
    inTurn(async () => {
      if (!storeSlug.value || id === cartId.value) return { success: true as const };
      try {
        const { cart: found } = await ask(calls.cart, { slug: storeSlug.value, cartId: id });
        if (!found?.id || isOver(found)) return fail(t("Este carrinho já foi encerrado."));
        await setCartData(found);
        setCartCookie(found.id);
        return { success: true as const };
      } catch (failure) {
        console.error("Error fetching cart:", failure);
        return fail(failureText(failure));
      }
    });

  /** What is tried again after a lost answer is still the same change: nothing is taken twice, and no split is lost. */
  const keys = new OnceKeys();

  const addItem = (
    itemId: string,
    itemType = "product",
    quantity = 1,
    options: ItemOptions = {},
  ): Promise<Result<{ cart: CartJson | null }>> => {
    const once = keys.of("add", itemId, itemType, String(quantity), options.variationProductId);
    return onLine(itemId, itemType, async () => {
      if (!storeSlug.value) return fail((error.value = "OrgId not configured"));
      error.value = null;
      try {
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
        if (answer.cart) {
          const stored = await setCartData(answer.cart);
          if (stored.id) setCartCookie(stored.id);
        }
        const { quantidade: _1, ...facts } = factsOf(itemId);
        track("add_to_cart", { ...facts, id: itemId, quantity });
        sidebarOpen.value = true;
        return { success: true as const, cart: cart.value };
      } catch (failure) {
        console.error("Error adding item to cart:", failure);
        return fail((error.value = failureText(failure)));
      }
    });
  };

  const removeItem = (
    itemId: string,
    itemType = "product",
    removeAll = false,
  ): Promise<Result<{ cart: CartJson | null }>> =>
    onLine(itemId, itemType, async () => {
      if (!storeSlug.value || !cartId.value) return fail("No cart to modify");
      const { quantidade, ...facts } = factsOf(itemId);
      try {
        const { cart: rest } = await ask(
          calls.removeFromCart,
          { slug: storeSlug.value, cartId: cartId.value, itemId, itemType, removeAll },
          { once: keys.of("remove", itemId, itemType, String(removeAll)) },
        );
        if (rest && cartLines(rest).length) await setCartData(rest);
        else forget();
        track("remove_from_cart", { ...facts, quantity: removeAll ? quantidade : 1 });
        return { success: true as const, cart: cart.value };
      } catch (failure) {
        console.error("Error removing item from cart:", failure);
        return fail((error.value = failureText(failure)));
      }
    });

  const updateItemQuantity = (
    itemId: string,
    itemType: string,
    quantity: number,
  ): Promise<Result<{ cart: CartJson | null }>> => {
    // The last piece that the visitor sees: what another window has added stays.
    if (quantity <= 0) return removeItem(itemId, itemType);
    return onLine(itemId, itemType, async () => {
      if (!storeSlug.value || !cartId.value) return fail("No cart to modify");
      error.value = null;
      try {
        const answer = await ask(calls.cartQuantity, {
          slug: storeSlug.value,
          cartId: cartId.value,
          itemId,
          itemType,
          quantity,
        });
        if (answer.cart) await setCartData(answer.cart);
        return { success: true as const, cart: cart.value };
      } catch (failure) {
        console.error("Error updating item quantity:", failure);
        return fail((error.value = failureText(failure)));
      }
    });
  };

  const clearCart = (): Promise<{ success: true }> =>
    inTurn(async () => {
      const id = cartId.value ?? (storeSlug.value ? loadCartFromCookie() : null);
      loading.value = true;
      try {
        if (storeSlug.value && id) await ask(calls.clearCart, { slug: storeSlug.value, cartId: id });
      } catch (failure) {
        console.error("Error clearing cart:", failure);
        error.value = failureText(failure);
      }
      forget();
      selectedShipping.value = null;
      shippingOptions.value = [];
      for (const key of Object.keys(itemLoadingMap)) delete itemLoadingMap[key];
      loading.value = false;
      return { success: true as const };
    });

  const splitCheckoutSelection = (
    selections: CartSelectionJson[],
  ): Promise<Result<{ checkoutCartId: string; newCart?: CartJson; remaining?: CartJson }>> => {
    const once = keys.of("split", ...selections.map(({ lineId }) => lineId));
    return inTurn(async () => {
      if (!storeSlug.value) return fail("Loja não configurada");
      const id = cartId.value ?? loadCartFromCookie();
      if (!id || !selections.length) return fail("Seleção inválida");
      loading.value = true;
      try {
        const { newCart, remainingCart } = await ask(
          calls.splitCart,
          { slug: storeSlug.value, cartId: id, selections },
          { once },
        );
        if (remainingCart?.id) {
          await setCartData(remainingCart);
          setCartCookie(remainingCart.id);
        } else forget();
        return { success: true as const, checkoutCartId: newCart?.id ?? "", newCart, remaining: remainingCart };
      } catch (failure) {
        console.error("Error splitting cart:", failure);
        return fail((error.value = failureText(failure)));
      } finally {
        loading.value = false;
      }
    });
  };

  async function applyCoupon(
    code: string,
    cpfCnpj = "",
  ): Promise<Result<{ coupon: { code: string; discount: number }; cart?: CartJson }>> {
    if (!storeSlug.value || !cartId.value) return fail("No cart to apply coupon");
    if (!useStoreConfigStore().enableCoupons)
      return fail((couponError.value = "Cupons de desconto não estão habilitados nesta loja"));
    couponLoading.value = true;
    couponError.value = null;
    try {
      const answer = await inTurn(() =>
        ask(calls.validateCoupon, { slug: storeSlug.value, cartId: cartId.value ?? "", code, cpfCnpj }),
      );
      if (!answer.valid) return fail((couponError.value = answer.message || "Cupom inválido"));
      const accepted = { code: answer.coupon ?? code, discount: Number(answer.discount) || 0 };
      coupon.value = accepted;
      await fetchCart({ silent: true });
      return { success: true, coupon: accepted, cart: answer.cart };
    } catch (failure) {
      return fail((couponError.value = failureText(failure)));
    } finally {
      couponLoading.value = false;
    }
  }

  async function removeCoupon(): Promise<Result> {
    couponError.value = null;
    if (!storeSlug.value || !cartId.value) {
      coupon.value = null;
      return { success: true };
    }
    couponLoading.value = true;
    try {
      await inTurn(() => ask(calls.removeCoupon, { slug: storeSlug.value, cartId: cartId.value ?? "" }));
      coupon.value = null;
      await fetchCart({ silent: true });
      return { success: true };
    } catch (failure) {
      return fail((couponError.value = failureText(failure)));
    } finally {
      couponLoading.value = false;
    }
  }

  /** Weight and amount decide what a delivery costs: another cart has another freight. */
  let freightOf = "";
  function followFreight(): void {
    const { id, valorSubtotal, produtos = [] } = cart.value ?? {};
    const now = JSON.stringify([id, valorSubtotal, produtos.map((line) => [line.produtoId, line.quantidade])]);
    if (now !== freightOf && shippingOptions.value.length) void calculateShipping(shippingCep.value);
    freightOf = now;
  }

  let shippingTurn = 0;
  async function calculateShipping(cep: string): Promise<Result<{ options: ShippingOptionJson[]; message?: string }>> {
    if (!storeSlug.value || !cartId.value) return fail("No cart for shipping calculation");
    const turn = ++shippingTurn;
    shippingLoading.value = true;
    // Those of another postcode say nothing about this one.
    if (cep !== shippingCep.value) [shippingOptions.value, selectedShipping.value] = [[], null];
    shippingCep.value = cep;
    try {
      const { options = [], message } = await ask(calls.shipping, { slug: storeSlug.value, cartId: cartId.value, cep });
      if (turn === shippingTurn) {
        shippingOptions.value = options;
        selectedShipping.value = options.find(({ id }) => id === selectedShipping.value?.id) ?? null;
      }
      return { success: true, options, message };
    } catch (failure) {
      console.error("Error calculating shipping:", failure);
      return fail(failureText(failure));
    } finally {
      if (turn === shippingTurn) shippingLoading.value = false;
    }
  }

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
    itemLoadingMap,
    coupon,
    couponLoading,
    couponError,
    shippingCep,
    shippingOptions,
    shippingLoading,
    selectedShipping,
    allItems: computed(() => cartLines(cart.value)),
    itemCount: computed(() => cartLines(cart.value).reduce((count, line) => count + (Number(line.quantidade) || 1), 0)),
    setStoreSlug: (slug: string) => void (storeSlug.value = slug),
    setOrgId: (id: string) => void (orgId.value = id),
    isItemLoading: (itemId: string, itemType: string) => Boolean(itemLoadingMap[keyOf(itemId, itemType)]),
    loadCartFromCookie,
    setCartCookie,
    clearCartCookie,
    forget,
    setCartData,
    setItemLoading,
    enrichCartImages,
    fetchCart,
    openCart,
    addItem,
    removeItem,
    updateItemQuantity,
    clearCart,
    splitCheckoutSelection,
    applyCoupon,
    removeCoupon,
    calculateShipping,
    goToCheckout: () => goToCheckoutWithPedidoId(cartId.value),
    goToCheckoutWithPedidoId,
  };
});
