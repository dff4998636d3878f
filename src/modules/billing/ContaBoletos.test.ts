// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import ContaBoletos from "./ContaBoletos.vue";

const listarPorContas = vi.hoisted(() => vi.fn());
vi.mock("./shared/BoletoService", () => ({
  BoletoService: class {
    listarPorContas = listarPorContas;
  },
  boletoColumns: [],
  boletosAtivos: ["ATIVO"],
}));
vi.mock("@/core/stores/app", () => ({ useAppStore: () => ({ hasPermission: () => true }) }));

it("offers a new boleto only once it is known that there is none", async () => {
  setActivePinia(createPinia());
  listarPorContas.mockRejectedValueOnce(new Error("Sem conexão"));
  const slot = { template: "<p><slot /></p>" };
  const components = {
    AppButton: { props: ["caption"], template: "<button>{{ caption }}</button>" },
    FAlert: slot,
    FGrid: slot,
  };
  const panel = mount(ContaBoletos, {
    props: { service: { record: { id: "a", situacao: "PENDENTE" }, takeNews: () => undefined } },
    global: { components, stubs: { WalletChoice: true } },
  });
  const texts = async () => (await flushPromises(), panel.findAll("button").map((one) => one.text()));
  expect(panel.text()).not.toContain("Emitir boleto");
  expect(await texts()).toEqual(["Tentar de novo"]);
  listarPorContas.mockResolvedValueOnce([]);
  await panel.find("button").trigger("click");
  expect(await texts()).toEqual(["Emitir boleto"]);
});
