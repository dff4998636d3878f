/*
 * Checks that the configuration store replaces its record only when the content differs, since
 * watchers would otherwise fire on every reload.
 */
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { nextTick, watch } from "vue";
import { useConfigStore } from "./config";

it("tells screens of new settings, and not of the same ones read again", async () => {
  setActivePinia(createPinia());
  const store = useConfigStore();
  store.setConfig({ id: "loja", vendas: { exibeCusto: true } } as never);
  const told = vi.fn();
  watch(() => store.config, told);
  // A new object with equal content, so comparing references would not pass.
  store.setConfig({ id: "loja", vendas: { exibeCusto: true } } as never);
  // Watchers run in the next flush, so wait before counting calls.
  await nextTick();
  expect(told).not.toHaveBeenCalled();
  store.setConfig({ id: "loja", vendas: { exibeCusto: false } } as never);
  await nextTick();
  expect(told).toHaveBeenCalledOnce();
});
