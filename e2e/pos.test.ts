import assert from "node:assert/strict";
import { describe, it } from "node:test";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

describe("point of sale", () => {
  it("sells without a mouse: scan, pay, change, next", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    const lines = page.locator(".pdv-items li");
    const scan = async (...codes: string[]) => {
      for (const code of codes) {
        await page.keyboard.type(code);
        await page.keyboard.press("Enter");
      }
    };
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    // Faster than any answer, with one code twice and one that nobody knows.
    await scan("1002", "1004", "1002", "0000000", "3*1008");
    await page.getByText("Não encontrado").waitFor();
    await lines.nth(2).waitFor();
    const pieces = (await lines.locator(".pdv-items__quantity").allInnerTexts()).map((text) => Number.parseInt(text, 10));
    assert.equal(pieces.reduce((sum, count) => sum + count, 0), 6);

    await page.keyboard.press("F2");
    await page.getByText("Um item lido não entrou no documento.").waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Tirar" }).click();

    await page.keyboard.press("F2");
    const cash = page.getByLabel("Dinheiro");
    await cash.waitFor();
    const total = Number((await cash.inputValue()).replace(/\./g, "").replace(",", "."));
    await page.keyboard.type(String(Math.ceil(total) + 10));
    await page.keyboard.press("F2");
    await page.getByText("fechada").waitFor();
    const change = await page.locator(".pdv__change b").innerText();
    assert.equal(Number(change.replace(/[^\d,]/g, "").replace(",", ".")), Math.round((Math.ceil(total) + 10 - total) * 100) / 100);

    await scan("1004");
    await page.getByText("1 item", { exact: true }).waitFor();
    assert.equal(await lines.count(), 1);
  });
});
