// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { expect, it, vi } from "vitest";
import AppButton from "../AppButton.vue";
import Upload from "../files/Upload.vue";
import ImportDialog from "./ImportDialog.vue";

it("sends the good lines, and afterwards still names all that were left out", async () => {
  const send = vi.fn(async () => [{ line: 4, message: "Já cadastrado" }]);
  const fields = [{ name: "nome", caption: "Nome", required: true }, { name: "preco", caption: "Preço", type: "number" as const }];
  const dialog = mount(ImportDialog, { props: { modelValue: true, fields, send }, global: { stubs: { teleport: true, Grid: true } } });
  await flushPromises();
  dialog.findComponent(Upload).vm.$emit("filesChanged", [new File(["Nome;Preço\nCafé;12,5\n;3\nChá;1\nPão;x"], "p.csv")]);
  await vi.waitFor(() => expect(dialog.text()).toContain("2 linhas para importar"));
  await dialog.findAllComponents(AppButton).at(-1)!.trigger("click");
  await flushPromises();
  expect(send).toHaveBeenCalledExactlyOnceWith([
    { line: 2, record: { nome: "Café", preco: 12.5 } },
    { line: 4, record: { nome: "Chá", preco: 1 } },
  ]);
  expect(dialog.text()).toContain("1 linha importada, 3 com erro");
  expect(dialog.getComponent({ name: "Grid" }).props("data")).toMatchObject([{ line: 3 }, { line: 4 }, { line: 5 }]);
  dialog.unmount();
});
