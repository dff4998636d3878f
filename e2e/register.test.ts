/*
 * Drives a browser through the screens on which records are listed and edited, most of them at
 * /tags. A test gets a signed-in page from the one shared system, finds a row by its text, opens
 * it by double click or key, and reads the field "Nome" to learn which record came up. The page
 * answers in its own time, so tests first wait for something visible and then assert. The last
 * test differs: it gathers addresses from the source files and checks that each of them opens the
 * record whose id it carries.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { describe, it } from "vitest";
import type { Locator, Page, Request } from "playwright-core";
import { askAs, desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

/**
 * The caption has to match as a whole, so a longer entry that merely contains it is not clicked.
 * F9 goes to whatever has the focus, so no other window may be in front.
 */
const option = async (page: Page, name: string) => {
  await page.keyboard.press("F9");
  const menu = page.getByRole("menu");
  await menu.getByText(name, { exact: true }).click();
  // The first click beside a menu that is still there would only close it.
  await menu.waitFor({ state: "hidden" });
};

/** On a busy machine the form is there before its record. */
const hasRecord = (page: Page) =>
  page.waitForFunction(() => [...document.querySelectorAll("input")].some(({ value }) => value === "ATACADO"));

/** Another way to show records draws the list anew: between two clicks, each of them would only choose the row. */
const openRow = async (row: Locator, name: Locator) => {
  await row.dblclick();
  // A timeout becomes false here rather than an error, since it may only mean that the list was
  // redrawn between the two clicks. The wait at the end has no such net: if the second double
  // click opens nothing either, the test fails there.
  const isOpen = await name.waitFor({ timeout: 10_000 }).then(
    () => true,
    () => false,
  );
  if (!isOpen) await row.dblclick();
  await name.waitFor();
};

