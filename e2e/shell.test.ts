import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import { desktop, password, phone, user, useSystem } from "./system.ts";

const system = useSystem();

const tabs = (page: Page) => page.getByRole("tablist", { name: "Páginas abertas" }).getByRole("tab");
const tab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true });
/** Opens a screen by searching the menu, as people do who know its name. */
async function openScreen(page: Page, name: string) {
  await tab(page, "Início").waitFor();
  // The menu is drawn after the page.
  await page.getByRole("searchbox", { name: "Buscar no menu" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type(name);
  await page.keyboard.press("Enter");
  await page.locator("[role=tab][aria-selected=true]", { hasText: name }).waitFor();
}
async function switchTo(page: Page, company: string) {
  await page.getByRole("button", { name: /^Empresa:/ }).click();
  await page.getByRole("menuitemradio", { name: company }).click();
  await page.getByRole("button", { name: new RegExp(`^Empresa: ${company}`) }).waitFor();
}

test("pages stay open in tabs, which can be pinned, and come back after a reload", async () => {
  const page = await system.signIn();
  await openScreen(page, "Listas de nomes");
  await openScreen(page, "Tags");
  await tab(page, "Listas de nomes").click({ button: "right" });
  const isStored = page.waitForRequest((request) => request.postData()?.includes("pinnedTabs") ?? false);
  await page.getByRole("menuitem", { name: "Fixar" }).click();
  await tab(page, "Tags").focus();
  await page.keyboard.press("Delete");
  await tab(page, "Tags").waitFor({ state: "detached" });
  await isStored;
  await page.reload();
  await tab(page, "Listas de nomes").waitFor();
  assert.equal(await tabs(page).count(), 2);
});

test("a form belongs to the company in which it was opened, and signing out asks about it", async () => {
  const page = await system.signIn();
  const name = page.getByRole("textbox", { name: /^Nome/ });
  await openScreen(page, "Tags");
  await page.getByRole("button", { name: "Incluir" }).click();
  await name.fill("Rascunho");
  await switchTo(page, "Serra Azul Automação");
  assert.equal(await tab(page, "Tags").count(), 0);
  await openScreen(page, "Tags");
  await page.getByRole("button", { name: "Incluir" }).waitFor();
  assert.equal(await name.isVisible(), false);

  await page.getByRole("button", { name: /^Sua conta/ }).click();
  await page.getByRole("menuitem", { name: "Sair" }).click();
  const question = page.getByRole("alertdialog", { name: "Sair do sistema" });
  await question.getByText("Tags").waitFor();
  await page.keyboard.press("Escape");

  await switchTo(page, "Empório Serra Azul");
  assert.equal(await name.inputValue(), "Rascunho");
  const [request] = await Promise.all([page.waitForRequest("**/api/tags"), page.keyboard.press("Control+s")]);
  assert.equal(request.headers()["grpc-metadata-tenant"], "serra-azul");
});

test("a session that ended on the server gives the same user the open pages back, with what he had typed", async () => {
  const page = await system.signIn();
  await openScreen(page, "Tags");
  await page.evaluate(() => document.querySelector("[data-page-route='/tags']")!.setAttribute("data-mark", "kept"));
  await page.keyboard.press("F2");
  const name = page.getByRole("textbox", { name: /^Nome/ });
  await name.fill("Promessa");
  const token = await page.evaluate(() => JSON.parse(sessionStorage.getItem("infoLogin")!).token);
  await fetch(`${system.url}/api/users/logout`, {
    method: "POST",
    headers: { token, "content-type": "application/json" },
    body: "{}",
  });
  // The next call finds out: that of this save, unless the page has asked for something by itself before.
  await page.keyboard.press("Control+S");
  await page.getByText("Sua sessão expirou. Faça login novamente.").waitFor();
  assert.equal(await page.getByLabel("E-mail", { exact: true }).inputValue(), user);
  await page.getByLabel("Senha", { exact: true }).fill(password);
  await page.keyboard.press("Enter");
  await page.locator("[data-mark=kept]").waitFor();
  assert.equal(await name.inputValue(), "Promessa");
});

test("the menus of the top bar and of a tab open, choose and close by keyboard", async () => {
  const page = await system.signIn();
  const company = page.getByRole("button", { name: /^Empresa:/ });
  await company.press("Enter");
  await page.locator("[role=menuitemradio]:focus").waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Empresa: Serra Azul Automação" }).waitFor();
  await openScreen(page, "Tags");
  await tab(page, "Tags").press("Shift+F10");
  await page.locator("[role=menuitem]:focus").waitFor();
  await page.keyboard.press("Escape");
  assert.equal(await page.locator(":focus").innerText(), "Tags");
});

test("a screen that does not load leaves the user on one that does", async () => {
  const page = await system.signIn();
  const isGone = (url: URL) => url.pathname.startsWith("/assets/Tag-");
  await page.route(isGone, (route) => route.fulfill({ status: 404 }));
  await openScreen(page, "Listas de nomes");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Tags");
  await page.keyboard.press("Enter");
  const question = page.getByRole("alertdialog", { name: "Nova versão" });
  await question.getByRole("button", { name: "Agora não" }).click();
  assert.equal(new URL(page.url()).pathname, "/listas");

  await page.goto(`${system.url}/tags`);
  await question.getByRole("button", { name: "Agora não" }).click();
  await page.getByRole("heading", { name: /^Bem-vindo/ }).waitFor();
});

test("preferences can be tried out, and only those that were saved stay", async () => {
  const page = await system.signIn({ ...desktop, path: "/preferencias" });
  const dense = page.locator("html.dense");
  await page.getByRole("combobox", { name: "Densidade" }).click();
  await page.getByRole("option", { name: /^Compacta/ }).click();
  await dense.waitFor();
  await openScreen(page, "Tags");
  await dense.waitFor({ state: "detached" });
  await tab(page, "Preferências visuais").click();
  await dense.waitFor();
  await tab(page, "Preferências visuais").press("Delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "Sair sem salvar" }).click();
  await dense.waitFor({ state: "detached" });
});

test("on a phone the menu is a drawer", async () => {
  const page = await system.signIn(phone);
  const menu = page.getByRole("navigation", { name: "Menu" });
  assert.equal(await menu.isVisible(), false);
  await page.getByRole("button", { name: "Menu", exact: true }).tap();
  await menu.getByRole("button", { name: "Cadastros Gerais" }).tap();
  await menu.getByRole("link", { name: "Tags" }).tap();
  await menu.waitFor({ state: "hidden" });
  await tab(page, "Tags").waitFor();
});

test("the menu takes the form that its user gives it", async () => {
  const page = await system.signIn();
  const menu = page.getByRole("navigation", { name: "Menu" });
  await menu.getByRole("button", { name: "Personalizar menu" }).click();
  const dialog = page.getByRole("dialog", { name: "Personalizar menu" });
  await dialog.getByRole("checkbox", { name: "Empresa", exact: true }).uncheck();
  await dialog.getByRole("button", { name: "Tags no início do menu" }).click();
  await dialog.getByRole("button", { name: "Mover Tags" }).press("ArrowLeft");
  await dialog.getByRole("button", { name: "Salvar" }).click();
  await dialog.waitFor({ state: "hidden" });
  await page.reload();
  await menu.getByText("Favoritos").waitFor();
  const entries = await menu.locator(".side-menu__list .menu-entry").allInnerTexts();
  assert.equal(entries[0], "Tags", "among the favourites");
  assert.equal(entries[entries.lastIndexOf("Tags") - 1], "Cadastros Gerais", "moved out of its group");
  assert.equal(entries.includes("Empresa"), false);
});
