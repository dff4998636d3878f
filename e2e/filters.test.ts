/*
 * Checks the filters of the tag list by watching one row, ATACADO, come and go as filters are set.
 * The long test takes a single filter through its whole life, from choosing it by keyboard to
 * saving, reloading, changing and deleting it, so each step needs the one before. The short test
 * sets and removes a filter by touch.
 */
import { describe, it } from "vitest";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

describe("filters of a list", () => {
  it("filters by preset and by field, and keeps, saves and removes the filter", async () => {
    const page = await system.signIn({ ...desktop, path: "/tags" });
    // Locators look at the page anew on each use, so these serve for the whole test, even after
    // the reload.
    const rows = page.getByRole("row");
    const ofPeople = rows.filter({ hasText: "ATACADO" });
    const chip = page.getByRole("button", { name: "Tipo: Produtos" });
    await ofPeople.waitFor();

    await page.getByRole("button", { name: /^Inativas/ }).click();
    await ofPeople.waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Todos" }).click();
    await ofPeople.waitFor();

    // By keyboard alone: the list of fields, the options of one, and back.
    await page.getByRole("button", { name: "Filtro", exact: true }).press("Enter");
    await page
      .getByRole("dialog", { name: "Filtrar por" })
      .getByRole("button", { name: "Tipo", exact: true })
      .press("Enter");
    await page.getByRole("checkbox", { name: /Produtos/ }).press("Space");
    await page.keyboard.press("Escape");
    await chip.waitFor();
    await ofPeople.waitFor({ state: "detached" });

    await page.getByRole("button", { name: "Filtros salvos" }).click();
    await page.getByRole("button", { name: "Salvar filtro atual" }).click();
    // The markup in the name must come out as plain text. Were it taken as HTML, the tags would
    // vanish from the message and the text awaited below would not be found.
    await page.getByLabel("Nome do filtro").fill("Das <b>mercadorias</b>");
    await page.keyboard.press("Enter");
    await page.getByText('Filtro "Das <b>mercadorias</b>" salvo').waitFor();

    await page.reload();
    await chip.waitFor();
    await page.getByRole("button", { name: "Limpar tudo" }).click();
    await ofPeople.waitFor();
    // Matched by its beginning, so that anything the button adds to its name while a filter is
    // saved does no harm. After the deletion the exact name is asked for.
    const saved = page.getByRole("button", { name: /^Filtros salvos/ });
    await saved.click();
    await page.getByRole("button", { name: "Das <b>mercadorias</b>", exact: true }).click();
    await ofPeople.waitFor({ state: "detached" });

    // What the filter asks for is changed in a window of its own, and the list follows.
    await saved.click();
    await page.getByRole("button", { name: /^Alterar o filtro/ }).click();
    const value = page.getByRole("dialog").getByRole("combobox", { name: "Valor" });
    // The saved filter asked for products, which hid ATACADO. Asking for people must bring the row
    // back without a reload.
    await value.fill("pessoas");
    await value.press("Enter");
    await page.getByRole("dialog").getByRole("button", { name: "Salvar" }).click();
    await ofPeople.waitFor();

    await saved.click();
    await page.getByRole("button", { name: /^Excluir o filtro/ }).click();
    await page.getByRole("button", { name: "Sim" }).click();
    await page.getByRole("button", { name: "Filtros salvos", exact: true }).click();
    await page.getByText("Nenhum filtro salvo").waitFor();
  });

  it("works with a finger", async () => {
    const page = await system.signIn({ ...phone, path: "/tags" });
    await page.getByRole("button", { name: "Filtros", exact: true }).tap();
    await page.getByRole("button", { name: "Tipo", exact: true }).tap();
    await page.getByRole("checkbox", { name: /Pessoas/ }).tap();
    await page.getByRole("button", { name: "Fechar", exact: true }).tap();
    await page.getByRole("button", { name: "Remover filtro Tipo" }).tap();
    // With the filter removed, the field is on offer again.
    await page.getByRole("button", { name: "Tipo", exact: true }).waitFor();
  });
});
