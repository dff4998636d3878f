// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { ContaService } from "@/modules/titles/shared/ContaService";
import DateTimeBox from "@/core/kit/fields/DateTimeBox.vue";
import NumberBox from "@/core/kit/fields/NumberBox.vue";
import PaymentDialog from "./PaymentDialog.vue";

it("tells whoever receives a debt that its customer has paid something twice", async () => {
  setActivePinia(createPinia());
  // Each request gets this same answer, whatever was asked, so the letter with its balance of
  // 696.90 is there for any lookup the dialog makes.
  vi.spyOn(httpClient, "request").mockResolvedValue({
    data: { cartaCreditoList: [{ saldo: 696.9 }] },
    headers: {},
  } as never);
  const service = new ContaService("rec");
  Object.assign(service.record, { id: "bill", pessoaId: "lima", pessoaNome: "Auto Center Lima", divida: 179.8 });
  const wrapper = mount(PaymentDialog, { props: { service }, attachTo: document.body });
  // The \s also matches a no-break space, which pt-BR currency formatting puts after R$.
  await vi.waitFor(() => expect(document.body.textContent).toMatch(/O cliente tem R\$\s696,90 em carta de crédito/));
  // Both tests read document.body, so this dialog has to be gone before the next one is mounted.
  wrapper.unmount();
});

it("asks no fine for money that came before the due day and is entered weeks later", async () => {
  setActivePinia(createPinia());
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: {}, headers: {} } as never);
  const service = new ContaService("rec");
  // The debt of 102 is the amount of 100 plus a fine of 2 percent. The due time, 03:00 UTC, is
  // midnight of 10 March at UTC-3.
  const late = { valor: 100, vencimento: "2027-03-10T03:00:00.000Z", multaPercentual: 2, valorMulta: 2, divida: 102 };
  Object.assign(service.record, { id: "bill", situacao: "PENDENTE", ...late });
  const wrapper = mount(PaymentDialog, { props: { service }, attachTo: document.body });
  const amount = () => wrapper.findComponent(NumberBox).props("modelValue");
  // Waiting for 102 first shows that the fine was in the amount before the date changes.
  await vi.waitFor(() => expect(amount()).toBe(102));
  // The new payment date is the day before the due day, so the proposed amount has to fall from
  // 102 to 100.
  wrapper.findComponent(DateTimeBox).vm.$emit("update:modelValue", "2027-03-09T13:00:00.000Z");
  await vi.waitFor(() => expect(amount()).toBe(100));
  expect(document.body.textContent).toMatch(/em 09\/03\/2027\s+R\$\s100,00/);
  wrapper.unmount();
});
