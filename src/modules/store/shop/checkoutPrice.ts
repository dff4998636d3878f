/** What changes the price of a document that is being paid: its coupon and its freight. */
import { reactive, ref } from "vue";
import { failureText } from "./api";
import type { FreightCart } from "./cartResult";
import type { StoreCheckoutService } from "./StoreCheckoutService";

interface Host {
  service: StoreCheckoutService;
  place: () => readonly [id: string, isOwn: boolean, org: string];
  cpfCnpj: () => string;
  load: () => Promise<void>;
}

export function useDocumentPrice({ service, place, cpfCnpj, load }: Host) {
  const couponLoading = ref(false);
  const couponError = ref("");

  async function applyCoupon(typed: string): Promise<boolean> {
    const [id, isOwn, company] = place();
    if (!id) return false;
    couponLoading.value = true;
    couponError.value = "";
    try {
      const answer = await service.validateCoupon(id, typed.trim(), cpfCnpj(), isOwn, company);
      if (answer.valid) await load();
      else couponError.value = answer.message || "Cupom inválido";
      return Boolean(answer.valid);
    } catch (failure) {
      couponError.value = failureText(failure);
      return false;
    } finally {
      couponLoading.value = false;
    }
  }

  let turn = 0;
  /** Asks for the freight of the document, not of the visitor's cart, which may be another one after a partial checkout. */
  const documentCart: FreightCart = reactive({
    shippingOptions: [],
    async calculateShipping(cep) {
      const mine = ++turn;
      documentCart.shippingOptions = [];
      try {
        const [id, isOwn, company] = place();
        const { options, message } = await service.calculateShipping(id, cep, isOwn, company);
        if (mine === turn) documentCart.shippingOptions = options;
        return { success: true, options, message };
      } catch (failure) {
        return { success: false, error: failureText(failure) };
      }
    },
  });

  return { couponLoading, couponError, applyCoupon, documentCart };
}
