// @vitest-environment happy-dom
import { flushPromises } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { effectScope } from "vue";
import { expect, it, vi } from "vitest";
import { useConfigStore } from "@/core/stores/config";
import { MesasService } from "./MesasService";
import { useTables } from "./useTables";

it("shows the tables of the chosen sector, also when it is chosen again", async () => {
  setActivePinia(createPinia());
  const sectors = ["A", "B"].map((code, index) => ({
    id: code,
    code,
    name: code,
    startNumber: index * 10 + 1,
    endNumber: index * 10 + 3,
    active: true,
  }));
  useConfigStore().config = { vendas: { consumo: { type: "TABLE", sectors } } } as never;
  const getStatus = vi.spyOn(MesasService.prototype, "getStatus").mockResolvedValue({ items: [] } as never);
  const tables = effectScope().run(useTables)!;
  await tables.refresh();
  for (const [code, numbers] of [
    ["A", [1, 2, 3]],
    ["B", [11, 12, 13]],
    ["B", [11, 12, 13]],
  ] as const) {
    tables.choose(code);
    await flushPromises();
    expect(tables.cells.value.map(({ number }) => number)).toEqual(numbers);
  }
  expect(getStatus.mock.calls).toEqual([["A"], ["B"]]);
});
