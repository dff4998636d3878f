/*
 * Tries connections to outside providers, the assistant and the marketplace through the pages that
 * people use. The provider tests work against played providers: one test reads a valid key from
 * their page, another answers their consent window. Several steps click twice on purpose, to show
 * that an impatient user causes no second connection and no broken answer. Each test signs in on a
 * page of its own.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

describe("connections", () => {
  it("tells a wrong key beside its field, and makes one connection of all tries", async () => {
    const page = await system.signIn({ ...desktop, path: "/integracoes" });
    // The key is read in a second tab of the same context, which leaves the integrations page as
    // it is.
    const keys = await page.context().newPage();
    await keys.goto(new URL("/provedores", page.url()).href);
    const key = await keys.locator("tr", { hasText: "Anthropic" }).locator("code").innerText();
    await keys.close();

    await page.getByRole("button", { name: /Anthropic/ }).click();
    const field = page.getByRole("textbox", { name: "Chave de API" });
    await field.fill("errada");
    await field.fill("teste-anthropic-errada");
    // Two quick clicks with a wrong key, and later a third try with the right one, must together
    // leave a single connection, which the count at the end checks.
    await page.getByRole("button", { name: "Conectar", exact: true }).dblclick();
    await page.getByText("A chave não foi aceita.").waitFor();
    await field.fill(key);
    // The button now says "Salvar" because the refused try already made the connection. The right
    // key updates that one and tests it again.
    await page.getByRole("button", { name: "Salvar", exact: true }).click();
    await page.getByText("Integração atualizada e retestada com sucesso.").waitFor();

    await page.getByRole("button", { name: /Anthropic/ }).click();
    assert.equal(await page.locator(".accounts__row").count(), 1);
  });

  it("signs in at a provider whose page cuts the tie, and takes a refusal", async () => {
    const page = await system.signIn({ ...desktop, path: "/integracoes?busca=Slack" });
    await page.getByRole("button", { name: /Slack/ }).click();
    const enter = page.getByRole("button", { name: "Entrar em Slack" });
    const consent = async (answer: string) => {
      // The wait for the new window starts together with the click. If it began after the click, a
      // window that opens quickly would be missed.
      const [popup] = await Promise.all([page.context().waitForEvent("page"), enter.click()]);
      await popup.getByRole("button", { name: answer }).first().click();
    };
    // Refusing first shows that the same button can start over afterwards.
    await consent("Recusar");
    await page.getByText("A autorização foi recusada na página do provedor.").waitFor();
    await consent("Autorizar");
    await page.getByText("Integração conectada com sucesso.").waitFor();
    await page.getByText("Helena Prado").first().waitFor();
  });
});

describe("the assistant", () => {
  it("gives the figure of the start page, and writes a quote once it is told to", async () => {
    const page = await system.signIn({ ...desktop, path: "/" });
    const figure = await page.locator(".home-sales b").innerText();
    await page.getByRole("button", { name: "Assistente" }).click();
    await page.getByRole("button", { name: "Quanto vendi hoje?" }).click();
    await page
      .locator(".ai-answer strong", { hasText: figure.replace(/\s/g, " ").split(" ").at(-1)! })
      .first()
      .waitFor();

    const box = page.getByRole("textbox", { name: "Mensagem" });
    await box.fill("Faça um orçamento de 2 x café 30,00 para Letícia Alves Toledo");
    await box.press("Enter");
    // The quote is written only after this confirmation, and 2 x 30,00 must give 60,00.
    await page.getByRole("button", { name: "Confirmar" }).dblclick();
    await page.getByText(/Orçamento \d+ criado, no valor de R\$\s60,00/).waitFor();
  });
});

it("a copied ad is published as one of its own, with what was typed", async () => {
  const page = await system.signIn({ ...desktop, path: "/marketplace" });
  const ads = page.getByRole("row", { name: /^Colher de pau/ });
  await ads.first().dblclick();
  await page.getByRole("button", { name: "Copiar anúncio" }).click();
  await page.getByText("Anúncio copiado.").waitFor();
  await page.getByLabel("Título").fill("Colher de pau de jatobá, 30 cm");
  await page.getByRole("button", { name: "Publicar" }).click();
  await page.getByText("Anúncio publicado no canal.").waitFor();
  await page.goto(`${system.url}/mercado`);
  await page.getByText("Colher de pau de jatobá, 30 cm").waitFor();
  // This text lacks the ", 30 cm" of the new title, so it is another ad, still offered beside the
  // copy.
  await page.getByText("Colher de pau de jatobá Madeiras da Serra").waitFor();
});
