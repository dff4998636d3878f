/*
 * Drives the cash pages through a browser to check that money is neither booked nor accepted
 * twice. One test imports a small bank statement, books its fee, undoes the match and matches it
 * again, comparing the balance before and after. The other lets two signed-in pages accept the
 * same closing at the same moment. Both share one system, and the steps of each build on the state
 * left by those before.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

/**
 * Takes off three hours before cutting the UTC date, which gives the day in São Paulo: 01:30 UTC
 * on the 10th still counts as the 9th.
 */
const day = new Date(Date.now() - 3 * 3_600_000).toISOString().slice(0, 10).replaceAll("-", "");
const statement = `OFXHEADER:100\n<OFX><BANKTRANLIST><STMTTRN><DTPOSTED>${day}<TRNAMT>-35.90<FITID>1<MEMO>TARIFA PACOTE</STMTTRN></BANKTRANLIST></OFX>`;

const balance = (page: Page) => page.locator("dl div", { hasText: "Saldo no sistema" }).locator("dd").innerText();

describe("cash", () => {
  it("a bank's fee is booked once, though its line is undone and matched again", async () => {
    const page = await system.signIn({ ...desktop, path: "/conciliacao" });
    await page.getByRole("button", { name: "Importar extrato" }).and(page.locator(":enabled")).waitFor();
    const load = () =>
      page
        .locator("input[type=file]")
        .setInputFiles({ name: "extrato.ofx", mimeType: "text/plain", buffer: Buffer.from(statement) });
    await load();
    await page.getByText("1 lançamento importado").waitFor();
    const line = page.getByRole("listitem").filter({ hasText: "TARIFA PACOTE" });
    await line.getByRole("button", { name: "Lançar" }).click();
    await page.getByRole("button", { name: "Lançar e conciliar" }).dblclick();
    await page.getByText("Movimento criado no caixa e conciliado.").waitFor();
    await page.getByRole("tab", { name: /^Conciliados/ }).click();
    await line.waitFor();
    // Read once the fee is booked. Undoing and matching again must find the existing movement, so
    // a second one would change this figure.
    const booked = await balance(page);

    await line.getByRole("button", { name: "Desfazer" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Desfazer" }).click();
    await page.getByRole("tab", { name: /^Pendentes/ }).click();
    await line.getByText("100%").waitFor();
    await page.getByRole("button", { name: /^Conciliar selecionados/ }).click();
    await line.waitFor({ state: "detached" });
    assert.equal(await balance(page), booked);
    // The same statement with the same `FITID` must add nothing.
    await load();
    await page.getByText("0 lançamentos importados, 1 já estava aqui").waitFor();
  });

  it("two managers accept a closing at once, and one of them is told", async () => {
    const open = async () => {
      const page = await system.signIn({ ...desktop, path: "/fechamentos-caixa" });
      await page
        .getByRole("row", { name: /PENDENTE/ })
        .first()
        .dblclick();
      await page.getByRole("button", { name: "Aceitar" }).click();
      return page;
    };
    // Both dialogs are open before either is confirmed; otherwise the second page could find
    // another closing in the first row.
    const pages = [await open(), await open()];
    await Promise.all(pages.map((page) => page.getByRole("dialog").getByRole("button", { name: "Aceitar" }).click()));
    const told = await Promise.all(
      pages.map(async (page) => {
        const [done, late] = [page.getByText("Fechamento aceito com sucesso!"), page.getByText(/já foi aceito por/)];
        // `isVisible()` doesn't wait, so one of the two messages has to be there first.
        await done.or(late).first().waitFor();
        return late.isVisible();
      }),
    );
    assert.deepEqual(told.toSorted(), [false, true]);
  });
});
