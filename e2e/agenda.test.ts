import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { dayAhead, desktop, useSystem } from "./system.ts";

const system = useSystem();

describe("agenda", () => {
  it("books a free time, tells of a conflict, and stores nothing until somebody insists", async () => {
    const page = await system.signIn({ ...desktop, path: "/agenda" });
    const dialog = page.getByRole("dialog").filter({ hasText: "Novo compromisso" });
    const conflict = page.getByRole("dialog").filter({ hasText: "Horário ocupado" });
    const book = async (title: string) => {
      await page.getByRole("button", { name: "Novo compromisso" }).click();
      await dialog.getByRole("combobox", { name: "Agenda" }).fill("Degust");
      await page.getByRole("option", { name: "Degustações" }).first().click();
      await dialog.getByLabel("Dia").first().fill(dayAhead(26));
      await dialog.getByRole("textbox", { name: "Das" }).fill("7");
      await dialog.getByRole("textbox", { name: "Às" }).fill("745");
      await dialog.getByRole("textbox", { name: "Título" }).fill(title);
      await dialog.getByRole("button", { name: "Salvar" }).click();
    };
    await book("Primeira prova");
    await page.getByText("Fora do horário de atendimento. Salvar assim mesmo?").waitFor();
    await page.getByRole("alertdialog").getByRole("button", { name: "Salvar" }).click();
    await dialog.waitFor({ state: "hidden" });
    await book("Segunda prova");
    await conflict.getByText("Primeira prova").waitFor();
    await conflict.getByRole("button", { name: "Escolher outro horário" }).click();
    // What was typed is still there.
    assert.equal(await dialog.getByRole("textbox", { name: "Título" }).inputValue(), "Segunda prova");
    await dialog.getByRole("button", { name: "Salvar" }).click();
    await conflict.getByRole("button", { name: "Marcar mesmo assim" }).click();
    await dialog.waitFor({ state: "hidden" });
  });
});
