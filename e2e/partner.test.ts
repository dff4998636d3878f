/*
 * Drives a real browser through the accountants' portal and the company settings that let an
 * accountant in, then through benefit agreements and the settings of the customers' portal. Tests
 * that need both sides keep a page open for each, act on one and wait for the effect on the other.
 * They share one running system and its data, so order counts: the second accountant test signs in
 * with the account that the first one creates, and asks for the access that the first one gave and
 * took back. Most steps end by waiting for visible text, which is also the check, since a wait
 * that is not met fails the test.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { desktop, password, phone, useSystem } from "./system.ts";

const system = useSystem();
const accountant = { email: "nara@pirescontabil.example", password: "Contadora-1" };

/**
 * Opens a page of its own for an accountant and returns it signed in. The wait for the overview
 * heading is what proves the sign-in: a refused password ends here in a timeout and not somewhere
 * later in the test.
 */
async function enter(email: string, secret: string, options = desktop) {
  const page = await system.open("/parceiro", options);
  await page.getByLabel("E-mail").fill(email);
  await page.getByLabel("Senha").fill(secret);
  await page.getByRole("button", { name: "Entrar" }).click();
  await page.getByRole("heading", { name: /Visão geral/ }).waitFor();
  return page;
}

describe("accountants", () => {
  it("a company changes its accountant: the new one gets in by her invitation, the former one is out at his next click", async () => {
    // His page is opened before the change and is not reloaded, so that it still shows the company
    // when his access ends.
    const former = await enter("otavio@rezendecontabil.example", password);
    await former.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();

    const company = await system.signIn({ ...desktop, path: "/configuracoes?aba=fiscal" });
    const card = company.locator(".partner-card");
    await card.getByText("acompanha a empresa desde").waitFor();
    // Narrows the search to the settings group under the exact heading "Contador". A locator that
    // matches several fields throws on fill, so a label as common as "E-mail" needs a smaller
    // place to look in.
    const contador = company
      .locator(".settings-group")
      .filter({ has: company.getByRole("heading", { name: "Contador", exact: true }) });
    await contador.getByLabel("E-mail", { exact: true }).fill(accountant.email);
    await card.getByRole("button", { name: "Convidar" }).click();
    // Replacing an accountant takes a second yes: the company is told that the former one loses
    // access, and the invitation goes out after "Salvar assim mesmo".
    await company.getByText("perde o acesso").waitFor();
    await company.getByRole("button", { name: "Salvar assim mesmo" }).click();
    await card.getByText(`Convite enviado para ${accountant.email}`).waitFor();

    await former.getByRole("button", { name: "Atualizar" }).click();
    // The lost company has to go first, then the other client has to be there. In this order the
    // second wait also shows that the refreshed list has not simply become empty.
    await former.getByRole("row", { name: /Empório Serra Azul/ }).waitFor({ state: "detached" });
    await former.getByRole("row", { name: /Ótica Horizonte/ }).waitFor();

    const outbox = await system.open("/caixa-de-saida");
    // The invitation link is read from the outbox page, since no mail leaves the system. The first
    // match is taken, so the newest invitation must not stand below another one.
    const path = await outbox.locator('a.action[href^="/parceiro/convite/"]').first().getAttribute("href");
    const page = await system.open(path!, phone);
    await page.getByRole("heading", { name: "Empório Serra Azul convida você" }).waitFor();
    await page.getByRole("button", { name: "Continuar" }).click();
    await page.getByLabel("Nome", { exact: true }).fill("Nara Pires");
    // Ten lower-case letters: long, but without a capital and a digit, so it is the mix of
    // characters that gets refused. The password filled in afterwards has all three kinds.
    await page.getByLabel("Senha").fill("fracafraca");
    await page.getByRole("button", { name: "Criar conta e aceitar" }).click();
    await page.getByText("letra maiúscula, minúscula e número.").last().waitFor();
    await page.getByLabel("Senha").fill(accountant.password);
    await page.getByRole("button", { name: "Criar conta e aceitar" }).click();
    await page.getByRole("button", { name: "Ver meus clientes" }).click();
    await page.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();
    // A count is taken at once, without waiting. It means something only because the row above has
    // already appeared, so the list is loaded.
    assert.equal(await page.getByRole("row", { name: /Ótica Horizonte/ }).count(), 0);

    // The listener is set up before the click, as a download that starts earlier would be missed.
    const download = page.waitForEvent("download");
    await page.getByRole("button", { name: "XMLs" }).click();
    assert.match((await download).suggestedFilename(), /^xmls_.*\.zip$/);

    // The company takes it back.
    await company.reload();
    // The card is a locator, looked up again at each use, so it still works after the reload.
    await card.getByRole("button", { name: "Revogar" }).click();
    await company.getByText("deixa de ver as notas").waitFor();
    // The button on the card and the one that confirms bear the same name. The later one in the
    // page is the confirmation.
    await company.getByRole("button", { name: "Revogar" }).last().click();
    await card.getByText("ainda não acompanha").waitFor();
    // This was her one client, so losing it must lead to the text for an empty list.
    await page.getByRole("button", { name: "Atualizar" }).click();
    await page.getByText("Nenhuma empresa ainda").waitFor();
  });

  it("an accountant asks a company, which says yes to what it sees", async () => {
    // Works only after the test above, which created this account with this password and left it
    // without a client.
    const page = await enter(accountant.email, accountant.password);
    await page.getByRole("link", { name: "Convites", exact: true }).click();
    await page.getByRole("button", { name: "Pedir a uma empresa" }).click();
    const dialog = page.getByRole("dialog");
    await dialog.getByLabel("Nome da empresa").fill("Empório Serra Azul");
    await dialog.getByLabel("CNPJ ou CPF").fill("12.345.678/0001-95");
    await dialog.getByLabel("E-mail da empresa").fill("contato@serraazul.example");
    await dialog.getByRole("button", { name: "Enviar pedido" }).click();
    await dialog.getByText("Pedido enviado para contato@serraazul.example").waitFor();
    await dialog.getByRole("button", { name: "Fechar" }).click();
    await page.getByText("Aguarda a empresa").waitFor();

    const company = await system.signIn({ ...desktop, path: "/configuracoes?aba=fiscal" });
    const card = company.locator(".partner-card");
    // The request shows on the same card that held the invitation, this time with the company as
    // the one who answers.
    await card.getByText("pede para acompanhar a empresa").waitFor();
    await card.getByRole("button", { name: "Dar acesso" }).click();
    await card.getByText("Nara Pires acompanha a empresa desde").waitFor();

    await page.getByRole("link", { name: "Visão geral" }).click();
    await page.getByRole("button", { name: "Atualizar" }).click();
    await page.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();
  });
});