describe("any register", () => {
  it("shows its records over the list, in a window, in a tab or beside the list", async () => {
    const page = await system.signIn({ viewport: { width: 1920, height: 1080 }, path: "/tags" });
    const row = page.getByRole("row").filter({ hasText: "ATACADO" });
    const name = page.getByLabel("Nome");
    await row.waitFor();
    // The second value says whether the row must still be visible while its record is open: true
    // for the window and for the form beside the list, false where the form takes the list's
    // place.
    for (const [way, listStays] of [
      ["Em uma janela", true],
      ["Em abas", false],
      ["Ao lado da lista", true],
      ["Sobre a lista", false],
    ] as const) {
      await option(page, way);
      await openRow(row, name);
      await hasRecord(page);
      assert.equal(await name.inputValue(), "ATACADO", way);
      // isVisible() answers at once and does not wait, so this holds only because the record has
      // already been seen in the form.
      assert.equal(await row.isVisible(), listStays, way);
      await page.keyboard.press("Escape");
      // Both waits are needed: beside the list the row was visible all along, so only the vanished
      // field tells that the record is closed and F9 of the next turn reaches the list.
      await row.waitFor();
      await name.waitFor({ state: "hidden" });
    }
  });

  it("is where the browser's Back button leads from an open record", async () => {
    // Signing in first and then going to /tags puts a page before the list in the history. The
    // last step back of this test needs it to arrive at "/".
    const page = await system.signIn();
    await page.goto(system.url + "/tags");
    const row = page.getByRole("row").filter({ hasText: "ATACADO" });
    const name = page.getByLabel("Nome");
    // This only asks for the step and expects no navigation, because the page may answer it with a
    // question instead.
    const back = () => page.evaluate(() => history.back());
    await row.dblclick();
    await hasRecord(page);
    await name.click();
    // The unsaved " 3" is what makes the page ask before it lets go of the record.
    await page.keyboard.type(" 3");
    await back();
    await page.getByRole("button", { name: "Continuar editando" }).click();
    assert.equal(await name.inputValue(), "ATACADO 3");
    // Continuing to edit must have put back the step that the first Back used up. Otherwise this
    // one would leave the list instead of asking again.
    await back();
    await page.getByRole("button", { name: "Sair sem salvar" }).click();
    await row.waitFor();
    // A record that was closed on the page leaves no step behind.
    await row.dblclick();
    await name.waitFor();
    await page.keyboard.press("Escape");
    await row.waitFor();
    // Escape closes the record on the page, and its step is taken out of the history a little
    // later. Going back before that would use up the record's own step and stay on /tags.
    await page.waitForFunction(() => !history.state.record);
    await back();
    await page.waitForURL((address) => address.pathname === "/");
  });

  it("closes the window in front by the Back button, before that leads away from the page", async () => {
    const page = await system.signIn(phone);
    // tap() needs a browser context with touch, which the phone settings have to bring along.
    await page.getByRole("link", { name: "Movimento de caixa" }).tap();
    const window = page.getByRole("dialog", { name: "Transferência entre caixas" });
    const back = () => page.evaluate(() => history.back());
    // Twice: the step that was taken back is there again.
    for (let turn = 0; turn < 2; turn++) {
      await page.getByRole("button", { name: "Caixa", exact: true }).tap();
      await page.getByRole("menuitem", { name: "Transferir entre contas" }).tap();
      await window.waitFor();
      await back();
      await window.waitFor({ state: "hidden" });
      await page.getByRole("button", { name: "Caixa", exact: true }).waitFor();
      // The window is gone but the path is the same, so the step was spent on the window and not
      // on the page.
      assert.equal(new URL(page.url()).pathname, "/movimento-caixa");
    }
    // With no window open, the same single step now leaves the page. A step left over from either
    // turn would keep it here.
    await back();
    await page.waitForURL((address) => address.pathname === "/");
  });

  it("opens and deletes the row that the arrow keys have reached", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    await page.getByRole("row").filter({ hasText: "ANIVERSARIANTE" }).click();
    // Two steps down from ANIVERSARIANTE must land on CLIENTE NOVO, so this rests on the order of
    // the sample records.
    for (let step = 0; step < 2; step++) await page.keyboard.press("ArrowDown");
    // F4 opens the selected row, so the selection has to have arrived before the key is pressed.
    await page.locator("[role=row][aria-selected=true]").filter({ hasText: "CLIENTE NOVO" }).waitFor();
    await page.keyboard.press("F4");
    await page.getByLabel("Nome").waitFor();
    assert.equal(await page.getByLabel("Nome").inputValue(), "CLIENTE NOVO");
  });

  it("keeps what is done to its first rows before the list itself is there", async () => {
    const page = await system.signIn();
    // Lets the script go that is being held at the moment. The route sets it anew for each held
    // request, so it has to be called once after each page load.
    let goOn = () => {};
    // Without this script the page shows its first rows but not yet the list itself. Routing also
    // turns off the browser's HTTP cache, so each of the three loads asks for the script again and
    // is held again.
    await page.route("**/engine-*.js", async (route) => {
      await new Promise<void>((resolve) => (goOn = resolve));
      await route.continue();
    });
    // Index 0 is the row of column headings, so nth(3) is the third record. A locator is looked up
    // at each use, so it stays good across the page loads below.
    const third = page.getByRole("row").nth(3);
    const nameOf = (row: Locator) => row.getByRole("gridcell").first().innerText();

    await page.goto(`${system.url}/tags`);
    const fourth = await nameOf(page.getByRole("row").nth(4));
    await third.click();
    await page.keyboard.press("ArrowDown");
    // No row of the list proper exists yet, which proves that the click and the key went to the
    // first rows.
    assert.equal(await page.locator(".ag-row").count(), 0);
    goOn();
    // The click chose the third record and one ArrowDown moved on to the fourth. The list must
    // take over that selection, not just the click.
    await page.locator("[role=row][aria-selected=true]").filter({ hasText: fourth }).waitFor();

    await page.goto(`${system.url}/tags`);
    const name = await nameOf(third);
    await third.dblclick();
    goOn();
    await page.getByLabel("Nome").waitFor();
    assert.equal(await page.getByLabel("Nome").inputValue(), name);

    await page.goto(`${system.url}/tags`);
    const fifth = await nameOf(page.getByRole("row").nth(5));
    await third.click();
    // From the third record two steps lead to the fifth, and F4 must open that one although all
    // three keys came before the list.
    for (const key of ["ArrowDown", "ArrowDown", "F4"]) await page.keyboard.press(key);
    goOn();
    await page.getByLabel("Nome").waitFor();
    assert.equal(await page.getByLabel("Nome").inputValue(), fifth);
  });

  it("gets nothing of the double click that answered a question over it", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    await page.getByRole("row").filter({ hasText: "ATACADO" }).click();
    await page.keyboard.press("F8");
    // The place is measured beforehand, because the first click closes the question and the second
    // then falls on whatever lies beneath.
    const place = (await page.getByRole("button", { name: "Não", exact: true }).boundingBox())!;
    await page.mouse.dblclick(place.x + 10, place.y + 10);
    // Nothing tells that a form will not come, so a form opened by mistake gets this long to show
    // itself.
    await page.waitForTimeout(400);
    assert.equal(await page.getByLabel("Nome").isVisible(), false);
    // The stray click must not have moved the selection to the row under the pointer either.
    assert.match(await page.locator("[role=row][aria-selected=true]").innerText(), /ATACADO/);
  });

  it("keeps for the new record what is typed before its form is there", async () => {
    const page = await system.signIn({ ...desktop, path: "/pessoas" });
    await page.getByRole("row").nth(1).waitFor();
    const computer = await page.context().newCDPSession(page);
    // Slows the processor down sixfold, through a protocol that only Chromium speaks, to widen the
    // gap between F2 and the form. The typing below deliberately does not wait for that form.
    await computer.send("Emulation.setCPUThrottlingRate", { rate: 6 });
    await page.keyboard.press("F2");
    await page.keyboard.type("52998224725");
    const cpf = page.locator(".crud-detail").getByLabel("CPF/CNPJ");
    await cpf.waitFor();
    await page.waitForFunction(() => document.activeElement?.matches(".crud-detail input"));
    // The field may show its value with punctuation, so only digits are compared: 529.982.247-25
    // becomes 52998224725.
    assert.equal((await cpf.inputValue()).replace(/\D/g, ""), "52998224725");
  });

  it("loses nothing that was typed", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    const row = page.getByRole("row").filter({ hasText: "ATACADO" });
    await row.dblclick();
    await hasRecord(page);
    await page.getByLabel("Nome").click();
    await page.keyboard.type(" 2");
    // The aborted request stands for a lost connection: saving gets no answer at all, not an error
    // from the server.
    await page.route("**/api/tags", (route) => route.abort());
    await page.keyboard.press("Control+s");
    await page.getByText("Sem resposta do servidor").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    assert.equal(await page.getByLabel("Nome").inputValue(), "ATACADO 2");
    await page.unroute("**/api/tags");
    // The save failed, so the record still counts as changed and leaving must ask, by this button
    // as well as by Escape below.
    await page.getByRole("button", { name: "Voltar" }).click();
    await page.getByRole("button", { name: "Continuar editando" }).click();
    assert.equal(await page.getByLabel("Nome").inputValue(), "ATACADO 2");
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Sair sem salvar" }).click();
    await row.waitFor();
  });

  it("tells who changed a record, and brings deleted ones back", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    const row = page.getByRole("row").filter({ hasText: "CONVÊNIO" });
    await row.click();
    await page.keyboard.press("F8");
    await page.getByRole("button", { name: "Sim" }).click();
    await row.waitFor({ state: "detached" });
    await option(page, "Registros excluídos");
    await page.getByRole("dialog").getByRole("row").filter({ hasText: "CONVÊNIO" }).getByText("Restaurar").click();
    await page.getByText("Registro restaurado!").waitFor();
    // The window of deleted records has to close before the restored row behind it can be clicked.
    await page.keyboard.press("Escape");
    await row.click();
    await option(page, "Histórico de alterações");
    await page.getByRole("dialog").getByText("Restaurou").waitFor();
  });

  it("has an address that shows the same list to a colleague", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    await page.getByRole("row").nth(1).waitFor();
    await page.getByRole("columnheader", { name: "Tag" }).click();
    await page.getByLabel("Buscar na lista").fill("entrega");
    await page.keyboard.press("Enter");
    // The search reaches the address only after Enter has taken effect, and the colleague's path
    // is read from there.
    await page.waitForURL(/busca=entrega/);
    const colleague = await system.signIn({
      ...desktop,
      path: new URL(page.url()).pathname + new URL(page.url()).search,
    });
    await colleague.getByRole("row").filter({ hasText: "ENTREGA" }).first().waitFor();
    // Counted after ENTREGA is there, because a list still empty would have no ATACADO in it
    // either.
    assert.equal(await colleague.getByRole("row").filter({ hasText: "ATACADO" }).count(), 0);
    assert.equal(await colleague.getByLabel("Buscar na lista").inputValue(), "entrega");
  });
});

