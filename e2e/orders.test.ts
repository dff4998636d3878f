import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

const entry = (page: Page) => page.getByRole("combobox", { name: /^Produto/ });
const total = (page: Page, caption: string) =>
  page.locator(".order-totals").getByText(caption, { exact: true }).locator("xpath=..");
const shows = (page: Page, caption: string, text: string) => total(page, caption).filter({ hasText: text }).waitFor();

/** Keys alone, as at the counter. */
async function add(page: Page, typed: string) {
  await entry(page).pressSequentially(typed);
  await page.getByRole("option").first().waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await page.waitForFunction(
    () =>
      !document.querySelector<HTMLInputElement>(".item-entry input")?.value &&
      !document.querySelector(".item-entry__queue"),
  );
}

async function newOrder(page: Page) {
  await page
    .getByRole("button", { name: /^Incluir/ })
    .first()
    .click();
  await entry(page).waitFor();
}

async function change(page: Page, title: string, value: string) {
  await page.getByTitle(title).click();
  await page.keyboard.type(value);
  await page.keyboard.press("Enter");
}

describe("sales orders", () => {
  it("close with two payments and change, and open again when one is cancelled", async () => {
    const page = await system.signIn({ ...desktop, path: "/pedidos" });
    await newOrder(page);
    await add(page, "3*18,90$café da casa");
    await add(page, "1*78,30$queijo canastra");
    await shows(page, "Subtotal", "R$ 135,00");
    await change(page, "Alterar desconto", "13,50");
    await shows(page, "Total", "R$ 121,50");
    await page.keyboard.press("F2");
    for (const [form, amount] of [
      ["Cartão de débito", "60"],
      ["Dinheiro", "100"],
    ] as const) {
      await page.getByLabel(form).click();
      await page.keyboard.press("Control+a");
      await page.keyboard.type(amount);
    }
    await page.keyboard.press("F2");
    await page.getByText("Pedido Fechado!").waitFor();
    await page.getByRole("button", { name: "Não", exact: true }).click();
    await page.getByRole("tab", { name: /^Pagamentos/ }).click();
    await page
      .getByRole("row", { name: /Cartão de débito/ })
      .getByRole("button", { name: "Cancelar pagamento" })
      .click();
    await page.getByLabel(/^Motivo/).fill("Cartão trocado");
    await page.getByRole("button", { name: "Confirmar cancelamento" }).click();
    await shows(page, "Falta pagar", "R$ 60,00");
  });

  it("keep what several people do in them at once", async () => {
    const [ana, rui] = [
      await system.signIn({ ...desktop, path: "/pedidos" }),
      await system.signIn({ ...desktop, path: "/pedidos" }),
    ];
    await newOrder(ana);
    await add(ana, "café da casa");
    const number = (await ana.getByRole("heading", { name: /\d$/ }).innerText()).replace(/\D/g, "");
    await rui.getByLabel("Buscar na lista").fill(number);
    await rui.getByText(number, { exact: true }).first().click();
    await rui.getByRole("tab", { name: "Observações" }).click();
    await rui.getByRole("textbox", { name: "Observações" }).click();
    await rui.keyboard.type("Entregar cedo");
    // Her item reaches the page on which he is typing.
    await add(ana, "queijo canastra");
    await rui.getByRole("tab", { name: "Produtos 2" }).waitFor();
    assert.equal(await rui.getByRole("textbox", { name: "Observações" }).inputValue(), "Entregar cedo");
    await rui.keyboard.press("Control+s");
    await rui.getByText("Documento salvo").waitFor();
    await ana.getByRole("tab", { name: "Observações" }).click();
    await ana.waitForFunction(() =>
      [...document.querySelectorAll("textarea")].some(({ value }) => value === "Entregar cedo"),
    );
    await ana.getByRole("tab", { name: "Produtos 2" }).waitFor();
  });

  it("take a payment once, though its answer is lost", async () => {
    const page = await system.signIn({ ...desktop, path: "/pedidos" });
    await newOrder(page);
    await add(page, "café da casa");
    let lost = 0;
    await page.route("**/payments", async (route) => {
      if (lost++) return route.continue();
      await route.fetch();
      await route.abort("connectionreset");
    });
    await page.keyboard.press("F2");
    await page.getByLabel("Dinheiro").waitFor();
    await page.keyboard.press("F2");
    // It comes back with the sale, which ends without another try, and without a word of it.
    await page.getByRole("heading", { name: "Imprimir Pedido?" }).waitFor();
    await page.getByRole("button", { name: "Não", exact: true }).click();
    assert.equal(await page.getByRole("alertdialog").count(), 0);
    await page.getByRole("tab", { name: "Pagamentos 1" }).waitFor();
    assert.equal(lost, 1);
  });

  it("are released as a whole, and say who refused that and why", async () => {
    const owner = await system.signIn({ ...desktop, path: "/configuracoes" });
    await owner.getByRole("tab", { name: "Vendas" }).click();
    await owner.getByLabel("Baixar o preço além do limite exige liberação").check();
    await owner.getByLabel("Limite para baixar o preço (%)").fill("5");
    await owner.getByLabel("Pedir a liberação do desconto pelo pedido inteiro").check();
    await owner
      .getByRole("button", { name: /^Salvar/ })
      .first()
      .click();
    await owner.getByText("Configuração gravada com sucesso").waitFor();

    const seller = await system.signIn({ ...desktop, user: "bruno@serraazul.example", path: "/pedidos" });
    await newOrder(seller);
    await add(seller, "15$café da casa");
    const banner = seller.locator(".order-release");
    await banner.getByRole("button", { name: "Pedir liberação" }).click();
    await seller.getByRole("dialog").getByRole("button", { name: "Pedir liberação" }).click();
    await seller.getByText("Aguardando decisão").waitFor();

    await owner.goto(`${system.url}/liberacoes`);
    await owner
      .getByText(/^Pedido nº/i)
      .first()
      .click();
    await owner.getByLabel("Observação").fill("Faça a 18 reais");
    await owner.getByRole("button", { name: "Recusar", exact: true }).last().click();
    await seller.getByRole("dialog").getByRole("button", { name: "Fechar" }).last().click();
    await banner.getByText(/Liberação recusada/).waitFor();
    await banner.getByText(/Faça a 18 reais/).waitFor();
  });

  it("begin with the customer and go on with the items, also when they are opened again", async () => {
    const page = await system.signIn({ ...desktop, path: "/orcamentos" });
    const isIn = (selector: string) =>
      page.waitForFunction((place) => document.activeElement?.matches(place), selector);
    await isIn("[aria-label='Buscar na lista']");
    await page.keyboard.press("F2");
    await isIn(".order-head .lookup-input");
    await page.keyboard.press("Enter");
    await isIn(".item-entry__input");
    await add(page, "café da casa");
    await page.goto(`${system.url}/ordens-servico`);
    await page.getByRole("row").filter({ hasText: "PENDENTE" }).first().dblclick();
    await isIn(".item-entry__input");
  });
});
