import assert from "node:assert/strict";
import { describe, it } from "node:test";
import { desktop, password, phone, useSystem } from "./system.ts";

const system = useSystem();
const accountant = { email: "nara@pirescontabil.example", password: "Contadora-1" };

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
    const former = await enter("otavio@rezendecontabil.example", password);
    await former.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();

    const company = await system.signIn({ ...desktop, path: "/configuracoes?aba=fiscal" });
    const card = company.locator(".partner-card");
    await card.getByText("acompanha a empresa desde").waitFor();
    const contador = company.locator(".settings-group").filter({ has: company.getByRole("heading", { name: "Contador", exact: true }) });
    await contador.getByLabel("E-mail", { exact: true }).fill(accountant.email);
    await card.getByRole("button", { name: "Convidar" }).click();
    await company.getByText("perde o acesso").waitFor();
    await company.getByRole("button", { name: "Salvar assim mesmo" }).click();
    await card.getByText(`Convite enviado para ${accountant.email}`).waitFor();

    await former.getByRole("button", { name: "Atualizar" }).click();
    await former.getByRole("row", { name: /Empório Serra Azul/ }).waitFor({ state: "detached" });
    await former.getByRole("row", { name: /Ótica Horizonte/ }).waitFor();

    const outbox = await system.open("/caixa-de-saida");
    const path = await outbox.locator('a.action[href^="/parceiro/convite/"]').first().getAttribute("href");
    const page = await system.open(path!, phone);
    await page.getByRole("heading", { name: "Empório Serra Azul convida você" }).waitFor();
    await page.getByRole("button", { name: "Continuar" }).click();
    await page.getByLabel("Nome", { exact: true }).fill("Nara Pires");
    await page.getByLabel("Senha").fill("fracafraca");
    await page.getByRole("button", { name: "Criar conta e aceitar" }).click();
    await page.getByText("letra maiúscula, minúscula e número.").last().waitFor();
    await page.getByLabel("Senha").fill(accountant.password);
    await page.getByRole("button", { name: "Criar conta e aceitar" }).click();
    await page.getByRole("button", { name: "Ver meus clientes" }).click();
    await page.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();
    assert.equal(await page.getByRole("row", { name: /Ótica Horizonte/ }).count(), 0);

    const download = page.waitForEvent("download");
    await page.getByRole("button", { name: "XMLs" }).click();
    assert.match((await download).suggestedFilename(), /^xmls_.*\.zip$/);

    // The company takes it back.
    await company.reload();
    await card.getByRole("button", { name: "Revogar" }).click();
    await company.getByText("deixa de ver as notas").waitFor();
    await company.getByRole("button", { name: "Revogar" }).last().click();
    await card.getByText("ainda não acompanha").waitFor();
    await page.getByRole("button", { name: "Atualizar" }).click();
    await page.getByText("Nenhuma empresa ainda").waitFor();
  });

  it("an accountant asks a company, which says yes to what it sees", async () => {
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
    await card.getByText("pede para acompanhar a empresa").waitFor();
    await card.getByRole("button", { name: "Dar acesso" }).click();
    await card.getByText("Nara Pires acompanha a empresa desde").waitFor();

    await page.getByRole("link", { name: "Visão geral" }).click();
    await page.getByRole("button", { name: "Atualizar" }).click();
    await page.getByRole("row", { name: /Empório Serra Azul/ }).waitFor();
  });
});
