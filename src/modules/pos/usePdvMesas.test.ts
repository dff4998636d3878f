import { createPinia, setActivePinia } from "pinia";
import { computed, effectScope, ref } from "vue";
import { expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { httpClient } from "@/core/services/http";
import type { Pdv } from "./usePdv";
import { usePdvMesas } from "./usePdvMesas";

it("items typed for a card that did not open never enter the one before, and enter theirs once it opens", async () => {
  setActivePinia(createPinia());
  const sale = ref<PedidoJson>({ id: "a", consumptionControl: { number: 3 } });
  const service = { get record() { return sale.value; }, syncBaseline: () => undefined };
  const entered: unknown[] = [];
  const pdv = {
    service, sale: computed(() => sale.value), sales: ref({ consumo: { type: "consumption_card" } }), form: {}, state: {}, fechadaPorColega: ref(""), ultimaVenda: ref(), vendaAberta: ref(true), focusEntry: () => undefined,
    // What was refused would hold up every other sale.
    settled: async () => !refused, startSale: () => (sale.value = {}), addProduto: async () => entered.push(sale.value.consumptionControl?.number),
  } as unknown as Pdv;
  let refused = false;
  const scope = effectScope();
  const tables = scope.run(() => usePdvMesas(pdv, () => undefined))!;
  const add = () => tables.addProduto({ id: "coffee" });

  const line = vi.spyOn(httpClient, "request").mockRejectedValue({ code: "NO_RESPONSE", message: "A conexão caiu" });
  tables.chooseTable(9);
  await expect(add()).rejects.toThrow("Cartão 9 não abriu");
  refused = true;
  line.mockResolvedValue({ data: { hasOpenOrder: false }, headers: {} } as never);
  tables.chooseTable(9);
  await add();
  expect(entered).toEqual([9]);
  scope.stop();
});
