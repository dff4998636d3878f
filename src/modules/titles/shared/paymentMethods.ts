import { shallowRef } from "vue";
import { PaymentMethodService as calls } from "#schema/PaymentMethod/payment_method_calls.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { $showMessage } from "@/core/dialogs";
import { BaseService } from "@/core/services/BaseService";
import { getErrorMessage } from "@/core/services/errors";

/** The company's ways to pay, for a field in which one is chosen. */
export function usePaymentMethods(isOffered: (method: PaymentMethodJson) => boolean = () => true) {
  const methods = shallowRef<PaymentMethodJson[]>([]);
  const load = async () => {
    try {
      const { paymentMethodList = [] } = await new BaseService().call(calls.listPaymentMethod, {});
      methods.value = paymentMethodList.filter(isOffered);
    } catch (error) {
      $showMessage(
        getErrorMessage(error, "As formas de pagamento não foram carregadas."),
        "Formas de pagamento",
        "error",
      );
    }
  };
  /** `arrived`: once the first answer is there, or has failed. */
  return { methods, load, arrived: load() };
}
