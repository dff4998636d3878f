// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { useAppStore } from "@/core/stores/app";
import { useNoticeStore } from "@/core/stores/notice";
import BatchSelector from "./BatchSelector.vue";

// Each row overrides the props given to mount, where five are required. PS1 holds 5 and so covers
// a sale of 5 alone. For 7 neither PS1 nor PS2 is enough, but together they hold 5 + 3 = 8, so
// several batches are expected. An entry expects a new batch unless it is a count as well.
it.each([
  ["an entry", { entrada: true }, "Novo lote"],
  ["a count", { entrada: true, contagem: true }, "PS1"],
  ["a sale", {}, "PS1"],
  ["a sale of what only several have", { quantidadeRequerida: 7 }, "Vários lotes"],
])("proposes for %s the batch in which its goods mostly are", async (_what, props, proposed) => {
  setActivePinia(createPinia());
  // The spy sits on the store of the pinia activated just above, so that pinia has to be set first
  // and the component mounted after both.
  vi.spyOn(useAppStore(), "hasPermission").mockReturnValue(true);
  const batchList = [
    { id: "1", batchNumber: "PS0", quantity: 0, status: "BATCH_STATUS_DEPLETED" },
    { id: "2", batchNumber: "PS1", quantity: 5, status: "BATCH_STATUS_ACTIVE" },
    { id: "3", batchNumber: "PS2", quantity: 3, status: "BATCH_STATUS_ACTIVE" },
  ];
  // Whatever the component asks for, it gets this same list.
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { batchList }, headers: {} } as never);
  const choice = mount(BatchSelector, {
    attachTo: document.body,
    props: { modelValue: true, productId: "p", quantidadeRequerida: 5, ...props },
  });
  await flushPromises();
  expect(document.querySelector("[aria-checked=true]")?.textContent).toContain(proposed);
  // The component hangs on document.body, which the cases share. Left mounted, its checked option
  // could be found by the query of the next case.
  choice.unmount();
});

it("stays open on Enter where every batch has expired, so that no item is left out unseen", async () => {
  setActivePinia(createPinia());
  const batchList = [{ id: "1", batchNumber: "PS1", quantity: 5, expirationDate: "2027-03-30T03:00:00Z" }];
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { batchList }, headers: {} } as never);
  const choice = mount(BatchSelector, {
    attachTo: document.body,
    props: { modelValue: true, productId: "p", productName: "Filé", quantidadeRequerida: 1 },
  });
  await flushPromises();
  const field = document.querySelector<HTMLInputElement>("[data-enter-action]")!;
  // The event is made without `bubbles`, so a listener in the bubbling phase hears it on the field
  // itself and not on a parent.
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  await flushPromises();
  expect(useNoticeStore().notices.at(-1)?.message).toBe("Nenhum lote de Filé pode ser escolhido.");
  // Undefined means that the event was not emitted even once, so the dialog did not ask to be
  // closed.
  expect(choice.emitted("update:modelValue")).toBeUndefined();
  choice.unmount();
});
