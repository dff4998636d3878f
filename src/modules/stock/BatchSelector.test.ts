// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { useAppStore } from "@/core/stores/app";
import BatchSelector from "./BatchSelector.vue";

it.each([
  ["an entry", { entrada: true }, "Novo lote"],
  ["a count", { entrada: true, contagem: true }, "PS1"],
  ["a sale", {}, "PS1"],
  ["a sale of what only several have", { quantidadeRequerida: 7 }, "Vários lotes"],
])("proposes for %s the batch in which its goods mostly are", async (_what, props, proposed) => {
  setActivePinia(createPinia());
  vi.spyOn(useAppStore(), "hasPermission").mockReturnValue(true);
  const batchList = [
    { id: "1", batchNumber: "PS0", quantity: 0, status: "BATCH_STATUS_DEPLETED" },
    { id: "2", batchNumber: "PS1", quantity: 5, status: "BATCH_STATUS_ACTIVE" },
    { id: "3", batchNumber: "PS2", quantity: 3, status: "BATCH_STATUS_ACTIVE" },
  ];
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { batchList }, headers: {} } as never);
  const choice = mount(BatchSelector, {
    attachTo: document.body,
    props: { modelValue: true, productId: "p", quantidadeRequerida: 5, ...props },
  });
  await flushPromises();
  expect(document.querySelector("[aria-checked=true]")?.textContent).toContain(proposed);
  choice.unmount();
});
