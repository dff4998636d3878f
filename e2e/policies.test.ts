/*
 * Sells goods, takes them back and sets up a discount, to check the rules a sale is bound to. Both
 * tests enter items through the same quick entry, where quantity, price and product are typed in
 * one line, such as "3*18,90$café da casa". The first test is one long story: three pieces are
 * sold, two come back with a receipt and the third without, so each step needs what the one before
 * has left. The second creates a rule and then starts an order to see it applied.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

const entry = (page: Page) => page.getByRole("combobox", { name: /^Produto/ });

/**
 * Types key by key, so that the suggestions open as they do for a person. One Enter takes the
 * first suggestion, the next one adds the item. It returns when the entry is empty and nothing
 * waits in its queue, so a following key such as F2 does not come too early.
 */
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

async function begin(page: Page, customer: string) {
  await page
    .getByRole("button", { name: /^Incluir/ })
    .first()
    .click();
  await page.getByRole("combobox", { name: "Cliente" }).fill(customer);
  await page.getByRole("option").first().click();
}

describe("sales policies", () => {
  it("take goods back once, also when the answer is lost, and give one credit letter", async () => {
    const page = await system.signIn({ ...desktop, path: "/pedidos" });
    await begin(page, "Adriana");
    await add(page, "3*18,90$café da casa");
    await page.keyboard.press("F2");
    await page.getByLabel("Cartão de débito").click();
    await page.keyboard.press("F2");
    await page.getByText("Pedido Fechado!").waitFor();
    await page.getByRole("button", { name: "Não", exact: true }).click();

    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Gerar devolução", { exact: true }).click();
    await page.getByLabel(/^Devolver de Café/).fill("2");
    await page.keyboard.press("Tab");
    // A double click on purpose: the impatient second press must not make a second return.
    await page.getByRole("button", { name: "Gerar devolução", exact: true }).dblclick();
    await page.getByRole("button", { name: "Finalizar", exact: true }).click();
    // Whoever gives a letter is not told to refund the card as well.
    const asPaid = page.getByRole("list", { name: 'Só se escolher "Devolver como pagou":' });
    // Two of the three pieces at 18,90 make 37,80.
    await asPaid.getByText("Estorne R$ 37,80 na maquininha: Cartão de débito.").waitFor();
    let calls = 0;
    // The first call reaches the server and is carried out there, but its answer is thrown away,
    // so the page believes that it failed. The next call goes through untouched and meets a return
    // that is already finished.
    await page.route("**/finaliza", async (route) => {
      if (calls++) return route.continue();
      await route.fetch();
      return route.abort();
    });
    await page.getByRole("button", { name: "Finalizar com carta" }).click();
    await page.getByRole("button", { name: "OK", exact: true }).click();
    await page.getByRole("button", { name: "Finalizar com carta" }).click();
    await page.getByRole("button", { name: /^Carta de crédito nº/ }).click();
    await page.getByText("de R$ 37,80 · Com saldo").waitFor();
    // Two calls, yet one letter of 37,80: repeating the step must not give the customer her money
    // twice.
    assert.equal(calls, 2);

    // She brings the third without its receipt: it comes back by the same sale.
    await page.goto(`${system.url}/devolucoes`);
    await begin(page, "Adriana");
    await add(page, "café da casa");
    await page.getByText("por R$ 18,90 cada").waitFor();
    // Without a sale behind it the return cannot be finished. The button that names the order ties
    // the piece to it, at the price paid then and not at one typed in.
    assert.ok(await page.getByRole("button", { name: "Finalizar", exact: true }).isDisabled());
    await page.getByRole("button", { name: "Devolver por este pedido" }).click();
    await page.locator(".return-head").getByText("R$ 18,90").waitFor();
    await page.getByRole("button", { name: "Finalizar", exact: true }).click();
    await page.getByRole("button", { name: "Finalizar com carta" }).click();
    await page.getByText(/Devolução finalizada. O valor está na carta de crédito nº/).waitFor();
  });

  it("show what a discount rule will do while it is typed, and apply it", async () => {
    const page = await system.signIn({ ...desktop, path: "/descontos" });
    await page
      .getByRole("button", { name: /^Incluir/ })
      .first()
      .click();
    await page.getByLabel("Nome", { exact: false }).first().fill("Semana do cliente");
    await page.getByLabel("Desconto (%)").fill("10");
    // Leaving the field completes "24" to 24:00, the end of the day. The summary must show this
    // before the rule is saved.
    await page.getByLabel("Até as").fill("24");
    await page.keyboard.press("Tab");
    await page.locator(".rule-summary").getByText("Permanente, todos os dias, 00:00 às 24:00").waitFor();
    await page.getByRole("button", { name: "Salvar" }).click();
    // The button to edit appears once the rule is saved, and only then may the test leave the
    // page.
    await page.getByRole("button", { name: "Editar" }).waitFor();
    await page.goto(`${system.url}/pedidos`);
    await page
      .getByRole("button", { name: /^Incluir/ })
      .first()
      .click();
    await add(page, "2*32,90$café da casa");
    // 2 × 32,90 = 65,80, and 10% of that is 6,58.
    await page.getByText("Semana do cliente: R$ 6,58").waitFor();
  });
});
