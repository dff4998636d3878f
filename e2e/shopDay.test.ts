import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { askAs, desktop, useSystem } from "./system.ts";

const system = useSystem();
const COFFEE = "1539";

const stockOf = async (page: Page): Promise<number> => {
  await page.goto(`${system.url}/produtos`);
  await page.getByLabel("Buscar na lista").fill(COFFEE);
  await page.getByText("1 registro", { exact: true }).waitFor();
  const row = await page.getByRole("row", { name: /Café da casa torrado/ }).innerText();
  return Number(/(\d+)\s+UN/.exec(row)![1]);
};

describe("a shop's day", () => {
  it("takes in goods, sells them with their note, and counts to the cent", async () => {
    const office = await system.signIn(desktop);
    // In this shop the till puts its own mistakes right.
    const { config } = await askAs<{ config: { vendas?: object } }>(office, "GET", "/config");
    const vendas = { ...config.vendas, estornoPagamentoExigeLiberacao: false };
    await askAs(office, "POST", "/config", { config: { ...config, vendas } });
    const atFirst = await stockOf(office);

    await office.goto(`${system.url}/entradas`);
    await office.getByRole("button", { name: "Incluir" }).click();
    await office.getByPlaceholder("Nome, CPF/CNPJ ou telefone").fill("Jatobá Comércio");
    await office.getByRole("option").first().waitFor();
    await office.keyboard.press("Enter");
    await office.getByPlaceholder("Digite o produto e Enter").pressSequentially(`12*${COFFEE}`);
    await office.getByRole("option", { name: /Café da casa/ }).waitFor();
    await office.keyboard.press("Enter");
    await office.keyboard.press("Enter");
    await office.getByRole("row", { name: /Café da casa/ }).waitFor();
    await office.getByRole("button", { name: "Gerar parcelas" }).click();
    await office.getByRole("button", { name: "Finalizar" }).dblclick();
    await office.getByText("Finalizada", { exact: true }).last().waitFor();
    await office.getByRole("button", { name: "Conta a pagar" }).waitFor();

    const till = await system.signIn({ ...desktop, path: "/pdv", user: "camila@serraazul.example" });
    const entry = till.getByRole("combobox", { name: "Produto" });
    const choose = async (name: string) => {
      await till.keyboard.press("F6");
      await till.getByRole("button", { name }).click();
    };
    await entry.waitFor();
    await choose("Abrir caixa");
    await till.getByLabel("Troco inicial").fill("100");
    await till.getByRole("button", { name: "ABRIR CAIXA" }).last().click();
    await till.getByText("Caixa aberto.").waitFor();
    await entry.click();
    await till.keyboard.type(`2*${COFFEE}`);
    await till.keyboard.press("Enter");
    await till.getByText("R$ 65,80").first().waitFor();
    await till.keyboard.press("F2");
    await till.getByLabel("Dinheiro").waitFor();
    await till.keyboard.press("F2");
    await till.getByText(/^NFC-e \d+ autorizada$/).waitFor();
    // The sale has earned a coupon of the running raffle.
    await till.getByRole("dialog", { name: "Cupons de sorteio" }).waitFor();
    await till.keyboard.press("Escape");

    // Rung up by mistake: the sale and its note go together.
    await till.keyboard.type(COFFEE);
    await till.keyboard.press("Enter");
    await till.getByText("R$ 32,90").first().waitFor();
    await till.keyboard.press("F2");
    await till.getByLabel("Dinheiro").waitFor();
    await till.keyboard.press("F2");
    await till.getByText("Total R$ 32,90").waitFor();
    await till.getByText(/^NFC-e \d+ autorizada$/).waitFor();
    // The keys of the counter wait until the payment dialog has faded.
    await entry.click();
    await till.keyboard.press("F7");
    await till.getByLabel(/^Motivo/).fill("Item em falta");
    await till.keyboard.press("Enter");
    await till.getByRole("button", { name: "Cancelar as duas" }).click();
    await till.getByText("Devolva R$ 32,90 em dinheiro").waitFor();
    await till.getByText("Caixa livre").waitFor();
    await entry.click();

    await choose("Fechar caixa");
    await till.getByLabel("Dinheiro").and(till.locator(":visible")).fill("165,80");
    await till.getByRole("button", { name: "FECHAR CAIXA" }).last().click();
    await till.getByRole("row", { name: /Total R\$\s165,80 R\$\s165,80 R\$\s0,00/ }).waitFor();

    assert.equal(await stockOf(office), atFirst + 12 - 2);
  });
});
