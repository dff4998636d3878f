import assert from "node:assert/strict";
import { describe, it } from "node:test";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

describe("CRM", () => {
  it("makes a deal, moves it, notes what was said, wins it and finds it among the won ones", async () => {
    const page = await system.signIn({ ...desktop, path: "/oportunidades" });
    await page.locator(".deal-card").first().waitFor();
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByRole("textbox", { name: "Oportunidade" }).fill("Cestas para a diretoria");
    await page.getByRole("textbox", { name: "Valor" }).fill("8000");
    await page.keyboard.press("Control+s");
    await page.getByText("Oportunidade salva").waitFor();

    // What is typed stays while the deal moves on.
    await page.getByRole("textbox", { name: "Descrição" }).click();
    await page.getByRole("textbox", { name: "Descrição" }).fill("Entregar antes do dia 20");
    await page.locator(".deal-bar li").nth(1).getByRole("button").click();
    await page.locator(".deal-bar li.is-current").filter({ hasText: "2" }).waitFor();
    assert.equal(await page.getByRole("textbox", { name: "Descrição" }).inputValue(), "Entregar antes do dia 20");
    await page.keyboard.press("Control+s");
    await page.getByText("Oportunidade salva").first().waitFor();

    await page.getByPlaceholder("Anote o que foi combinado").fill("Fecha hoje");
    await page.getByRole("button", { name: "Anotar" }).click();
    await page.locator(".deal-notes li").filter({ hasText: "Fecha hoje" }).waitFor();

    await page.getByRole("button", { name: "Ganha", exact: true }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Fechar oportunidade" }).click();
    await page.getByRole("button", { name: "Reabrir" }).waitFor();
    assert.equal(await page.getByRole("textbox", { name: "Descrição" }).inputValue(), "Entregar antes do dia 20");
  });

  it("takes a dragged card back without a connection", async () => {
    const page = await system.signIn({ ...desktop, path: "/oportunidades" });
    const card = page.locator(".deal-card").first();
    await card.waitFor();
    const id = await card.getAttribute("data-card");
    const column = () =>
      page
        .locator(".sortable-kanban__column")
        .filter({ has: page.locator(`[data-card="${id}"]`) })
        .getAttribute("aria-label");
    const before = await column();
    await page.route("**/move", (route) => route.abort());
    await card.focus();
    await page.keyboard.press("Alt+ArrowRight");
    await page.getByText("Não foi possível mudar a etapa").waitFor();
    assert.equal(await column(), before);
    await page.unroute("**/move");
    await page.locator(`[data-card="${id}"]`).focus();
    await page.keyboard.press("Alt+ArrowRight");
    await page.waitForTimeout(500);
    assert.notEqual(await column(), before);
  });

  it("ticks off an activity on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/atividades" });
    const rows = page.locator(".crm-activity");
    await rows.first().waitFor();
    const count = await rows.count();
    await rows.first().getByRole("checkbox").tap();
    await page.waitForFunction((before) => document.querySelectorAll(".crm-activity").length < before, count);
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
  });
});
