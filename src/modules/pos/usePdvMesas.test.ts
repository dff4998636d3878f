/*
 * Drives `usePdvMesas` with a hand-made `Pdv` whose sale is one ref: `service.record` and `sale`
 * read it, `startSale` replaces it. Where items are typed, the stubbed `addProduto` notes in
 * `entered` which sale was on screen at that moment, so the expectations show whose bill was
 * charged. Changes from another till are played by assigning to the ref or to `fechadaPorColega`,
 * followed by `nextTick` so that the watchers have run before the next item. Each test makes its
 * own Pinia and stops its effect scope at the end, which also clears the clock interval.
 */
import { createPinia, setActivePinia } from "pinia";
import { computed, effectScope, nextTick, ref } from "vue";
import { expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { httpClient } from "@/core/services/http";
import type { Pdv } from "./usePdv";
import { usePdvMesas } from "./usePdvMesas";

// Card 3 is on screen and 9 is typed. While the lookup of 9 fails, `addProduto` must throw instead
// of charging card 3; after the second lookup the item goes to 9.
it("items typed for a card that did not open never enter the one before, and enter theirs once it opens", async () => {
  setActivePinia(createPinia());
  const sale = ref<PedidoJson>({ id: "a", consumptionControl: { number: 3 } });
  const service = {
    get record() {
      return sale.value;
    },
    syncBaseline: () => undefined,
  };
  const entered: unknown[] = [];
  const pdv = {
    service,
    sale: computed(() => sale.value),
    sales: ref({ consumo: { type: "consumption_card" } }),
    form: {},
    state: {},
    fechadaPorColega: ref(""),
    ultimaVenda: ref(),
    vendaAberta: ref(true),
    focusEntry: () => undefined,
    // What was refused would hold up every other sale.
    settled: async () => !refused,
    startSale: () => (sale.value = {}),
    addProduto: async () => entered.push(sale.value.consumptionControl?.number),
  } as unknown as Pdv;
  // Declared after `pdv`, which works because `settled` reads it when called, not when the object
  // is built.
  let refused = false;
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  const add = () => tables.addProduto({ id: "coffee" });

  const line = vi.spyOn(httpClient, "request").mockRejectedValue({ code: "NO_RESPONSE", message: "A conexão caiu" });
  // `chooseTable` does not hand back its promise; `addProduto` itself waits for the switch that is
  // under way.
  tables.chooseTable(9);
  await expect(add()).rejects.toThrow("Cartão 9 não abriu");
  // From here `settled` answers false, which would stop the switch. It goes through because the
  // refused item has set `isAwaited`, and `switchSale` then skips `settled`.
  refused = true;
  line.mockResolvedValue({ data: { hasOpenOrder: false }, headers: {} } as never);
  tables.chooseTable(9);
  await add();
  expect(entered).toEqual([9]);
  scope.stop();
});

// The paid sale has the typed number 9 too, but `vendaAberta` is false for FECHADO, so
// `consultaMesa` does not stop at the sale on screen and goes on to ask for the table.
it("opens a table anew whose last sale was just paid and still waits for its note on this screen", async () => {
  setActivePinia(createPinia());
  const sale = ref<PedidoJson>({ id: "paid", situacao: "FECHADO", consumptionControl: { number: 9 } });
  const entered: unknown[] = [];
  const pdv = {
    service: {
      get record() {
        return sale.value;
      },
      syncBaseline: () => undefined,
    },
    sale: computed(() => sale.value),
    sales: ref({ consumo: {} }),
    form: {},
    state: {},
    fechadaPorColega: ref(""),
    ultimaVenda: ref(),
    vendaAberta: computed(() => sale.value.situacao !== "FECHADO"),
    focusEntry: () => undefined,
    settled: async () => true,
    startSale: () => (sale.value = {}),
    addProduto: async () => entered.push([sale.value.id, sale.value.consumptionControl?.number]),
  } as unknown as Pdv;
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { hasOpenOrder: false }, headers: {} } as never);
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  tables.chooseTable(9);
  await tables.addProduto({ id: "coffee" });
  // The undefined id is what proves a new sale, as the number 9 would fit the paid one as well.
  expect(entered).toEqual([[undefined, 9]]);
  scope.stop();
});

