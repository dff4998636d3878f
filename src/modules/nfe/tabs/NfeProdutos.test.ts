// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { httpClient } from "@/core/services/http";
import { NfeService } from "../shared/NfeService";
import NfeProdutos from "./NfeProdutos.vue";

// Shows that the grid's change event leads to a request carrying the new quantity.
it("a quantity that is typed into the list of items is stored", async () => {
  setActivePinia(createPinia());
  // Each request gets an empty answer from this spy, so nothing reaches a server and the recorded
  // calls can be read afterwards.
  const request = vi.spyOn(httpClient, "request").mockResolvedValue({ data: {}, headers: {} } as never);
  const service = new NfeService("nfe");
  service.setRecord({ id: "n", produtos: [{ id: "a", produtoNome: "Cadeira", quantidade: 30 }] } as never);
  const items = mount(NfeProdutos, {
    props: { service, stored: (step) => step(), reload: () => undefined },
    global: { stubs: { ConsultaItem: true, TrackedChoice: true } },
  });
  const grid = items.findComponent({ name: "Grid" });
  const [row] = grid.props("data") as NfeProdutoJson[];
  // The row gets its new value before the event is sent, so a handler finds 10 in the row and 30
  // as the old value.
  row!.quantidade = 10;
  grid.vm.$emit("cellChange", { data: row, field: "quantidade", value: 10, oldValue: 30 });
  await flushPromises();
  // The mask may name other paths too; the test only insists that quantidade is among them.
  const paths = expect.arrayContaining(["quantidade"]);
  expect(request.mock.calls[0]![0].data).toMatchObject({ produto: { quantidade: 10 }, updateMask: { paths } });
});
