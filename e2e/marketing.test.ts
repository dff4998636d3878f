/*
 * Takes marketing work through the browser: a campaign from its audience to its figures, an e-mail
 * edited and saved by keyboard, and posts that are approved, published and taken down. Each test
 * signs in on the page it needs and relies on records that are already there, such as the list
 * "Leitores de teste". Several checks load a page anew before they count, because what is open
 * shows an older state.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, until, useSystem } from "./system.ts";

const system = useSystem();
const rows = (page: Page, text: string) => page.getByRole("row").filter({ hasText: text });

/**
 * For fields that search while one types: the text is filled in, then the first option containing
 * it is taken. The options are looked for on the whole page, not within the dialog.
 */
async function lookUp(page: Page, field: string, text: string) {
  await page.getByLabel(field, { exact: true }).fill(text);
  await page.getByRole("option", { name: text }).first().click();
}

describe("campaigns", () => {
  it("leads from the audience to the sending, once to each address, and tells who opened and clicked", async () => {
    const page = await system.signIn({ ...desktop, path: "/campanhas" });
    await page.getByRole("button", { name: "Nova campanha guiada" }).click();
    const wizard = page.getByRole("dialog", { name: "Nova campanha" });
    await wizard.getByLabel("Nome da campanha").fill("Leitores de dezembro");
    await lookUp(page, "Lista ou segmento", "Leitores de teste");
    await wizard.getByRole("button", { name: "Continuar" }).click();
    await lookUp(page, "Criativo", "Cestas de Natal");
    await wizard.getByLabel("Assunto").fill("Cestas para {{nome}}");
    await wizard.getByRole("button", { name: "Continuar" }).click();
    await wizard.getByRole("button", { name: "Continuar" }).click();
    await wizard.getByText("Mande a mensagem para você").waitFor();
    await wizard.getByRole("button", { name: "Continuar" }).click();
    await wizard.getByText("5 destinatários. 3 contatos ficam de fora").waitFor();
    // The double click must not start two sendings. One confirmation is answered, and the count at
    // the end of the test expects a single campaign of this name.
    await wizard.getByRole("button", { name: "Enviar agora" }).dblclick();
    await page.getByRole("alertdialog").getByRole("button", { name: "Enviar agora" }).click();
    await page.getByText("Enviada em").filter({ visible: true }).first().waitFor();
    // The readers take some seconds, and the list shows what it was when it was opened.
    const campaign = rows(page, "Leitores de dezembro");
    // The count is the answer: 0 while the figures are not there yet, 1 once the row matches. Of 5
    // recipients 3 opened, which is 60 %, and 1 clicked, which is 20 %. The s flag lets the dots
    // run across line breaks in the row's text.
    await until(async () => {
      await page.goto(`${system.url}/campanhas`);
      // count() does not wait, so the row has to be drawn before its figures are tested.
      await campaign.waitFor();
      return campaign.filter({ hasText: /5.*3.*60 %.*1.*20 %/s }).count();
    });
    assert.equal(await rows(page, "Leitores de dezembro").count(), 1);
  });
});

describe("creatives", () => {
  it("keeps the last words of an e-mail that is saved by a key", async () => {
    const page = await system.signIn({ ...desktop, path: "/criativos" });
    const open = () =>
      page
        .getByRole("link", { name: "Novidades da semana" })
        .or(page.getByRole("button", { name: "Novidades da semana" }))
        .first()
        .click();
    // A locator is looked up when it is used, so it can be named before the editor and its frame
    // exist.
    const greeting = page.frameLocator("iframe.gjs-frame").getByText("Olá, {{nome}}").first();
    await open();
    await greeting.dblclick();
    await page.keyboard.press("End");
    // Typed key by key and saved without leaving the text, so the editing is still going on when
    // Control+s arrives. A save that took only finished edits would lose these words.
    await page.keyboard.type(" Até sábado");
    await page.keyboard.press("Control+s");
    await page.getByText("Criativo salvo").waitFor();
    // The list is loaded afresh and the creative opened again, so the words found must come from
    // what was saved.
    await page.goto(`${system.url}/criativos`);
    await open();
    await page.frameLocator("iframe.gjs-frame").getByText("Até sábado").first().waitFor();
  });
});

describe("posts", () => {
  it("lets out only what was approved, on each network once, and takes one down", async () => {
    const page = await system.signIn({ ...desktop, path: "/posts" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Título (só a empresa vê)").fill("Café da serra");
    const caption = page.getByLabel("Legenda", { exact: true }).first();
    // The counter further down has to include the hashtags: 2190 letters and 14 more make 2204. Of
    // those 14, #cafe takes 5 and #serra 6, which leaves 3 for what parts them from the text and
    // each other.
    await caption.fill("a".repeat(2190));
    const tags = page.getByRole("combobox", { name: "Hashtags" });
    for (const tag of ["cafe", "serra"]) {
      await tags.fill(tag);
      await tags.press("Enter");
    }
    await page.getByRole("tab", { name: /Distribuição/ }).click();
    for (const network of ["Facebook", "LinkedIn"]) {
      await page.getByRole("button", { name: new RegExp(`^${network}`) }).click();
      const account = page.locator(".sp__accounts button").first();
      // isVisible() answers at once without waiting, so an account is clicked only where the
      // choice already shows.
      if (await account.isVisible()) await account.click();
    }
    await page.getByRole("tab", { name: "Conteúdo" }).click();
    await page.getByText("2204/3000").waitFor();
    await caption.fill("O café da serra chegou.");
    await page.keyboard.press("Control+s");
    await page.getByText("Post salvo").waitFor();
    await page.getByRole("tab", { name: /Distribuição/ }).click();
    // Publishing is tried before the approval on purpose, and the refusal has to be dismissed
    // before the page can be used again.
    await page.getByRole("button", { name: "Publicar agora" }).first().click();
    await page.getByText("O post ainda não foi aprovado").waitFor();
    await page.getByRole("button", { name: "OK", exact: true }).click();
    await page.getByRole("button", { name: "Aprovar", exact: true }).click();
    await page.getByText("aprovado(s).").waitFor();
    await page.getByRole("button", { name: "Publicar agora" }).first().click();
    await page.getByText("Publicação iniciada em todas as redes!").waitFor();

    const networks = await system.open("/redes");
    const shown = networks.locator("article").filter({ hasText: "O café da serra chegou." });
    // One article for Facebook and one for LinkedIn. A third would mean that a network got the
    // post twice, or that the refused attempt went out after all.
    assert.equal(await shown.count(), 2);
    await page.getByRole("button", { name: "Despublicar" }).first().click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Despublicar" }).click();
    await page.getByText(/Post apagado do/).waitFor();
    // The networks page was drawn before the post was taken down, so it is reloaded. The same
    // locator then counts anew: 2 - 1 = 1.
    await networks.reload();
    assert.equal(await shown.count(), 1);
  });

  it("is approved on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/posts" });
    // The cards are drawn anew once everything is there.
    await page.waitForLoadState("networkidle");
    await page.getByText("Clube do queijo").first().tap();
    await page
      .getByRole("toolbar", { name: "Comandos do registro" })
      .getByRole("button", { name: "Aprovar", exact: true })
      .tap();
    await page.getByText("aprovado(s).").waitFor();
    // A document wider than the viewport would make the phone scroll sideways.
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
  });
});
