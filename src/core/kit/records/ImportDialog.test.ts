// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { expect, it, vi } from "vitest";
import type { FieldTable } from "@/core/fields/fields";
import { tableColumns } from "@/core/fields/table";
import AppButton from "../AppButton.vue";
import Upload from "../files/Upload.vue";
import ImportDialog from "./ImportDialog.vue";
import { type ImportPart, readFileRows } from "./importTable";

const columns = tableColumns<{ nome?: string; preco?: number }, FieldTable>(
  { nome: { caption: "Nome" }, preco: { caption: "Preço", type: "currency" } },
  { nome: { required: true }, preco: {} },
);

async function open(text: string, send: (part: ImportPart) => Promise<object>) {
  const dialog = mount(ImportDialog, {
    props: { modelValue: true, columns, send },
    global: { stubs: { teleport: true, Grid: true } },
  });
  await flushPromises();
  dialog.findComponent(Upload).vm.$emit("filesChanged", [new File([text], "p.csv")]);
  await vi.waitFor(() => expect(dialog.text()).toContain("para importar"));
  const press = async () => {
    await dialog.findAllComponents(AppButton).at(-1)!.trigger("click");
    await flushPromises();
  };
  const errors = () => dialog.findAll(".import-dialog__errors li").map((line) => line.text());
  return { dialog, press, errors };
}

it("sends the good lines, and afterwards still names all that were left out", async () => {
  const send = vi.fn(async () => ({ refused: [{ line: 4, message: "Já cadastrado" }] }));
  const { dialog, press, errors } = await open("Nome;Preço\nCafé;12,5\n;3\nChá;1\nPão;x", send);
  expect(dialog.text()).toContain("2 linhas para importar; 2 linhas com erro ficam de fora");
  await press();
  expect(send).toHaveBeenCalledOnce();
  expect(send.mock.calls[0]).toMatchObject([
    { text: "\uFEFFNome;Preço\r\nCafé;12,5\r\n\r\nChá;1\r\n", lines: [{ line: 2 }, { line: 4 }] },
  ]);
  expect(dialog.text()).toContain("1 linha incluída, 3 com erro");
  expect(errors()).toEqual([
    "Linha 3 Falta preencher Nome.",
    "Linha 4 Já cadastrado",
    'Linha 5 Preço: "x" não é um número.',
  ]);
  dialog.unmount();
});

it("stops where the connection broke, and goes on from there", async () => {
  const sent: number[] = [];
  let isBroken = true;
  const { dialog, press } = await open(
    ["Nome", ...Array.from({ length: 1200 }, (_, index) => `P${index}`)].join("\n"),
    async ({ lines }) => {
      if (sent.length === 1 && isBroken) throw new Error("Sem conexão");
      sent.push(lines.length);
      return {};
    },
  );
  await press();
  expect(dialog.text()).toContain("500 linhas incluídas. Faltam 700 linhas.");
  expect(dialog.text()).toContain("Sem conexão");
  isBroken = false;
  await press();
  expect(sent).toEqual([500, 500, 200]);
  expect(dialog.text()).toContain("1.200 linhas incluídas.");
  dialog.unmount();
});

it("waits for the part under way when it is stopped, so that each one travels once", async () => {
  const sent: number[] = [];
  const answers: (() => void)[] = [];
  const { dialog, press } = await open(
    ["Nome", ...Array.from({ length: 1200 }, (_, index) => `P${index}`)].join("\n"),
    async ({ lines }) => {
      sent.push(lines.length);
      await new Promise<void>((resolve) => answers.push(resolve));
      return {};
    },
  );
  const answer = async () => {
    answers.shift()!();
    await flushPromises();
  };
  await press();
  await dialog
    .findAllComponents(AppButton)
    .find((button) => button.text() === "Parar")!
    .trigger("click");
  await press();
  await answer();
  expect(dialog.text()).toContain("500 linhas incluídas. Faltam 700 linhas.");
  await press();
  await answer();
  await answer();
  expect(sent).toEqual([500, 500, 200]);
  expect(dialog.text()).toContain("1.200 linhas incluídas.");
  dialog.unmount();
});

it("forgets a trial once the lines are read otherwise, or other options hold", async () => {
  const { dialog } = await open("Nome;Preço\nCafé;12,5", async () => ({
    refused: [{ line: 2, message: "Já cadastrado" }],
  }));
  await dialog.setProps({ canCheck: true, settings: { updates: false } });
  const changes = [
    () => dialog.setProps({ settings: { updates: true } }),
    async () => {
      await dialog
        .findAllComponents(AppButton)
        .find((button) => button.text() === "Ajustar colunas")!
        .trigger("click");
      await dialog.findAllComponents({ name: "SelectBox" })[1]!.vm.$emit("update:modelValue", "");
      await flushPromises();
    },
  ];
  for (const change of changes) {
    await dialog
      .findAllComponents(AppButton)
      .find((button) => button.text() === "Conferir sem gravar")!
      .trigger("click");
    await flushPromises();
    expect(dialog.text()).toContain("Só conferido, nada foi gravado.");
    await change();
    expect(dialog.text()).not.toMatch(/Só conferido|Já cadastrado/);
    expect(dialog.text()).toContain("1 linha para importar");
  }
  dialog.unmount();
});

it("reads web pages that programs save as workbooks", async () => {
  const page =
    "<html><body><table><tr><td>Loja</td></tr></table><table><tr><th colspan=2>Produtos</th></tr><tr><th>Nome</th><th>Preço</th></tr><tr><td>Ra&ccedil;&atilde;o\n 15kg</td><td>1.234,56</td></tr></table></body></html>";
  expect(await readFileRows(new File([page], "produtos.xls"))).toEqual([
    ["Produtos"],
    ["Nome", "Preço"],
    ["Ração 15kg", "1.234,56"],
  ]);
  await expect(readFileRows(new File(["<html><p>Erro 500</p></html>"], "produtos.xls"))).rejects.toThrow(
    "não tem uma tabela",
  );
});
