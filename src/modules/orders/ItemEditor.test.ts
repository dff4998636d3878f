// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { useNoticeStore } from "@/core/stores/notice";
import ConsultaProduto from "@/modules/products/shared/ConsultaProduto.vue";
import ItemEditor from "./ItemEditor.vue";
import { PedidoService } from "./shared/PedidoService";

it("a combo's juice that is exchanged for another one isn't made of the first one's fruit", async () => {
  setActivePinia(createPinia());
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: {}, headers: {} } as never);
  const service = new PedidoService("ped");
  const juice = { id: "1", produtoId: "strawberry", quantidade: 1, composicao: [{ id: "2", produtoId: "pulp" }] };
  const combo = { id: "a", produtoId: "combo", nome: "Combo", composto: true, quantidade: 1, composicao: [juice] };
  service.setRecord({ id: "o", produtos: [combo] } as never);
  service.produtosSchema.setRecord(combo as never);
  const editor = mount(ItemEditor, {
    props: { service, kind: "produtos", stored: (step) => step() },
    global: { stubs: { ConsultaItem: true, ItemProduto: true, teleport: true } },
  });
  await flushPromises();
  editor.findComponent({ name: "Grid" }).vm.$emit("change", [juice]);
  await flushPromises();
  const search = editor.findAllComponents(ConsultaProduto).find((one) => one.props("caption")?.startsWith("Trocar"));
  search!.vm.$emit("selected", { id: "mango", nome: "Suco de manga", un: "UN" });
  const [part] = service.produtosSchema.record.composicao!;
  expect(part).toMatchObject({ produtoId: "mango", quantidade: 1, composicao: [] });
});

it.each([
  ["dearer flowers into a bouquet, since the promised ones have run out, reads that its price has risen", 12],
  ["more flowers into a bouquet knows that it costs more", 18],
])("whoever puts %s", async (_, quantidade) => {
  setActivePinia(createPinia());
  const flowers = (count: number) => ({ composicao: [{ id: "p", nome: "Rosa", quantidade: count }] });
  const bouquet = { id: "a", produtoId: "bouquet", nome: "Buquê", composto: true, quantidade: 1, valorUnitario: 90 };
  const pedido = { id: "o", produtos: [{ ...bouquet, valorUnitario: 114 }] };
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { pedido }, headers: {} } as never);
  const service = new PedidoService("ped");
  service.setRecord({ id: "o", produtos: [{ ...bouquet, ...flowers(12) }] } as never);
  service.produtosSchema.setRecord({ ...bouquet, ...flowers(quantidade) } as never);
  const editor = mount(ItemEditor, {
    props: { service, kind: "produtos", stored: (step) => step() },
    global: { stubs: { ConsultaItem: true, ItemProduto: true, teleport: true } },
  });
  await flushPromises();
  await editor.findComponent({ name: "FormView" }).trigger("keydown", { key: "Enter", ctrlKey: true });
  await flushPromises();
  const told = useNoticeStore().notices.map(({ title }) => title);
  expect(told).toEqual(quantidade > 12 ? [] : [expect.stringMatching(/^O preço subiu para R\$.114,00$/)]);
});
