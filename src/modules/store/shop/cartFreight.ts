/** What it costs to have the cart delivered. */
import { ref, type Ref, shallowRef } from "vue";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { CartJson, ShippingOptionJson } from "#schema/ecommerce/store_pb.js";
import { ask, failureText } from "./api";
import { fail, type Result } from "./cartResult";

export function useFreight(storeSlug: Readonly<Ref<string>>, cartId: Readonly<Ref<string | null>>) {
  const shippingCep = ref("");
  const shippingOptions = shallowRef<ShippingOptionJson[]>([]);
  const shippingLoading = ref(false);
  const selectedShipping = shallowRef<ShippingOptionJson | null>(null);

  // Counts the requests, so that a slow answer can't overwrite a later one. If requests 1 and 2
  // are out and 1 comes back last, 1 is not 2, and options and loading flag stay as 2 left them.
  let turn = 0;
  async function calculateShipping(cep: string): Promise<Result<{ options: ShippingOptionJson[]; message?: string }>> {
    if (!storeSlug.value || !cartId.value) return fail("No cart for shipping calculation");
    const mine = ++turn;
    shippingLoading.value = true;
    // Drop the shipping options of another postcode.
    if (cep !== shippingCep.value) clear();
    shippingCep.value = cep;
    try {
      const { options = [], message } = await ask(calls.shipping, { slug: storeSlug.value, cartId: cartId.value, cep });
      if (mine === turn) {
        shippingOptions.value = options;
        // The choice is found again by id among the new options, so it carries the new price; when
        // the option is no longer offered, nothing is chosen.
        selectedShipping.value = options.find(({ id }) => id === selectedShipping.value?.id) ?? null;
      }
      return { success: true, options, message };
    } catch (failure) {
      console.error("Error calculating shipping:", failure);
      return fail(failureText(failure));
    } finally {
      if (mine === turn) shippingLoading.value = false;
    }
  }

  // Leaves the postcode in place, so it can be used again.
  function clear(): void {
    shippingOptions.value = [];
    selectedShipping.value = null;
  }

  /** Weight and amount decide what a delivery costs: another cart has another freight. */
  let freightOf = "";
  function followCart({ id, valorSubtotal, produtos = [] }: CartJson): void {
    // Services are not listed, so they count through the subtotal alone.
    const now = JSON.stringify([id, valorSubtotal, produtos.map((line) => [line.produtoId, line.quantidade])]);
    // Asks again just when options are on show, so a visitor who gave no postcode causes no
    // request. It isn't awaited: the cart need not wait, and `calculateShipping` catches its own
    // failures.
    if (now !== freightOf && shippingOptions.value.length) void calculateShipping(shippingCep.value);
    freightOf = now;
  }

  return {
    members: { shippingCep, shippingOptions, shippingLoading, selectedShipping, calculateShipping },
    clear,
    followCart,
  };
}
