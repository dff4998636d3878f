/*
 * Works through the register of people in a real browser: a company taken in by its CNPJ, a large
 * import and an export, a custom field, a contact confirmed by code, a dependent taken away and
 * the layout on a phone. Small helpers find rows, open tabs, search and use the options menu; the
 * tests chain them and wait for the list or a message before the next step. The tests share one
 * system, so what one of them saves stays in the list for those that follow. They also lean on
 * people of the sample data, such as the several called Adriana.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();
const people = { ...desktop, path: "/pessoas" };

/**
 * Matches any row that contains the text, in upper or lower case, so it can find several. Callers
 * add first or last, or search first, where one row is needed.
 */
const row = (page: Page, text: string) => page.getByRole("row").filter({ hasText: text });
const openTab = (page: Page, name: RegExp) =>
  page.getByRole("tablist", { name: "Cadastro da pessoa" }).getByRole("tab", { name }).click();

/**
 * The list is searched on Enter, and this does not wait for the result. Callers wait for a row
 * that must appear or go away.
 */
async function search(page: Page, text: string) {
  await page.getByLabel("Buscar na lista").fill(text);
  await page.keyboard.press("Enter");
}
async function choose(page: Page, option: string) {
  await page.getByRole("button", { name: /^Opções/ }).click();
  await page.getByRole("menuitem", { name: option }).click();
}

