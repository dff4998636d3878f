/*
 * Takes payments on receivables through the screens, on a phone with a failing connection and on a
 * desktop by keyboard. The phone test builds its own overdue title with a fine and interest, pays
 * part of it while the first answer is lost, then settles the rest with change. Its amounts depend
 * on each other, so a changed figure has to be followed through to the end. The desktop test uses
 * the first title in the list instead.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

describe("titles", () => {
  it("a late customer pays a part on a phone whose line drops, and owes the rest", async () => {
    const page = await system.signIn({ ...phone, path: "/contas-receber" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page
      .getByLabel(/^Valor/)
      .first()
      .fill("300,00");
    // Ten days back in milliseconds, written as a Brazilian date in the São Paulo zone so that the
    // zone of the machine does not shift the day.
    const late = new Date(Date.now() - 10 * 86_400_000).toLocaleDateString("pt-BR", { timeZone: "America/Sao_Paulo" });
    await page
      .getByLabel(/^Vencimento/)
      .first()
      .fill(late);
    await page
      .getByLabel(/^Descrição/)
      .first()
      .fill("Encomenda de queijos");
    await page
      .getByLabel(/^Cliente/)
      .first()
      .fill("Adriana");
    await page.getByRole("option").first().click();
    await page.getByRole("tab", { name: /Encargos/ }).click();
    await page.getByRole("textbox", { name: "Multa (%)" }).fill("2");
    await page.getByRole("textbox", { name: "Juros ao mês (%)" }).fill("1");
    await page.keyboard.press("Control+s");

    const dialog = page.getByRole("dialog");
    const receive = (root: typeof dialog | typeof page) => root.getByRole("button", { name: "Receber", exact: true });
    await receive(page).click();
    // The amount due holds the charges: 300 plus 2% is 306, and ten days at 1% a month add 1,
    // which makes 307. The pattern accepts any amount from 300,00 to 399,99; the exact sum is
    // proved later, when paying 107 leaves 200.
    await dialog
      .getByText(/^R\$\s3\d\d,\d\d$/)
      .first()
      .waitFor();
    await dialog.getByLabel(/^Valor/).fill("107,00");
    await dialog.getByLabel(/^Forma de pagamento/).click();
    await page.getByRole("option", { name: "Dinheiro", exact: true }).click();
    let calls = 0;
    await page.route("**/contas/add-pagamento", async (route) => {
      // calls++ gives 0 the first time, so that request reaches the server and its answer is
      // thrown away. The second gets 1 and goes through as usual.
      if (calls++) return route.continue();
      await route.fetch();
      await route.abort();
    });
    await receive(dialog).click();
    await page.getByText("não é lançado duas vezes").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await receive(dialog).click();
    // Two requests were sent, yet the tab must count one payment.
    await page.getByRole("tab", { name: "Pagamentos (1)" }).waitFor();
    await page.getByRole("tab", { name: "Conta", exact: true }).click();
    await page.getByText("R$ 200,00").filter({ visible: true }).first().waitFor();
    assert.equal(calls, 2);

    // She hands over more notes than she owes, and gets the change back.
    await receive(page).click();
    await dialog.getByLabel(/^Valor/).fill("250,00");
    // 250 handed over against the 200 still owed gives 50 back.
    await dialog.getByText("Troco: R$ 50,00").waitFor();
    await receive(dialog).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Troco", exact: true }).click();
    await page.getByRole("tab", { name: "Pagamentos (2)" }).waitFor();
    await page.getByText("Quitada").filter({ visible: true }).first().waitFor();
  });

  it("a part is received by keyboard alone, and what was typed counts", async () => {
    const page = await system.signIn({ ...desktop, path: "/contas-receber" });
    // Row 0 is the header, so index 1 is the first title.
    await page.getByRole("row").nth(1).dblclick();
    // The list behind has such a button as well.
    const receive = page.locator(".crud-detail").getByRole("button", { name: "Receber", exact: true });
    // While the record comes, its buttons take no focus.
    await receive.click({ trial: true });
    await receive.press("Enter");
    // The typing goes to whatever has the focus, so the amount field must have it first.
    await page.waitForFunction(() => document.activeElement?.matches("[role=dialog] .f-number input"));
    await page.keyboard.type("20");
    // F2 is pressed with the cursor still in the field, so the 20 has to count without the field
    // being left.
    await page.keyboard.press("F2");
    await page.getByText("Recebimento lançado.").waitFor();
    await page
      .getByText(/^R\$\s20,00$/)
      .first()
      .waitFor();
  });
});
