import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

/** A stored record takes input once somebody clicks into it. */
async function write(page: Page, label: string, text: string) {
  await page.getByLabel(label, { exact: true }).click();
  await page.getByLabel(label, { exact: true }).fill(text);
}

/** Types a product's code, its quantity and, in orders, its price; Enter leads from field to field. */
async function enter(page: Page, code: string, ...values: string[]) {
  const product = page.getByLabel("Produto", { exact: true });
  await product.fill(code);
  await page.getByRole("option").first().waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  const quantity = page.getByLabel(/^Quantidade \(/);
  await quantity.waitFor();
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement | null)?.value === "1");
  for (const value of values) {
    await page.keyboard.type(value);
    await page.keyboard.press("Enter");
  }
  await page.getByRole("row").filter({ hasText: code }).waitFor();
}

describe("purchases", () => {
  it("a delivery whose answer is lost is registered once", async () => {
    const page = await system.signIn({ ...desktop, path: "/pedidos-compra" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Fornecedor", { exact: true }).fill("Mata Verde");
    await page.getByRole("option").first().click();
    await page.getByText("Pedido salvo").waitFor();
    await enter(page, "1146", "120", "10");
    await write(page, "Frete", "50");
    await write(page, "Desconto", "25");
    await page.getByText("Total R$ 1.225,00").waitFor();
    await page.getByRole("button", { name: "Emitir pedido" }).click();

    await page.getByRole("button", { name: "Receber", exact: true }).click();
    await page.getByLabel("Nota Fiscal").fill("5501");
    await page.getByLabel(/^Chegou de/).fill("70");
    let calls = 0;
    await page.route("**/receipt", async (route) => {
      if (calls++) return route.continue();
      await route.fetch();
      await route.abort();
    });
    await page.getByRole("button", { name: "Registrar recebimento" }).click();
    await page.getByText("não é registrado duas vezes").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByRole("button", { name: "Registrar recebimento" }).click();
    await page.getByText("Parcial", { exact: true }).last().waitFor();
    await page.getByRole("button", { name: "Receber", exact: true }).click();
    assert.equal(await page.getByLabel(/^Chegou de/).inputValue(), "50");
  });

  it("a supplier answers by his link while the buyer writes", async () => {
    const page = await system.signIn({ ...desktop, path: "/cotacoes" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Título").fill("Cozinha");
    await enter(page, "1146", "20");
    await page.getByRole("button", { name: "Pedir preços" }).click();
    await page.getByRole("dialog").getByRole("checkbox").first().check();
    await page.getByRole("button", { name: "Enviar convites" }).click();
    await page.getByText("Convites enviados por e-mail.").waitFor();
    await write(page, "Título", "Cozinha do semestre");

    const outbox = await system.open("/caixa-de-saida");
    const path = await outbox.locator("a.action").first().getAttribute("href");
    const vendor = await system.open(path!, phone);
    await vendor.getByLabel(/^Preço por/).fill("35,90");
    await vendor.getByRole("button", { name: "Enviar" }).click();
    await vendor.getByText("Proposta enviada").waitFor();

    await page.keyboard.press("Control+s");
    await page.getByText("Cotação salva").last().waitFor();
    await page.getByText("R$ 718,00").first().waitFor();
    assert.equal(await page.getByLabel("Título").inputValue(), "Cozinha do semestre");
  });
});