describe("people", () => {
  it("takes in a company by its CNPJ, with the keyboard alone", async () => {
    const page = await system.signIn(people);
    // The list must be there before F2 is pressed, as a key pressed too early would find nobody
    // listening.
    await row(page, "Adriana").first().waitFor();
    await page.keyboard.press("F2");
    await page.getByRole("heading", { name: "Incluir Pessoa" }).waitFor();
    // Typed to whatever has the focus, without a click, so this also proves that the new form
    // starts in the CNPJ field.
    await page.keyboard.type("11222333000181");
    // The name is the value of a field and not text in the page, so a text locator would not find
    // it. No button was pressed: the complete number is enough to fetch it.
    await page.waitForFunction(() =>
      [...document.querySelectorAll("input")].some(({ value }) => value === "OFICINA DOIS IRMAOS LTDA"),
    );
    await page.keyboard.press("Control+s");
    await page.getByText("Registro salvo com sucesso!").waitFor();
    await page.reload();
    // Searched with its punctuation, though it was typed as bare digits: both ways must find the
    // same company.
    await search(page, "11.222.333/0001-81");
    await row(page, "OFICINA DOIS IRMAOS").getByText("OFICINA DOIS IRMAOS LTDA").click();
    await page.getByRole("heading", { name: "OFICINA DOIS IRMAOS LTDA" }).waitFor();
    // None of these was typed. They came with the CNPJ, and after the reload they prove to be
    // saved as well.
    for (const [name, value] of [
      ["Telefone", "(41) 3322-4400"],
      ["CEP", "80020-310"],
      ["Inscrição estadual", "9012345744"],
    ] as const) {
      assert.equal(await page.getByRole("textbox", { name, exact: true }).inputValue(), value);
    }

    // A registration that is typed in full is saved, with or without a press on "Incluir".
    await openTab(page, /^IE por estado/);
    // Keeps the search within the tab, as "Inscrição estadual" is also the name of the field read
    // above.
    const registrations = page.getByRole("tabpanel", { name: /^IE por estado/ });
    await registrations.getByRole("combobox", { name: "UF" }).click();
    await page.getByRole("option", { name: "SP" }).click();
    await registrations.getByRole("textbox", { name: "Inscrição estadual" }).fill("110042490114");
    await page.keyboard.press("Control+s");
    await page.getByText("Registro salvo com sucesso!").waitFor();
    await registrations.getByRole("button", { name: "SP 110042490114" }).waitFor();

    // The same company a second time: the form says who has it.
    await page.keyboard.press("F2");
    await page.getByRole("textbox", { name: "CPF/CNPJ" }).fill("11222333000181");
    await page.getByText("já está no cadastro de").waitFor();
  });

  it("imports a file with mistakes, says which, and exports what the list finds", async () => {
    const page = await system.signIn(people);
    // Long enough to see that something is going on.
    await page.route("**/pessoas/import", (route) => setTimeout(() => route.continue(), 700));
    // One line in every hundred lacks its name, those with index 7, 107 and so on: 50 of 5,000,
    // which leaves 4,950 to import. The index is also added to the phone number, so no two lines
    // share one.
    const lines = Array.from(
      { length: 5000 },
      (_, index) => `${index % 100 === 7 ? "" : `Ana Importada ${index}`};319${80000000 + index};Azul`,
    );
    const file = {
      name: "clientes.csv",
      mimeType: "text/csv",
      buffer: Buffer.from(["Nome;Celular;Rota", ...lines].join("\n")),
    };
    // The same file goes in twice. The second time nothing may be added or changed, and the faulty
    // lines are reported again.
    for (const result of [
      "4.950 linhas incluídas, 50 com erro.",
      "0 linhas incluídas, 4.950 já estavam no cadastro e ficaram como estavam, 50 com erro.",
    ]) {
      await choose(page, "Importar pessoas");
      await page.getByRole("dialog").locator("input[type=file]").setInputFiles(file);
      await page.getByText("5.000 linhas").waitFor();
      await page.getByRole("button", { name: "Importar 4.950 linhas" }).click();
      // This step of the progress can be seen only because the route above holds each request back
      // for 700 ms. The result then gets a longer limit of its own.
      await page.getByText("500 de 4.950 linhas").waitFor();
      await page.getByText(result, { exact: true }).waitFor({ timeout: 60_000 });
      await page.getByText("Linha 9 Falta preencher Nome.").waitFor();
      await page.getByRole("dialog").getByRole("button", { name: "Fechar" }).last().click();
    }

    await search(page, "Importada 4999");
    await row(page, "Importada 4999").waitFor();
    // The export takes what the list finds, so the list has to be narrowed down before it starts.
    // Adriana's absence shows that the search has taken effect.
    await row(page, "Adriana").first().waitFor({ state: "detached" });
    await choose(page, "Exportar pessoas");
    await page.getByRole("combobox", { name: "Formato" }).click();
    await page.getByRole("option", { name: /csv/ }).click();
    // Waits and clicks together, so that the download cannot start before somebody listens.
    const [download] = await Promise.all([
      page.waitForEvent("download"),
      page.getByRole("button", { name: "Exportar", exact: true }).click(),
    ]);
    const text = await readFile(await download.path(), "utf8");
    // The heading and one person. Had the search been ignored, there would be thousands of lines.
    assert.equal(text.trim().split("\r\n").length, 2);
    assert.match(text, /Ana Importada 4999;.*31980004999/);
  });

  it("shows a field that the company adds in the form and in the filters", async () => {
    const page = await system.signIn({ ...desktop, path: "/campos-personalizados" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByRole("textbox", { name: "Nome do campo" }).fill("Rota de entrega");
    await page.keyboard.press("Control+s");
    await page.getByText("Registro salvo com sucesso!").waitFor();

    await page.goto(`${system.url}/pessoas`);
    await search(page, "Adriana Barros");
    await row(page, "Adriana Barros").getByText("Adriana Barros Alves").click();
    await page.getByRole("textbox", { name: "Rota de entrega" }).click();
    await page.keyboard.type("Savassi");
    await page.keyboard.press("Control+s");
    await page.getByText("Registro salvo com sucesso!").waitFor();
    // Closes the form, so that the keys and clicks below reach the list again.
    await page.keyboard.press("Escape");

    // Clears the search for one person. Otherwise Adriana Guimarães would be missing anyway, and
    // the filter would prove nothing.
    await search(page, "");
    await page.getByRole("button", { name: "Filtro", exact: true }).click();
    await page.getByRole("dialog", { name: "Filtrar por" }).getByRole("button", { name: "Rota de entrega" }).click();
    // Saved as "Savassi" and looked for in lower case: the filter must not mind.
    await page.getByRole("textbox", { name: "Rota de entrega" }).fill("savassi");
    await page.keyboard.press("Enter");
    await row(page, "Adriana Guimarães").waitFor({ state: "detached" });
    await row(page, "Adriana Barros").waitFor();
  });

  it("confirms a contact by the code that he received", async () => {
    const page = await system.signIn(people);
    await search(page, "Empório Girassol");
    await row(page, "Empório Girassol").getByText("Girassol").first().click();
    await openTab(page, /^Contatos/);
    await row(page, "contato@").dblclick();
    const contact = page.getByRole("dialog");
    await contact.getByRole("button", { name: "Enviar código" }).last().click();
    const code = page.getByRole("textbox", { name: "Código recebido" });
    // The field for the code appears after the sending, so the outbox is read only then.
    await code.waitFor();
    const mails = await (await fetch(`${system.url}/caixa-de-saida`)).text();
    // Takes the first six-digit code on the outbox page, so the mail just sent has to come before
    // older ones with a code.
    await code.fill(/class="code">(\d{6})/.exec(mails)![1]!);
    await page.keyboard.press("Enter");
    await contact.getByText(/^Confirmado em/).waitFor();
    await page.keyboard.press("Escape");
    await row(page, "✓ E-mail").waitFor();
  });

  it("saves a person when a dependent is taken away", async () => {
    const page = await system.signIn(people);
    await search(page, "Adriana Macedo");
    await row(page, "Adriana Macedo").getByText("Adriana Macedo Almeida").click();
    await openTab(page, /^Dependentes/);
    await page
      .getByRole("tabpanel", { name: /^Dependentes/ })
      .getByRole("button", { name: "Incluir" })
      .click();
    await page.getByRole("combobox", { name: "Dependente" }).fill("Alice Mendes");
    await page.getByRole("option", { name: /Alice Mendes/ }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Salvar" }).click();
    // Lets the first save finish. The listener below waits for the same kind of request and could
    // otherwise catch the answer that still contains the dependent.
    await page.getByText("Registro salvo com sucesso!").waitFor();
    const dependent = row(page, "Alice Mendes").last();
    // Selects the row, which is what "Excluir" acts on.
    await dependent.click();
    const saved = page.waitForResponse(
      (response) => response.url().endsWith("/api/pessoas") && response.request().method() === "PUT",
    );
    await page
      .getByRole("tabpanel", { name: /^Dependentes/ })
      .getByRole("button", { name: "Excluir" })
      .click();
    await page.getByRole("button", { name: "Sim" }).click();
    // Nobody pressed save after the removal, so the request must come from the removal itself. It
    // has to carry an empty list, as leaving the field out would not say that the last one is
    // gone.
    assert.deepEqual((await (await saved).json()).person.dependents, []);
  });

  it("fits a phone on every tab", async () => {
    const page = await system.signIn({ ...phone, path: "/pessoas" });
    // On a phone the list offers people as buttons and not as table rows, so the row helper is of
    // no use here.
    await page.getByRole("button", { name: /Adriana Barros/ }).tap();
    for (const tab of await page.getByRole("tablist", { name: "Cadastro da pessoa" }).getByRole("tab").all()) {
      await tab.tap();
      // The document grows wider than the screen as soon as something stands out, even if it
      // cannot be seen without scrolling sideways.
      const width = await page.evaluate(() => document.documentElement.scrollWidth);
      assert.ok(width <= phone.viewport.width, `nothing stands out of "${await tab.textContent()}"`);
    }
  });
});
