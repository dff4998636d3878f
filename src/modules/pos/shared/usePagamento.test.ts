// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { effectScope, nextTick, reactive } from "vue";
import { formOf } from "./paymentForms";
import { type PagamentoProps, usePagamento } from "./usePagamento";

it("gives no change for a payment that arrives with the sale after its answer was lost", async () => {
  setActivePinia(createPinia());
  const concluido = vi.fn();
  const sent: string[] = [];
  const props = reactive<PagamentoProps>({
    modelValue: true, subtotal: 80, pagamentos: [],
    inserePagamentosCallback: (forms) => {
      sent.push(...forms.map(({ paymentId }) => paymentId!));
      return Promise.reject(new Error("A conexão caiu"));
    },
  });
  const scope = effectScope();
  const payment = scope.run(() => usePagamento({ props, concluido, focusForm: vi.fn(), pixPresencial: vi.fn() }))!;
  payment.formasPagamentos.value = [{ ...formOf({ id: "cash", nome: "Dinheiro", tipoPagamento: "DINHEIRO" }), valor: 80 }];
  await payment.finalizaPagamento();
  expect([payment.formasPagamentos.value[0].valor, concluido.mock.calls.length]).toEqual([80, 0]);

  Object.assign(props, { totalPago: 80, pagamentos: [{ id: sent[0], situacao: "EFETIVADO", valorPago: 80 }] });
  await nextTick();
  expect([payment.summary.value.change, concluido.mock.calls.length]).toEqual([0, 1]);
  scope.stop();
});
