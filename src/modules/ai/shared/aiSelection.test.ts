// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { BaseService } from "@/core/services/BaseService";
import { useAppStore } from "@/core/stores/app";
import { getSelectedAiIntegrationId, useAiModelSelection } from "./aiSelection";

it("forgets the choice with its company, and with its connection", async () => {
  setActivePinia(createPinia());
  const app = useAppStore();
  // The spy sits on the prototype because load creates its own BaseService.
  const offered = vi
    .spyOn(BaseService.prototype, "call")
    .mockResolvedValue({ models: [{ integrationId: "a" }, { integrationId: "b" }] });
  const { load, select, options } = useAiModelSelection();
  app.currentOrg = { id: "loja" };
  await load();
  select("b");
  expect(getSelectedAiIntegrationId()).toBe("b");
  app.currentOrg = { id: "filial" };
  // Read without awaiting anything: the watcher flushes synchronously, so the old choice is gone
  // as soon as the company changes.
  expect([getSelectedAiIntegrationId(), options.value]).toEqual(["", []]);
  await load();
  select("b");
  // The company stays the same here; "b" is dropped only because the new list no longer offers it.
  offered.mockResolvedValue({ models: [{ integrationId: "a" }] });
  await load();
  expect(getSelectedAiIntegrationId()).toBe("");
});