it("puts nothing on the bill of guests whose table was released at another till", async () => {
  setActivePinia(createPinia());
  const unit = { number: 6, displayName: "Mesa 6" };
  const sale = ref<PedidoJson>({ id: "old", consumptionControl: unit });
  const entered: unknown[] = [];
  const pdv = {
    service: {
      get record() {
        return sale.value;
      },
      syncBaseline: () => undefined,
    },
    sale: computed(() => sale.value),
    sales: ref({ consumo: {} }),
    form: {},
    state: {},
    fechadaPorColega: ref(""),
    ultimaVenda: ref(),
    startSale: () => (sale.value = {}),
    addProduto: async () => entered.push([sale.value.id, sale.value.consumptionControl?.number]),
  } as unknown as Pdv;
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  await tables.addProduto({ id: "coffee" });
  // Same id, now released: this change is what the watcher remembers as `liberadaFora`, and the
  // next item then begins a sale for the same unit.
  sale.value = { id: "old", consumptionControl: { ...unit, released: true } };
  await nextTick();
  await tables.addProduto({ id: "coffee" });
  // Who opens such an order by himself may still add to it.
  sale.value = { id: "late", consumptionControl: { ...unit, released: true } };
  // Here the id differs from the one before, so the watcher leaves `liberadaFora` at "old" and the
  // item stays on "late".
  await nextTick();
  await tables.addProduto({ id: "coffee" });
  expect(entered).toEqual([
    ["old", 6],
    [undefined, 6],
    ["late", 6],
  ]);
  scope.stop();
});

it("brings the service fee by itself when a table is paid, and not to guests who refused it at another device", async () => {
  setActivePinia(createPinia());
  const sale = ref<PedidoJson>({
    id: "a",
    situacao: "PENDENTE",
    valorSubtotal: 80,
    valorTotal: 80,
    consumptionControl: { number: 3 },
  });
  const consumo = {
    autoApplyServiceFee: true,
    defaultServiceFeePercent: 10,
    sectors: [{ code: "PRINCIPAL", startNumber: 1, endNumber: 9, active: true }],
  };
  const pdv = {
    service: {
      get record() {
        return sale.value;
      },
      atualizaEtapaEHistorico: async () => undefined,
    },
    sale: computed(() => sale.value),
    sales: ref({ consumo }),
    form: {},
    state: {},
    fechadaPorColega: ref(""),
    ultimaVenda: ref(),
    vendaAberta: ref(true),
    settled: async () => true,
    salvarPedido: async () => undefined,
    fecharVenda: async () => undefined,
  } as unknown as Pdv;
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  await tables.fecharVenda();
  // The default fee of 10 percent on a subtotal of 80.
  expect(sale.value.acrescimoValor).toBe(8);
  await tables.toggleTaxaServico(false);
  // Read anew, as at the till.
  sale.value = JSON.parse(JSON.stringify(sale.value)) as PedidoJson;
  // The JSON copy is a new object, so the refusal has to hold without leaning on the identity of
  // the former record.
  await tables.fecharVenda();
  expect([sale.value.acrescimoValor, tables.temTaxa.value]).toEqual([0, false]);
  scope.stop();
});

it("what guests order after their table was put together with another one goes on the common bill", async () => {
  setActivePinia(createPinia());
  const table = (number: number) => ({ number, displayName: `Mesa ${number}` });
  const merged = { situacao: "USADO EM MESCLAGEM", mesclagemId: "six" };
  const sale = ref<PedidoJson>({ id: "five", consumptionControl: table(5) });
  const entered: unknown[] = [];
  // Turned on for the second half, where the stub refuses items for "five" as a closed document.
  let isClosed = false;
  const pdv = {
    service: {
      get record() {
        return sale.value;
      },
      // Answers with a PENDENTE order of another id, which ends the search along `mesclagemId` and
      // makes it fit to take the item.
      crudListByIds: async () => [{ id: "six", situacao: "PENDENTE", consumptionControl: table(6) }],
      setRecord: (order: PedidoJson) => (sale.value = order),
      atualizaEtapaEHistorico: async () => void Object.assign(sale.value, merged),
    },
    sale: computed(() => sale.value),
    sales: ref({ consumo: {} }),
    form: { onLoadRecord: () => undefined },
    state: {},
    fechadaPorColega: ref(""),
    ultimaVenda: ref(),
    startSale: () => (sale.value = {}),
    addProduto: async () => {
      if (isClosed && sale.value.id === "five") throw Object.assign(new Error(), { code: "DOCUMENTO_FECHADO" });
      entered.push(sale.value.id);
    },
  } as unknown as Pdv;
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  // The news comes first.
  Object.assign(sale.value, merged);
  // Names the sale on screen while `ultimaVenda` is empty, so it counts as closed elsewhere; the
  // watcher follows the merge and `addProduto` waits for that.
  pdv.fechadaPorColega.value = "five";
  await nextTick();
  await tables.addProduto({ id: "coffee" });
  // The item is on its way already.
  sale.value = { id: "five", consumptionControl: table(5) };
  // With the flag cleared nothing warns beforehand: the item is tried on "five", refused with
  // DOCUMENTO_FECHADO, the refresh brings in the merge, and the item is added again on "six".
  pdv.fechadaPorColega.value = "";
  isClosed = true;
  // Lets the watcher set the typed number to 5 again, since `addProduto` throws when it differs
  // from the table on screen.
  await nextTick();
  await tables.addProduto({ id: "coffee" });
  expect(entered).toEqual(["six", "six"]);
  scope.stop();
});
