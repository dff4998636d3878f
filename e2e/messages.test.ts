/*
 * Follows messages through the browser, from the templates they are written with, over sending to
 * one person or a list, to the dashboard that counts them. The tests act as a user on a desktop or
 * phone and judge by what the page shows, with rows finding list entries by their text and choose
 * picking from drop-down fields. They need templates, a contact list and earlier messages to be
 * there already. Where a number is read without waiting, the step before it waits until the page
 * has settled.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();
const rows = (page: Page, text: string) => page.getByRole("row").filter({ hasText: text });

/**
 * For fields that open on a click, where nothing is typed. A string matches part of the option's
 * name, so a pattern serves where the name holds more than is known.
 */
async function choose(page: Page, field: string, option: string | RegExp) {
  await page.getByLabel(field, { exact: true }).click();
  await page.getByRole("option", { name: option }).click();
}

describe("message templates", () => {
  it("turns the system's text into the company's own, with variables and a preview that follows the typing", async () => {
    const page = await system.signIn({ ...desktop, path: "/modelos-mensagem" });
    await page.getByLabel("Buscar na lista").fill("pedido confirmado");
    await page.keyboard.press("Enter");
    // Other channels may have a template of the same name, so the row is narrowed down to the SMS
    // one that is in use.
    await rows(page, "Pedido confirmado")
      .filter({ hasText: /SMS.*em uso/ })
      .dblclick();
    const text = page.getByLabel("Texto", { exact: true });
    await text.click();
    // The space at the end parts the words from the variable, which is inserted after them. The
    // preview puts a sample number, 1284, in its place.
    await text.fill("Recebemos o pedido ");
    await page.getByRole("button", { name: "Variável" }).click();
    await page.getByRole("menuitem", { name: /Número do pedido/ }).click();
    await page.getByRole("region", { name: "Como vai chegar" }).getByText("Recebemos o pedido 1284").waitFor();
    await page.keyboard.press("Control+s");
    await page.getByText("Registro salvo com sucesso!").waitFor();
    await page.getByRole("button", { name: "Voltar" }).click();
    // Saving leaves two rows: the company's own text, now in use, and the system's, which stays in
    // the list. The $ in the second pattern makes sure that the system's is no longer marked as in
    // use.
    await rows(page, "Pedido confirmado")
      .filter({ hasText: /SMS.*Personalizado \(em uso\)/ })
      .waitFor();
    await rows(page, "Pedido confirmado")
      .filter({ hasText: /SMS.*Padrão do sistema$/ })
      .waitFor();
  });

  it("formats an e-mail, runs nothing that stands in it, and sends a test", async () => {
    const page = await system.signIn({ ...desktop, path: "/modelos-mensagem" });
    await rows(page, "Pedido a caminho").dblclick();
    await page.getByRole("button", { name: "Editar" }).click();
    const editor = page.getByRole("textbox", { name: "Texto", exact: true });
    await editor.click();
    // The cursor goes to the end first, so that the bold text follows what is there. Control+b
    // with nothing selected applies to what is typed next, and the preview must show it as strong.
    await page.keyboard.press("Control+End");
    await page.keyboard.press("Control+b");
    await page.keyboard.type(" Até já");
    const mail = page.frameLocator('iframe[title="Corpo do e-mail"]');
    await mail.locator("strong", { hasText: "Até já" }).waitFor();

    await page.getByRole("button", { name: "Código HTML" }).click();
    const code = page.getByRole("textbox", { name: "Texto", exact: true });
    // Two ways to run code: the handler of an image that cannot load, and a script element. Either
    // would change the title of the page around the preview. The table cell with "Oferta" has to
    // survive the removal.
    await code.fill(
      `<table><tr><td><img src="x" onerror="parent.document.title='visto'"><script>parent.document.title='visto'</script>Oferta</td></tr></table>`,
    );
    // The new text must have reached the preview before anything is counted, as a count of 0 would
    // also hold for the old one.
    await mail.locator("td", { hasText: "Oferta" }).waitFor();
    assert.equal(await mail.locator("script, [onerror]").count(), 0);
    assert.notEqual(await page.title(), "visto");

    await page.getByRole("button", { name: "Testar" }).click();
    const dialog = page.getByRole("dialog", { name: "Testar modelo" });
    await dialog.getByLabel("E-mail").fill("ana@");
    await dialog.getByRole("button", { name: "Enviar teste" }).click();
    await dialog.getByText("Este e-mail não existe.").waitFor();
    await dialog.getByLabel("E-mail").fill("ana@exemplo.com.br");
    await dialog.getByRole("button", { name: "Enviar teste" }).click();
    await dialog.getByText("Teste enviado para ana@exemplo.com.br.").waitFor();
  });
});

