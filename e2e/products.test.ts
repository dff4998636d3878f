import assert from "node:assert/strict";
import { describe, it } from "node:test";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

async function open(page: Page, name: string): Promise<void> {
  await page.getByPlaceholder("Buscar", { exact: true }).fill(name);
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
    await page.getByText("variação de +31.9% sobre os atuais").waitFor();
    await page.getByRole("button", { name: "Sim, aplicar" }).click();
    await page.keyboard.press("Control+s");
    await page.getByText("sucesso").first().waitFor();
    const prices = await Promise.all(["à Vista", "a Prazo", "Atacado"].map((kind) => page.getByLabel(`Preço Venda ${kind}`).inputValue()));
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

  it("get labels whose barcodes are drawn, whatever stands beside them", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await open(page, "Café da casa torrado e moído 500 g");
    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Imprimir Etiquetas").click();
    await page.frameLocator('iframe[title="Prévia das etiquetas"]').locator("svg.barcode rect").first().waitFor();
  });

  it("are found by their barcode and opened with the keyboard alone", async () => {
    const page = await system.signIn({ ...desktop, path: "/produtos" });
    await page.getByPlaceholder("Buscar", { exact: true }).fill("7896502505456");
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
});
