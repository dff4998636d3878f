// @vitest-environment happy-dom
import { flushPromises, shallowMount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import ImportaPista from "./ImportaPista.vue";

/**
 * One pump nozzle and no tanks of its own; the nozzle names tank "1", from which the page has to
 * plan that tank.
 */
const live = {
  pista: { bicos: [{ numero: 1, bomba: "01", tanque: "1", produto: "GASOLINA", preco: 6 }], tanques: [] },
};
vi.mock("./shared/PistaService", () => ({
  PistaService: class {
    /**
     * Reads `live` only when called. The mock is moved above the constants, so its factory could
     * not read it while it is set up.
     */
    get = async () => live;
  },
}));
vi.mock("./shared/BicoService", () => ({
  BicoService: class {
    carregaBicos = async () => [];
  },
}));
vi.mock("./shared/TanqueService", () => ({
  TanqueService: class {
    carregaTanques = async () => [];
  },
}));
vi.mock("./shared/BombaService", () => ({
  BombaService: class {
    crudList = async () => [];
  },
}));
/**
 * Made by `vi.hoisted`, because the mocks below are moved to the top and share this state with the
 * tests.
 */
const fuels = vi.hoisted(() => ({ registered: [] as object[], saves: [] as object[] }));
vi.mock("@/modules/products/shared/ProdutoService", () => ({
  ProdutoService: class {
    record: object = {};
    setRecord(record: object) {
      this.record = record;
    }
    async save() {
      // Noted before it throws, as a server may have stored what it could not confirm. The
      // instance itself is kept, so the test can compare identities.
      fuels.saves.push(this);
      throw new Error("Sem resposta");
    }
    crudList = async () => fuels.registered;
    call = async () => ({});
  },
}));

it("plans the tanks again when a new look finds the same nozzles", async () => {
  setActivePinia(createPinia());
  fuels.registered = [{ id: "g", nome: "Gasolina" }];
  const page = shallowMount(ImportaPista);
  await flushPromises();
  const steps = page.findAll("ol li").map((one) => one.text());
  expect(steps).toContain("Cadastrar o tanque 1");
  // Looks at the pumps again with nothing changed; the steps must come out the same, the tank
  // included.
  await (page.vm as unknown as { load: () => Promise<void> }).load();
  await flushPromises();
  expect(page.findAll("ol li").map((one) => one.text())).toEqual(steps);
});

it("tries a fuel whose answer was lost again as the same record, so that it cannot be registered twice", async () => {
  setActivePinia(createPinia());
  fuels.registered = [];
  const screen = shallowMount(ImportaPista).vm as unknown as {
    load: () => Promise<void>;
    importa: () => Promise<void>;
    plan: { novo: object }[];
    modelo: string;
  };
  await flushPromises();
  // The first round loses its answer, then the page loads anew and the second round tries again.
  for (let round = 0; round < 2; round++) {
    screen.modelo = "Dupla";
    Object.assign(screen.plan[0]!.novo, { codigoAnp: "320102001" });
    await screen.importa();
    await screen.load();
  }
  expect(fuels.saves).toHaveLength(2);
  // `toBe` asks for the very same object: an equal but new one would be a second registration.
  expect(fuels.saves[0]).toBe(fuels.saves[1]);
});