describe("sending", () => {
  it("writes to one person, follows the message and notes something on it", async () => {
    const page = await system.signIn({ ...desktop, path: "/mensagens" });
    await page.getByRole("button", { name: "Nova mensagem" }).click();
    const dialog = page.getByRole("dialog", { name: "Nova mensagem" });
    // Sent while still empty, to see the required field named. The dialog stays open and is then
    // filled in.
    await dialog.getByRole("button", { name: "Enviar" }).click();
    await dialog.getByText("O campo Telefone é obrigatório").waitFor();
    await dialog.getByLabel("Para").fill("Dona Zica");
    await dialog.getByLabel("Telefone").fill("31988887777");
    await dialog.getByLabel("Texto da mensagem").fill("O queijo chegou.");
    // The greeting is not part of the text typed above. It shows that the name from "Para" is
    // already worked into the message.
    await dialog.getByText("Olá, Dona Zica!").waitFor();
    await dialog.getByRole("button", { name: "Enviar" }).click();
    await page.getByText("Mensagem enviada para Dona Zica.").waitFor();
    // The queue has to be seen before the message moves on. After that any of three states will
    // do, since it may already have got past the first when the page is looked at.
    await rows(page, "O queijo chegou.").getByText("Na fila").waitFor();
    await rows(page, "O queijo chegou.")
      .getByText(/Enviada|Entregue|Lida/)
      .waitFor();

    await rows(page, "O queijo chegou.").dblclick();
    await page.getByText("(31) 98888-7777").waitFor();
    await page.getByLabel("Nova interação").fill("Ela vem buscar no sábado.");
    await page.getByRole("button", { name: "Adicionar" }).click();
    await page.getByText("Interação adicionada com sucesso").waitFor();
    await page.getByRole("listitem").filter({ hasText: "Ela vem buscar no sábado." }).waitFor();
    // The field is emptied once the note is stored, so another click does not add the same note
    // again.
    assert.equal(await page.getByLabel("Nova interação").inputValue(), "");
  });

  it("sends to a list without one of its contacts, after asking", async () => {
    const page = await system.signIn({ ...desktop, path: "/mensagens" });
    await page.getByRole("button", { name: "Envio rápido" }).click();
    const dialog = page.getByRole("dialog", { name: "Envio rápido" });
    await choose(page, "Canal", "E-mail");
    await choose(page, "Lista ou segmento", /Clube do queijo/);
    // All 12 contacts are chosen but only 8 can be reached by e-mail. Adriana is one of those, so
    // without her 8 - 1 = 7 remain, in the question as in the list at the end.
    await dialog.getByText("12 de 12 contatos, 8 com e-mail").waitFor();
    await dialog.getByRole("checkbox", { name: "Adriana Barros Alves" }).uncheck();
    await dialog.getByLabel("Mensagem", { exact: true }).fill("Oi, {{nome}}! Chegou a cesta.");
    // The missing subject stops the sending, and the dialog keeps its choices, so only the subject
    // has to be added.
    await dialog.getByRole("button", { name: "Enviar agora" }).click();
    await page.getByText("Informe o assunto do e-mail.").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await dialog.getByLabel("Assunto").fill("A cesta do mês");
    await dialog.getByRole("button", { name: "Enviar agora" }).click();
    await page.getByText("Enviar agora para 7 destinatário(s) por E-mail?").waitFor();
    await page.getByRole("button", { name: "Enviar", exact: true }).click();
    await page.getByText("criada e disparo iniciado.").waitFor();
    await rows(page, "A cesta do mês").first().waitFor();
    assert.equal(await rows(page, "A cesta do mês").count(), 7);
  });
});

describe("dashboard", () => {
  it("never shows the figures of a period that is no longer chosen", async () => {
    const page = await system.signIn({ ...desktop, path: "/mensagens/painel" });
    const total = page.locator(".kpi-card", { hasText: "Enviadas" }).locator(".kpi-card__value");
    // Picks a period and reads the total once no card is busy. The cards have to turn busy as soon
    // as the button is clicked, because the wait ends at once where none is.
    const figure = async (period: string) => {
      await page.getByRole("button", { name: period }).click();
      await page.locator(".kpi-card[aria-busy=true]").first().waitFor({ state: "detached" });
      return Number(await total.innerText());
    };
    const [week, quarter] = [await figure("Últimos 7 dias"), await figure("Últimos 90 dias")];
    // Some messages leave the queue meanwhile, so the week's own figure may grow a little.
    const isOfTheWeek = (sent: number) => sent >= week && sent < (week + quarter) / 2;
    assert.ok(week < quarter / 2, `${week} in a week, ${quarter} in a quarter`);

    let calls = 0;
    await page.route("**/api/messages/list", async (route) => {
      // Only the first request is held back for a second. Those after it go straight on, so the
      // answer for the period chosen later can overtake the earlier one.
      if (++calls === 1) await new Promise((resolve) => setTimeout(resolve, 1000));
      await route.continue();
    });
    await page.getByRole("button", { name: "Últimos 90 dias" }).click();
    const late = page.waitForResponse("**/api/messages/list");
    assert.ok(isOfTheWeek(await figure("Últimos 7 dias")));
    await (await late).finished();
    // What it brings is drawn by then.
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 100))));
    assert.ok(isOfTheWeek(Number(await total.innerText())));
  });

  it("fits a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/mensagens/painel" });
    await page.getByText("Mais recentes").waitFor();
    for (const path of ["/mensagens/painel", "/mensagens", "/modelos-mensagem"]) {
      await page.goto(system.url + path);
      // The width is measured once the requests have ended, since rows that arrive late could
      // still widen the page.
      await page.waitForLoadState("networkidle");
      const width = await page.evaluate(() => document.documentElement.scrollWidth);
      assert.ok(width <= phone.viewport.width, `nothing stands out of ${path}`);
    }
  });
});
