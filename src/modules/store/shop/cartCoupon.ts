/** The coupon of the visitor's cart. */
import { ref, type Ref, shallowRef } from "vue";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { CartJson } from "#schema/ecommerce/store_pb.js";
import { ask, failureText } from "./api";
import { fail, type Result } from "./cartResult";
import { useStoreConfigStore } from "./storeConfig";

interface Host {
  /**
   * Read-only here: slug and id belong to the cart's store, which changes them.
   */
  storeSlug: Readonly<Ref<string>>;
  cartId: Readonly<Ref<string | null>>;
  oneByOne: <T>(work: () => Promise<T>) => Promise<T>;
  /** Reads the cart again, since its amounts have changed. */
  renew: () => Promise<void>;
}

export function useCoupon({ storeSlug, cartId, oneByOne, renew }: Host) {
  const coupon = shallowRef<{ code: string; discount: number } | null>(null);
  const couponLoading = ref(false);
  const couponError = ref<string | null>(null);

  async function applyCoupon(
    code: string,
    cpfCnpj = "",
  ): Promise<Result<{ coupon: { code: string; discount: number }; cart?: CartJson }>> {
    if (!storeSlug.value || !cartId.value) return fail("No cart to apply coupon");
    // Refused before the server is asked, with the reason in `couponError`.
    if (!useStoreConfigStore().enableCoupons)
      return fail((couponError.value = "Cupons de desconto não estão habilitados nesta loja"));
    couponLoading.value = true;
    couponError.value = null;
    try {
      // The id is read inside the turn, so a cart replaced by an earlier change is the one
      // checked.
      const answer = await oneByOne(() =>
        ask(calls.validateCoupon, { slug: storeSlug.value, cartId: cartId.value ?? "", code, cpfCnpj }),
      );
      // A refused code is an ordinary answer, not a failure; a coupon accepted earlier stays.
      if (!answer.valid) return fail((couponError.value = answer.message || "Cupom inválido"));
      const accepted = { code: answer.coupon ?? code, discount: Number(answer.discount) || 0 };
      // Set before the cart is read again: the cart brings just the code, and `followCart` takes
      // the discount from here. With 10 accepted, the renewed cart keeps 10.
      coupon.value = accepted;
      // Called after the coupon's own turn has ended, since `fetchCart` takes a turn itself. It
      // also catches its failures, so an accepted coupon still counts as applied.
      await renew();
      return { success: true, coupon: accepted, cart: answer.cart };
    } catch (failure) {
      return fail((couponError.value = failureText(failure)));
    } finally {
      couponLoading.value = false;
    }
  }

  async function removeCoupon(): Promise<Result> {
    couponError.value = null;
    // Without a cart there is nothing to tell the server.
    if (!storeSlug.value || !cartId.value) {
      coupon.value = null;
      return { success: true };
    }
    couponLoading.value = true;
    try {
      await oneByOne(() => ask(calls.removeCoupon, { slug: storeSlug.value, cartId: cartId.value ?? "" }));
      // Dropped after the server has agreed; a failed removal leaves the coupon on show.
      coupon.value = null;
      await renew();
      return { success: true };
    } catch (failure) {
      return fail((couponError.value = failureText(failure)));
    } finally {
      couponLoading.value = false;
    }
  }

  return {
    members: { coupon, couponLoading, couponError, applyCoupon, removeCoupon },
    /** After a reload the coupon is known by the cart alone. */
    followCart({ cupomCodigo: code }: CartJson): void {
      // A cart without a code clears the coupon. After a reload no discount is known, so it is 0
      // beside the code.
      coupon.value = code ? { code, discount: coupon.value?.discount ?? 0 } : null;
    },
  };
}