/** Pages that have no list of records, and read the id in a way of their own. */
const others = ["/agenda", "/convite", "/liberacoes"];

/** Every "/pessoas?id=…" that stands in the client or in the gateway, such as in notices. */
function linkedRegisters(): string[] {
  // The patterns are relative, so the tests have to be started in the directory that holds src and
  // gateway. Tests and generated files are left out.
  const files = globSync(["src/**/*.{ts,vue}", "gateway/**/*.ts"]).filter((file) => !/\.test\.ts$|\/gen\//.test(file));
  // Matches both ways of writing such a link: "/pessoas?id= as one string, and "/pessoas", query:
  // { id as a route. The group takes the path alone, here /pessoas, and paths of more than one
  // segment do not match.
  const address = /["'`](\/[a-z-]+)(?:\?id=|["'`], query: \{ id)/g;
  const found = files.flatMap((file) => [...readFileSync(file, "utf8").matchAll(address)].map(([, path]) => path!));
  return [...new Set(found)].filter((path) => !others.includes(path)).toSorted();
}

it("each register to which an address with an id leads opens that record", async () => {
  const page = await system.signIn(desktop);
  // The sample company has none of these yet.
  await askAs(page, "POST", "/sped-fiscal", { spedFiscal: { competencia: "2026-11" } });
  // A correction letter needs the key of an authorised invoice, so the sample data must have at
  // least one.
  const { nfeList } = await askAs<{ nfeList: { chave: string }[] }>(page, "POST", "/nfe/list", {
    situacoes: ["AUTORIZADA"],
  });
  const letter = { chave: nfeList[0]!.chave, correcao: "São três volumes, e não dois" };
  await askAs(page, "POST", "/cce", { cce: letter });
  const paths = linkedRegisters();
  // If the pattern stopped matching, the loop would have nothing to do and the test would pass.
  // Two known paths guard against that.
  assert.ok(paths.includes("/pessoas") && paths.includes("/marketplace"));
  /** A register reads the record that it opens; carts also read the address of their store. */
  const readId = (request: Request) =>
    !request.url().includes("/domains/") &&
    (/"ids":\["([^"]+)"/.exec(request.postData() ?? "") ?? /\/([\da-f]{24})$/.exec(request.url()))?.[1];
  for (const path of paths) {
    await page.goto(system.url + path);
    // Row index 2 is the first record, after the headings. Registers that show cards instead of
    // rows are met by the second selector.
    const row = page.locator(".tab-find [role=row][aria-rowindex='2'], .sortable-kanban__card").first();
    await row.waitFor();
    // What the list itself reads late has come by then.
    await page.waitForLoadState("networkidle");
    // The watch for the request starts together with the double click, as a request sent before it
    // would be missed.
    const [chosen] = await Promise.all([page.waitForRequest((request) => Boolean(readId(request))), row.dblclick()]);
    const id = readId(chosen);
    // Set before the page is loaded, for the same reason. It accepts only the id that the double
    // click has read, so any other record does not count.
    const isRead = page.waitForRequest((request) => readId(request) === id);
    await page.goto(`${system.url}${path}?id=${id}`);
    await isRead.catch(() => assert.fail(`${path}?id=… opens no record`));
    await page.locator(".crud-screen .tab-detail:not(.is-behind)").first().waitFor();
  }
});