it("an accountant whose session has ended signs in again, and gets where he was going", async () => {
  const page = await enter("otavio@rezendecontabil.example", password);
  // Ends the session on the server from within the page, where its token can be read. The token
  // stays in the session storage, so the page still takes itself for signed in until the next
  // request is refused.
  await page.evaluate(() =>
    fetch("/api/parceiro/sair", {
      method: "POST",
      headers: { "Parceiro-Token": sessionStorage.getItem("parceiro_token")!, "content-type": "application/json" },
      body: "{}",
    }),
  );
  await page.getByRole("link", { name: "SPED" }).click();
  // Signs in by hand and not through enter, which would open a new page and wait for the overview.
  // Here the same page must go on to the link that was clicked.
  await page.getByLabel("E-mail").fill("otavio@rezendecontabil.example");
  await page.getByLabel("Senha").fill(password);
  await page.getByRole("button", { name: "Entrar" }).click();
  await page.waitForURL("**/parceiro/sped");
});

describe("benefit agreements", () => {
  it("keep what is passed on within the price; a professional has prices of his own", async () => {
    const page = await system.signIn({ ...desktop, path: "/convenios" });
    await page.getByRole("row", { name: /Associação Comercial/ }).dblclick();
    const price = page.getByLabel("Valor de Afiação de mós", { exact: true });
    const share = page.getByLabel("Repasse de Afiação de mós", { exact: true });
    // The share passed on is still above 30 at this point, so the price is refused and the field
    // goes back to 104,00. Once the share is 20,50, the same 30 is accepted.
    await price.fill("30");
    await price.press("Enter");
    await page.getByText("O repasse de Afiação de mós não pode ser maior que o valor.").waitFor();
    // The value is read once, without waiting for it to change, so the message has to come first.
    assert.equal(await price.inputValue(), "104,00");
    await share.fill("20,50");
    await share.press("Enter");
    await page.getByText("não pode ser maior que o valor").waitFor({ state: "detached" });
    await price.fill("30");
    await price.press("Enter");
    // Waits for the value itself, since the field turns "30" into "30,00" some time after the key
    // press.
    await page.waitForFunction((input) => (input as HTMLInputElement).value === "30,00", await price.elementHandle());

    await page.getByRole("tab", { name: "Profissionais" }).click();
    await page.getByRole("button", { name: "Valores" }).first().click();
    // The label goes on with "com" and a name, which sets this field apart from the general price,
    // found by its exact label.
    const own = page.getByLabel(/^Valor de Afiação de mós com/);
    const saved = page.waitForResponse(
      (answer) => answer.url().endsWith("/convenios/profissionais") && answer.request().method() === "PUT",
    );
    await own.fill("25");
    await own.press("Enter");
    // Waiting for the answer keeps the reload below from overtaking the request that saves the
    // price.
    assert.equal((await saved).status(), 200);

    await page.reload();
    await page.getByRole("row", { name: /Associação Comercial/ }).dblclick();
    await price.waitFor();
    // After the reload these values come from the server. The general price is still 30,00,
    // although the professional has 25,00.
    assert.deepEqual([await price.inputValue(), await share.inputValue()], ["30,00", "20,50"]);
    await page.getByRole("tab", { name: "Profissionais" }).click();
    await page.getByRole("button", { name: "Valores" }).first().click();
    assert.equal(await own.inputValue(), "25,00");
  });

  it("belong to a person, on whose form they are kept", async () => {
    const page = await system.signIn({ ...desktop, path: "/pessoas" });
    await page.getByRole("row", { name: /Adriana Guimarães/ }).dblclick();
    await page.getByRole("tab", { name: "Convênio", exact: true }).click();
    await page.getByRole("button", { name: "Criar convênio" }).click();
    await page.getByText("Nenhum serviço ainda").waitFor();
    await page.goto(`${system.url}/convenios`);
    // The name stands twice in the row, although nobody typed a name for the agreement: it was
    // created from the person's form.
    await page.getByRole("row", { name: /Adriana Guimarães Neves Adriana Guimarães Neves/ }).waitFor();
  });
});

describe("the staff of a customers' portal", () => {
  it("chooses what customers see, and who uses it", async () => {
    const page = await system.signIn({ ...desktop, path: "/portal-configuracoes" });
    await page.getByLabel("Nome do portal").fill("Clube da Serra");
    // The preview follows the typing before anything is saved. The visitor's page is opened only
    // after the success message, so it reads the saved name.
    await page.getByLabel("Prévia do portal").getByText("Clube da Serra").waitFor();
    await page.getByRole("button", { name: "Salvar", exact: true }).click();
    await page.getByText("Configurações do portal salvas com sucesso!").waitFor();
    const visitor = await system.open("/p/serra-azul/clientes", phone);
    await visitor.getByText("Clube da Serra").waitFor();

    await page.goto(`${system.url}/portal-uso`);
    await page.getByText("Clientes que mais usam").waitFor();
    await page.getByText("Contas a pagar").first().waitFor();
  });
});
