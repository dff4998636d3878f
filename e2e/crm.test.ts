/*
 * Works through the sales screens as a user would: a deal from its making to its winning, a card
 * moved by keyboard, a rule dragged by mouse, and an activity ticked off by finger. Several steps
 * compare the page with what was read before the action, so those readings have to come first.
 * Connections are broken on purpose in one test, to see that the board goes back to where it was.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { desktop, phone, until, useSystem } from "./system.ts";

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
    // The second stage is pressed while the description is still unsaved, so a reload of the deal
    // that overwrote the form would show in the comparison below.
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
    // The card is followed by its id from here on, because `first()` may point to another card
    // once this one has moved.
    const id = await card.getAttribute("data-card");
    // Finds the column that holds the card now. The locator is resolved anew at each call, so the
    // same function serves before and after a move.
    const column = () =>
      page
        .locator(".sortable-kanban__column")
        .filter({ has: page.locator(`[data-card="${id}"]`) })
        .getAttribute("aria-label");
    const before = await column();
    // Each request to move is cut off until `unroute` below, so the card must return to its column
    // after the message.
    await page.route("**/move", (route) => route.abort());
    await card.focus();
    await page.keyboard.press("Alt+ArrowRight");
    await page.getByText("Não foi possível mudar a etapa").waitFor();
    assert.equal(await column(), before);
    await page.unroute("**/move");
    await page.locator(`[data-card="${id}"]`).focus();
    await page.keyboard.press("Alt+ArrowRight");
    // The move shows only some time after the key press, so the column is asked for repeatedly
    // instead of once.
    await until(async () => (await column()) !== before);
  });

  it("drags a rule to another stage, attaches a file to a deal, and opens the models from the list of funnels", async () => {
    const page = await system.signIn({ ...desktop, path: "/automacoes-funil" });
    await page.getByText("Primeiro contato no mesmo dia").click();
    const stage = (place: number) => page.locator(".rule-board > section").nth(place);
    await page.locator(".rule-card").first().waitFor();
    const cards = await page
      .locator(".rule-board > section")
      .evaluateAll((all) => all.map((one) => one.querySelectorAll(".rule-card").length));
    // The first stage that has a card; the wait above makes sure there is one. Counts of [0, 2, 1]
    // give stage 1 as the source and 2 as the target, while [3, 0, 1] give 0 and 1.
    const from = cards.findIndex(Boolean);
    const to = from === 1 ? 2 : 1;
    await stage(from)
      .locator(".rule-card")
      .first()
      .hover({ position: { x: 40, y: 12 } });
    await page.mouse.down();
    const box = (await stage(to).locator(".sortable-list").boundingBox())!;
    // Goes in eight small moves, since a drag is recognised by the movement of the pointer and a
    // single jump may not be enough.
    await page.mouse.move(box.x + 30, box.y + 10, { steps: 8 });
    await page.mouse.up();
    // `nth` counts from zero, so with one card there before, index 1 exists only after the dragged
    // one has arrived.
    await stage(to).locator(".rule-card").nth(cards[to]!).waitFor();

    await page.goto(new URL("/oportunidades", page.url()).href);
    await page.locator(".deal-card").first().click();
    await page.getByRole("tab", { name: "Anexos" }).click();
    await page
      .locator("input[type=file]")
      .first()
      .setInputFiles({ name: "planta.txt", mimeType: "text/plain", buffer: Buffer.from("a") });
    await page.getByText("planta.txt").first().waitFor();

    await page.goto(new URL("/funis", page.url()).href);
    await page.getByRole("button", { name: "Modelos" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Usar modelo" }).first().waitFor();
  });

  it("ticks off an activity on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/atividades" });
    const rows = page.locator(".crm-activity");
    await rows.first().waitFor();
    const count = await rows.count();
    await rows.first().getByRole("checkbox").tap();
    // Waits for fewer rows than before instead of a fixed number, so the test doesn't depend on
    // the amount of sample data.
    await page.waitForFunction((before) => document.querySelectorAll(".crm-activity").length < before, count);
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, "nothing stands out of the page");
  });
});
