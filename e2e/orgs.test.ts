// Companies: adding one, sharing registers in a group, the maker's review, and the end.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, user, useSystem } from "./system.ts";

const system = useSystem();

async function enterCompany(page: Page, name: RegExp) {
  await page.getByRole("button", { name: /^Empresa: / }).click();
  await page.getByRole("menu").getByText(name).click();
  await page.getByRole("button", { name: new RegExp(`^Empresa: ${name.source}`) }).waitFor();
}

test("a company is added by its CNPJ, entered, and deleted by way of the mailbox", async () => {
  const page = await system.signIn({ ...desktop, path: "/org/new" });
  const cnpj = page.getByLabel("CPF/CNPJ");
  await cnpj.pressSequentially("12345678000195");
  await page.getByText("Esta empresa já está na sua lista").waitFor();
  await cnpj.fill("");
  await cnpj.pressSequentially("45723174000110");
  await page.waitForFunction(() =>
    [...document.querySelectorAll("input")].some(({ value }) => value === "DORINHA BOLOS"),
  );
  assert.equal(await page.getByText("Esta empresa já está na sua lista").count(), 0);
  await page.getByLabel("Nome fantasia").fill("Dorinha Bolos");
  await page.getByRole("button", { name: "Adicionar empresa" }).click();
  await page.getByRole("button", { name: "Entrar nesta empresa" }).click();
  await page.getByRole("button", { name: /^Empresa: Dorinha Bolos/ }).waitFor();

  await page.goto(`${system.url}/minhas-empresas`);
  await page.getByRole("button", { name: "Opções de Dorinha Bolos" }).click();
  await page.getByText("Excluir empresa").click();
  await page.getByRole("button", { name: "Enviar o link" }).click();
  await page.getByText(`foi para ${user}`).waitFor();

  const mailbox = await page.context().newPage();
  await mailbox.goto(`${system.url}/caixa-de-saida`);
  await mailbox.getByRole("link", { name: "Ver o que será excluído" }).first().click();
  const confirm = mailbox.getByRole("button", { name: "Excluir definitivamente" });
  await mailbox.getByText("1 pessoa perde o acesso").waitFor();
  assert.ok(await confirm.isDisabled());
  await mailbox.getByLabel(/^Digite o nome/).fill("maria das dores silva 12345678909");
  await confirm.click();
  await mailbox.getByText("foram excluídos").waitFor();

  // Another page of the company that is gone goes to the sign-in, and from there to a company that is left.
  await page.goto(`${system.url}/tags`);
  await page.waitForURL((address) => address.pathname === "/login");
  const again = await system.signIn({ ...desktop, path: "/minhas-empresas" });
  await again.getByText("Tavensa Sistemas Ltda").waitFor();
  assert.equal(await again.getByText("Dorinha Bolos").count(), 0);
});

test("companies of a group get each other's people; undoing the group shows at once", async () => {
  const page = await system.signIn({ ...desktop, path: "/grupo-empresas" });
  await page.getByRole("button", { name: "Sincronizar cadastros" }).click();
  await page.getByText(/^\d+ cadastros conferidos, \d+ copiados/).waitFor();
  await page.getByLabel("Nome do grupo").fill("Irmãos Martins");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByText("Grupo de empresas salvo.").waitFor();
  const companies = page.getByRole("button", { name: /^Empresa: / });
  await companies.click();
  await page.getByRole("menu").getByText("Irmãos Martins").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Desfazer grupo" }).click();
  await page.getByRole("button", { name: "Sim, desfazer" }).click();
  await page.getByText("Grupo desfeito.").waitFor();
  await companies.click();
  await page.getByRole("menu").getByText("Adicionar Nova Empresa").waitFor();
  assert.equal(await page.getByRole("menu").getByText("Irmãos Martins").count(), 0);
});

test("the maker releases a held sign-up and blocks a company", async () => {
  const page = await system.signIn();
  await enterCompany(page, /Tavensa/);
  await page.goto(`${system.url}/tentativas-cadastro`);
  const row = page.getByRole("row").filter({ hasText: "Mercado Boa Vista Ltda" });
  await row.getByRole("button", { name: "Liberar" }).click();
  await page.getByText("Liberar Mercado Boa Vista Ltda?").waitFor();
  await page.getByRole("button", { name: "Liberar", exact: true }).last().click();
  await row.getByText("Liberado").waitFor();
  await row.getByRole("button", { name: "Bloquear empresa" }).click();
  await page.getByLabel("Motivo").last().fill(" Documentos falsos ");
  await page.getByRole("button", { name: "Bloquear", exact: true }).click();
  await row.getByText("Empresa bloqueada").waitFor();
});

test("own companies fit on a phone", async () => {
  const page = await system.signIn({ ...phone, path: "/minhas-empresas" });
  await page.getByText("Tavensa Sistemas Ltda").waitFor();
  const width = await page.evaluate(() => document.documentElement.scrollWidth);
  assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
});
