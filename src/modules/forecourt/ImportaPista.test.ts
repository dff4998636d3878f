// @vitest-environment happy-dom
import { flushPromises, shallowMount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import ImportaPista from "./ImportaPista.vue";

const live = { pista: { bicos: [{ numero: 1, bomba: "01", tanque: "1", produto: "GASOLINA", preco: 6 }], tanques: [] } };
vi.mock("./shared/PistaService", () => ({ PistaService: class { get = async () => live; } }));
vi.mock("./shared/BicoService", () => ({ BicoService: class { carregaBicos = async () => []; } }));
vi.mock("./shared/TanqueService", () => ({ TanqueService: class { carregaTanques = async () => []; } }));
vi.mock("./shared/BombaService", () => ({ BombaService: class { crudList = async () => []; } }));
vi.mock("@/modules/products/shared/ProdutoService", () => ({ ProdutoService: class { crudList = async () => [{ id: "g", nome: "Gasolina" }]; call = async () => ({}); } }));

it("plans the tanks again when a new look finds the same nozzles", async () => {
  setActivePinia(createPinia());
  const page = shallowMount(ImportaPista);
  await flushPromises();
  const steps = page.findAll("ol li").map((one) => one.text());
  expect(steps).toContain("Cadastrar o tanque 1");
  await (page.vm as unknown as { load: () => Promise<void> }).load();
  await flushPromises();
  expect(page.findAll("ol li").map((one) => one.text())).toEqual(steps);
});
