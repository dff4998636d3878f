/** How the buyer pays, and how much of it now. */
import { computed, reactive, shallowRef } from "vue";
import type { CheckoutDataJson, CheckoutMethodJson } from "#schema/ecommerce/checkout_pb.js";
import { readNumber } from "@/core/format/numbers";
import { toCents } from "./cartPricing";

export function usePaymentMethod() {
  const selectedFormaPagamento = shallowRef<CheckoutMethodJson | null>(null);
  const selectedTipoPagamento = computed(() => selectedFormaPagamento.value?.tipoPagamento ?? "");
  /** Less than all that is owed, where the company takes that. */
  const part = reactive({ isOn: false, typed: "" });
  const partialValue = computed(() => {
    const value = readNumber(part.typed, 2) ?? 0;
    return part.isOn && value > 0 ? toCents(value) : 0;
  });

  return {
    selectedFormaPagamento,
    selectedTipoPagamento,
    isOfflinePayment: computed(() => Boolean(selectedFormaPagamento.value?.offline)),
    part,
    partialValue,
    /** Partial payment was chosen, but no amount typed. */
    lacksAmount: computed(() => part.isOn && !selectedFormaPagamento.value?.offline && !partialValue.value),
    /** What will be charged by a method now. */
    amountOf: ({ offline, value }: CheckoutMethodJson): number =>
      (!offline && partialValue.value) || Number(value) || 0,
    /** What was chosen stays while it is offered; where there is one method alone, it is that. */
    takeMethods({ paymentMethods: methods = [], paymentSelection }: CheckoutDataJson): void {
      const { formaPagamentoId: chosen } = selectedFormaPagamento.value ?? paymentSelection ?? {};
      selectedFormaPagamento.value =
        methods.find(({ formaPagamentoId }) => formaPagamentoId === chosen) ??
        (methods.length === 1 ? methods[0]! : null);
    },
  };
}
export type PaymentMethod = ReturnType<typeof usePaymentMethod>;
