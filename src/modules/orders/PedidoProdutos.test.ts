// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import CalculaMetragem from "@/modules/products/shared/CalculaMetragem.vue";
import { PedidoService } from "./shared/PedidoService";
import PedidoProdutos from "./PedidoProdutos.vue";

it("a pane whose square metres are typed anew asks for its sides, which say what is cut", async () => {
  setActivePinia(createPinia());
  const request = vi.spyOn(httpClient, "request").mockResolvedValue({ data: {}, headers: {} } as never);
  const service = new PedidoService("ped");
  const pane = { id: "a", produtoId: "v", nome: "Box", un: "M2", quantidade: 1.71, comprimento: 0.9, largura: 1.9 };
  service.setRecord({ id: "o", produtos: [pane] } as never);
  const lines = mount(PedidoProdutos, {
    props: { service, stored: (step) => step() },
    global: { stubs: { ConsultaItem: true } },
  });
  lines.findComponent({ name: "Grid" }).vm.$emit("cellChange", { data: pane, field: "quantidade", value: 1.9 });
  await flushPromises();
  expect(request).not.toHaveBeenCalled();
  lines.findComponent(CalculaMetragem).vm.$emit("calculated", { quantidade: 1.9, comprimento: 1, largura: 1.9 });
  await flushPromises();
  expect(request.mock.calls[0]![0].data).toMatchObject({ product: { quantidade: 1.9, comprimento: 1 } });
});
