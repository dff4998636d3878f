import { shallowRef } from "vue";
import { PaymentMethodService as calls } from "#schema/PaymentMethod/payment_method_calls.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { BaseService } from "@/core/services/BaseService";

/** The company's ways to pay, for a field in which one is chosen. */
export function usePaymentMethods(isOffered: (method: PaymentMethodJson) => boolean = () => true) {
  const methods = shallowRef<PaymentMethodJson[]>([]);
  const reading = useLoad("Formas de pagamento", "notice");
  const load = () =>
    reading.run(
      () => new BaseService().call(calls.listPaymentMethod, {}),
      ({ paymentMethodList = [] }) => (methods.value = paymentMethodList.filter(isOffered)),
      { failed: "As formas de pagamento não foram carregadas." },
    );
  /** `arrived`: once the first answer is there, or has failed. */
  return { methods, load, arrived: load() };
}
