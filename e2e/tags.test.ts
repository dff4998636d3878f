/*
 * Drives the tag register in a real browser, then checks who may reach it at all. The desktop test
 * walks one tag through its whole life, from search to deletion, so it removes what it made. The
 * phone test covers choosing cards by touch and the width of the page. The access tests go through
 * the sign-in form first and then call the API directly, where the headers alone decide the
 * answer. Every step waits for something visible before the next, because a count does not wait by
 * itself.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

describe("tag register", () => {
  it("finds, makes, changes and deletes a tag by keyboard and mouse", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    const rows = page.getByRole("row");
    const search = page.getByLabel("Buscar na lista");

    // The list has to be on screen before the search. On a list still empty, the wait for this row
    // to go away would succeed at once and prove nothing.
    await rows.filter({ hasText: "ATACADO" }).waitFor();
    await search.fill("convenio");
    await search.press("Enter");
    await rows.filter({ hasText: "ATACADO" }).waitFor({ state: "detached" });
    // The word was typed without its accent and must still find the accented name. count() reads
    // the rows as they are now, so it comes after the filter has visibly worked.
    assert.equal(await rows.filter({ hasText: "CONVÊNIO" }).count(), 1);
    await search.fill("");
    await search.press("Enter");

    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Nome").fill("  primeira compra ");
    await page.getByRole("button", { name: "Azul", exact: true }).click();
    await page.keyboard.press("Control+s");
    await page.getByText("sucesso").first().waitFor();
    await page.keyboard.press("Escape");

    // A plain string in hasText matches whatever the case, so this finds the row but does not
    // prove that the name was put in capitals.
    const made = rows.filter({ hasText: "PRIMEIRA COMPRA" });
    await search.fill("primeira");
    await search.press("Enter");
    await made.dblclick();
    await page.getByLabel("Nome").click();
    await page.getByLabel("Nome").fill("Recompra");
    // Escape on a changed record must not drop the change: the next step needs the question that
    // offers to save and leave.
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Salvar e sair" }).click();
    await search.fill("recompra");
    await search.press("Enter");
    const changed = rows.filter({ hasText: "RECOMPRA" });
    await changed.click();
    await page.getByRole("button", { name: "Excluir" }).click();
    await page.getByRole("button", { name: "Sim" }).click();
    await page.getByText("Excluído com sucesso!").waitFor();
    await changed.waitFor({ state: "detached" });
  });

  it("works on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/tags" });
    const card = (name: string) => page.getByRole("button").filter({ hasText: name });
    // A long press chooses, and then taps do.
    await card("ATACADO").dispatchEvent("pointerdown");
    // Only pointerdown was sent, with no release, so the press lasts until the card is marked. A
    // tap would end too soon to count as long.
    await page.locator(".is-chosen").waitFor();
    await card("AMOSTRA").dispatchEvent("pointerdown");
    await card("AMOSTRA").tap();
    await page.getByText("2 selecionados").waitFor();
    // Tapping both cards again takes the choice from 2 back to 0. After that a tap opens the
    // record, which the wait for its name field shows.
    for (const name of ["AMOSTRA", "ATACADO"]) await card(name).tap();
    await page.getByText("ATACADO").tap();
    await page.getByLabel("Nome").waitFor();
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
  });
});

describe("access", () => {
  it("asks for a sign-in, says when it fails, and comes back to the page asked for", async () => {
    const page = await system.open("/tags");
    await page.getByRole("textbox", { name: "E-mail" }).fill("ana@exemplo.com.br");
    await page.getByLabel("Senha", { exact: true }).fill("errada");
    await page.keyboard.press("Enter");
    await page.getByRole("alert").first().waitFor();
    await page.getByLabel("Senha", { exact: true }).fill("Jornada-2026");
    await page.keyboard.press("Enter");
    // This tag stands on the page first asked for, so seeing it proves the return after signing
    // in.
    await page.getByText("ATACADO").waitFor();
  });

  it("answers nothing without a session, and nothing of another company", async () => {
    // The same request goes out three times and only the headers differ: none gives 401, token
    // with the user's own tenant gives 200, and the same token with a foreign tenant gives 403.
    const list = (headers: Record<string, string>) =>
      fetch(`${system.url}/api/tags/list`, {
        method: "POST",
        headers: { "content-type": "application/json", ...headers },
        body: "{}",
      });
    assert.equal((await list({})).status, 401);
    const answer = await fetch(`${system.url}/api/users/login`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ username: "ana@exemplo.com.br", password: "Jornada-2026" }),
    });
    const { token, defaultOrgId } = (await answer.json()) as { token: string; defaultOrgId: string };
    assert.equal((await list({ Token: token, "Grpc-Metadata-tenant": defaultOrgId })).status, 200);
    assert.equal((await list({ Token: token, "Grpc-Metadata-tenant": "de-outra-pessoa" })).status, 403);
  });
});
