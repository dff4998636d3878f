import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();
const optician = { ...desktop, user: "paulo@oticahorizonte.example" };

const card = (page: Page, text: string) => page.locator(".order-card").filter({ hasText: text });
const eye = (page: Page, name: string) => page.getByRole("group", { name, exact: true }).first();
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/** A shown record opens with the first click into it. */
async function write(field: ReturnType<Page["getByLabel"]>, value: string) {
  await field.click();
  await field.fill(value);
}

async function prescribe(page: Page) {
  await button(page, "Óculos").click();
  await eye(page, "OD").getByLabel("Esférico").fill("-1,30");
  await page.getByText("Esférico OD: use passos de 0,25.").waitFor();
  for (const [caption, value] of [
    ["Esférico", "-1,25"],
    ["Cilindro", "-0,50"],
    ["Eixo", "190"],
    ["DNP", "31,5"],
  ])
    await eye(page, "OD").getByLabel(caption!, { exact: true }).fill(value!);
  await page.keyboard.press("Control+s");
  await page.getByText("O campo Eixo deve estar entre 1 e 180").first().waitFor();
  await eye(page, "OD").getByLabel("Eixo").fill("90");
  await page.getByText("OD −1,75 +0,50 × 180°").waitFor();
  await eye(page, "OE").getByLabel("Esférico").fill("+0,50");
  await eye(page, "OE").getByLabel("DNP", { exact: true }).fill("31");
  await page.getByLabel("Lente", { exact: true }).fill("Cristal fotossensível");
}

describe("glasses", () => {
  it("go to the laboratory, are checked beside a colleague's work, and are made again", async () => {
    const page = await system.signIn({ ...optician, path: "/pedidos" });
    await page
      .getByRole("button", { name: /^Incluir/ })
      .first()
      .click();
    await page.getByRole("combobox", { name: /^Produto/ }).pressSequentially("armação acetato");
    await page.getByRole("option").first().waitFor();
    await page.keyboard.press("Enter");
    await page.keyboard.press("Enter");
    await page.locator(".order-totals").getByText("R$ 300,00").first().waitFor();
    await page.getByRole("tab", { name: "Ótica" }).click();
    await prescribe(page);

    // What is missing is asked about, and stops nobody.
    await button(page, "Enviar ao laboratório").click();
    await page.getByText("Informe o médico da receita.").last().waitFor();
    await button(page, "Continuar").click();
    await page.getByLabel("OS do laboratório").fill("90210");
    await button(page, "Enviar").click();
    await page.getByText("Óculos enviados ao laboratório.").waitFor();
    await button(page, "Receber do laboratório").click();

    const colleague = await system.signIn({ ...optician, path: "/laboratorio" });
    await card(colleague, "OS 90210").click();
    await write(colleague.getByLabel("OD longe").first(), "20/30");
    const check = page.locator(".optic-check");
    await write(check.first().getByLabel("Esférico"), "-1,38");
    await check.first().getByLabel("Cilindro").fill("-0,50");
    await check.first().getByLabel("Eixo").fill("88");
    await check.last().getByLabel("Esférico").fill("0,50");
    await button(page, "Registrar conferência").click();
    await page.getByText("Conferência com divergência.").waitFor();
    await colleague.keyboard.press("Control+s");
    await colleague.getByText("Documento salvo").waitFor();
    assert.equal(await colleague.locator(".optic-check").first().getByLabel("Esférico").inputValue(), "-1,38");

    await button(page, "Abrir retrabalho").last().click();
    await button(page, "Registrar retrabalho").dblclick();
    await page.getByText("Retrabalho registrado.").waitFor();
    await button(page, "Receber do laboratório").or(button(page, "Marcar como pronto")).waitFor();
    assert.equal(await page.getByLabel("OD longe").first().inputValue(), "20/30");
    await page.goto(`${system.url}/laboratorio`);
    await card(page, "RETRABALHO").filter({ hasText: "R$ 300,00" }).waitFor();
  });

  it("leave when they are paid, also from the board", async () => {
    const page = await system.signIn({ ...optician, path: "/laboratorio" });
    await card(page, "Nº 6").focus();
    await page.keyboard.press("Alt+ArrowRight");
    await page.getByText("Falta receber R$ 180,00 do cliente.").waitFor();
    await card(page, "Nº 6").click();
    await button(page, "Entregar").click();
    await page.getByText("Entrega não registrada").waitFor();
    await page.keyboard.press("F2");
    await page.getByLabel("Dinheiro").click();
    await page.keyboard.press("Control+a");
    await page.keyboard.type("180");
    await page.keyboard.press("F2");
    await page.getByText("Pedido Fechado!").waitFor();
    await button(page, "Não").click();
    await page.getByRole("tab", { name: "Ótica" }).click();
    await button(page, "Entregar").click();
    await page.getByText("Óculos entregues.").waitFor();
    await page.getByText("Termo de garantia — Pedido Nº 6").waitFor();
  });
});
