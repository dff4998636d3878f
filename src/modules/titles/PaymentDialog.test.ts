// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { ContaService } from "@/modules/titles/shared/ContaService";
import PaymentDialog from "./PaymentDialog.vue";

it("tells whoever receives a debt that its customer has paid something twice", async () => {
  setActivePinia(createPinia());
  vi.spyOn(httpClient, "request").mockResolvedValue({
    data: { cartaCreditoList: [{ saldo: 696.9 }] },
    headers: {},
  } as never);
  const service = new ContaService("rec");
  Object.assign(service.record, { id: "bill", pessoaId: "lima", pessoaNome: "Auto Center Lima", divida: 179.8 });
  const wrapper = mount(PaymentDialog, { props: { service }, attachTo: document.body });
  await vi.waitFor(() => expect(document.body.textContent).toMatch(/O cliente tem R\$\s696,90 em carta de crédito/));
  wrapper.unmount();
});
