// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { httpClient } from "@/core/services/http";
import { useAppStore } from "@/core/stores/app";
import RegisterReceipt from "./RegisterReceipt.vue";
import { PurchaseOrderService } from "./PurchaseOrderService";

/**
 * One line of product "c", which is also the product of the order's only item, so its quantity can
 * count for that item.
 */
const noteOf = (numero: number, quantidade: number): NfeJson => ({
  numero,
  chave: `key${numero}`,
  situacao: "ACEITA",
  dataHoraEmissao: "2026-03-02T12:00:00Z",
  produtos: [{ produtoId: "c", quantidade }],
});

it("takes the quantities of the note that is named, until somebody has counted", async () => {
  setActivePinia(createPinia());
  vi.spyOn(useAppStore(), "hasPermission").mockReturnValue(true);
  const notes = [noteOf(71, 30), noteOf(72, 45)];
  // Answers every request from the two notes, filtered by the condition on "numero" if there is
  // one. Numbers are compared as text, so a condition on the raw "000.072/1" would find nothing;
  // it has to arrive as "72".
  vi.spyOn(httpClient, "request").mockImplementation(async ({ data }) => {
    const { conditions = [] } =
      (data as { filter?: { conditions?: { fieldName: string; value: string }[] } }).filter ?? {};
    const named = conditions.find(({ fieldName }) => fieldName === "numero")?.value;
    return {
      data: { nfeList: notes.filter(({ numero }) => !named || String(numero) === named) },
      headers: {},
    } as never;
  });
  const service = new PurchaseOrderService();
  Object.assign(service.record, {
    id: "o",
    vendorTaxId: "12345678000195",
    issueDate: "2026-03-01T03:00:00Z",
    items: [{ id: "1", productId: "c", productName: "Malha", quantity: 100 }],
  });
  const form = mount(RegisterReceipt, { props: { service } });
  await flushPromises();
  const field = (caption: string) =>
    form.findAllComponents({ name: "TextBox" }).find((box) => box.props("caption") === caption)!;
  const count = () => form.findComponent({ name: "NumberBox" });
  const name = async (number: string) => {
    // The text and its change are separate events, and the count is read only after the mocked
    // answer has been worked in.
    field("Nota Fiscal").vm.$emit("update:modelValue", number);
    field("Nota Fiscal").vm.$emit("change");
    await flushPromises();
    return count().props("modelValue");
  };
  // With no note named the ordered 100 stands, although two notes could be found.
  expect(count().props("modelValue")).toBe(100);
  // The calls run one after the other, so 45 also shows that a second note replaces the quantity
  // of the first.
  expect([await name("71"), await name("000.072/1")]).toEqual([30, 45]);
  // From here the count is somebody's own: naming note 71 again leaves 44 and doesn't bring back
  // 30.
  count().vm.$emit("update:modelValue", 44);
  expect(await name("71")).toBe(44);
});
