import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

async function open(page: Page, name: string): Promise<void> {
  await page.getByLabel("Buscar na lista").fill(name);
  await page.getByText(name, { exact: true }).first().click();
  await page.getByRole("tab", { name: "Cadastro" }).waitFor();
}

describe("products", () => {
  it("get new prices from their cost, after a question when they move far", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await open(page, "Queijo Minas artesanal");
    await page.getByRole("button", { name: "Calcular preços" }).click();
    await page.getByText("R$ 50,64").waitFor();
    await page.getByRole("button", { name: "Aplicar" }).click();
    await page.getByText("variação de +31,9% sobre os atuais").waitFor();
    await page.getByRole("button", { name: "Sim, aplicar" }).click();
    await page.keyboard.press("Control+s");
    await page.getByText("sucesso").first().waitFor();
    const prices = await Promise.all(
      ["à Vista", "a Prazo", "Atacado"].map((kind) => page.getByLabel(`Preço Venda ${kind}`).inputValue()),
    );
    assert.deepEqual(prices, ["65,83", "69,12", "59,25"]);
    await page.getByText("1,30×").waitFor();
  });

  it("keep a variation and its stock when it is renamed, and have each combination once", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await open(page, "Avental de algodão");
    await page.getByRole("tab", { name: "Variações" }).click();
    await page.getByRole("button", { name: "Alterar Azul, M" }).click();
    const dialog = page.getByRole("dialog");
    const change = async (size: string) => {
      await dialog.getByLabel("Tamanho").fill(size);
      await page.keyboard.press("Enter");
      await dialog.getByRole("button", { name: "Salvar" }).click();
    };
    await change("P");
    await page.getByText("Já existe uma variação com essa combinação.").waitFor();
    await change("GG");
    await page.getByRole("row", { name: /Azul GG AV-2 5/ }).waitFor();
  });

  it("have their stock counted once, however often the button is clicked", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await open(page, "Café da casa torrado e moído 500 g");
    const choose = async (command: string) => {
      await page.getByRole("button", { name: "Opções" }).click();
      await page.getByText(command).click();
    };
    await choose("Ajuste de Estoque");
    await page.getByLabel(/^Contado de/).fill("60");
    await page.getByRole("button", { name: "Ajustar" }).dblclick();
    await page.getByText("1 produto ajustado.").waitFor();
    await choose("Movimentação de Estoque");
    await page.getByRole("row", { name: /Ajuste de estoque PADRAO \+28 UN 60/ }).waitFor();
    assert.equal(await page.getByRole("row", { name: /Ajuste de estoque/ }).count(), 1);
  });

  it("get a percentage on their cost once, though the answer is lost and the register is opened anew", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    const raise = async () => {
      await open(page, "Café da casa torrado e moído 500 g");
      await page.getByRole("button", { name: "Opções" }).click();
      await page.getByText("Alteração Conjunta").click();
      await page.getByLabel("Reajuste no custo (%)").fill("10");
      await page.keyboard.press("Tab");
      await page.getByRole("button", { name: "Alterar produtos" }).click();
      await page.getByRole("button", { name: "Alterar", exact: true }).click();
    };
    let calls = 0;
    await page.route("**/produtos/alteracoes-conjuntas", async (route) => {
      if (calls++) return route.continue();
      await route.fetch();
      await route.abort("connectionreset");
    });
    await raise();
    await page.getByText("Erro ao executar alterações conjuntas").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByTitle("Fechar Produtos").click();
    await page.getByPlaceholder("Buscar no menu").fill("produtos");
    await page.keyboard.press("Enter");
    await raise();
    await page.getByText("Produtos ajustados com sucesso!").waitFor();
    await page.getByRole("tab", { name: "Custos" }).click();
    // 23,50 and a tenth of it.
    assert.deepEqual([calls, await page.getByLabel(/^Preço de Custo/).inputValue()], [2, "25,85"]);
  });

  it("get labels whose barcodes are drawn, whatever stands beside them", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await open(page, "Café da casa torrado e moído 500 g");
    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Imprimir Etiquetas").click();
    await page.frameLocator('iframe[title="Prévia das etiquetas"]').locator("svg.barcode rect").first().waitFor();
  });

  it("are found by their barcode and opened with the keyboard alone", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await page.getByLabel("Buscar na lista").fill("7896502505456");
    await page.getByText("1 registro", { exact: true }).waitFor();
    // From the search into the list, and from there into the product.
    await page.keyboard.press("Enter");
    await page.locator('[role="gridcell"]:focus').waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("tab", { name: "Cadastro" }).waitFor();
  });

  it("are found on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/produtos" });
    await open(page, "Avental de algodão");
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
  });

  it("come from another system's sheet, each once, also when an answer is lost, and can all be chosen", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    const lines = Array.from(
      { length: 600 },
      (_, index) => `${String(index).padStart(5, "0")};Ração ${index} granel;R$ 1.234,56;${index},5;KG`,
    );
    const sheet = [
      "RELATÓRIO DE PRODUTOS",
      "",
      "Cód.;Descrição;Pr. Venda;Estoque Atual;Unid.",
      ...lines,
      lines[7],
    ].join("\r\n");
    const file = { name: "produtos.csv", mimeType: "text/csv", buffer: Buffer.from(sheet, "latin1") };
    let answers = 0;
    await page.route("**/produtos/import", async (route) => {
      const answer = await route.fetch();
      if (++answers === 2) await route.abort("connectionreset");
      else await route.fulfill({ response: answer });
    });
    for (const result of [
      "600 linhas incluídas, 1 com erro.",
      "0 linhas incluídas, 600 já estavam no cadastro e ficaram como estavam, 1 com erro.",
    ]) {
      await page.getByRole("button", { name: "Opções", exact: true }).first().click();
      await page.getByRole("menuitem", { name: "Importação de Produtos" }).click();
      const dialog = page.getByRole("dialog", { name: "Importar produtos" });
      await dialog.locator("input[type=file]").setInputFiles(file);
      await dialog.getByText("Linha 604 O código 00007 já está na linha 11.").waitFor();
      await dialog.getByRole("button", { name: "Importar 600 linhas" }).click();
      if (result.startsWith("600")) {
        await dialog.getByText("500 linhas incluídas, 1 com erro. Faltam 100 linhas.").waitFor();
        await dialog.getByRole("button", { name: "Continuar" }).click();
      }
      await dialog.getByText(result, { exact: true }).waitFor();
      await dialog.getByRole("button", { name: "Fechar" }).last().click();
    }
    await page.getByLabel("Buscar na lista").fill("Ração 599 granel");
    await page.getByRole("row", { name: /Ração 599 granel.*R\$ 1\.234,56.*599,5.*KG/ }).waitFor();

    await page.getByLabel("Buscar na lista").fill("granel");
    await page.getByText("150 de 600 registros").waitFor();
    await page.getByRole("gridcell").first().click();
    await page.keyboard.press("Control+a");
    await page.getByRole("button", { name: "Selecionar os 600" }).click();
    await page.getByText("600 registros, 600 selecionados").waitFor();
  });
});
