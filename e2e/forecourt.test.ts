/*
 * Plays a fuel station from both ends: one page acts as the pumps, and others are the tills and
 * office pages that react to them. A fuelling started on the pump page travels through the system
 * to the cards of the tills, where it is taken into a sale, given back or paid. Tests that need
 * live pumps must keep the pump page open meanwhile and close it at the end. The waits between
 * steps carry the order, since state reaches the other pages only after a delay.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();
const station = { ...desktop, user: "tereza@postoserraazul.example" };

const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" });
/**
 * Nozzles are counted from 1 and nth() from 0, so nozzle 4 is the card at index 3. This relies on
 * the cards standing in the order of their numbers.
 */
const card = (page: Page, number: number) => page.locator(".nozzle-card").nth(number - 1);
const total = (page: Page) => page.locator(".pdv__totals dd.is-total");

/** The played pumps: as long as the page is open, the station's program answers. */
async function pumps(): Promise<Page> {
  const page = await system.open("/pista");
  await page.getByLabel("Dez vezes mais rápido").check();
  return page;
}
/**
 * Enters the amount and then further fields by their label, such as the attendant's card, and
 * presses the nozzle's button last, since that starts the fuelling with what has been entered.
 */
async function fill(page: Page, number: number, amount: string, more: Record<string, string> = {}) {
  const nozzle = page.locator(".nozzle").nth(number - 1);
  await nozzle.getByLabel("Valor").fill(amount);
  for (const [label, value] of Object.entries(more)) await nozzle.getByLabel(label).fill(value);
  await nozzle.getByRole("button").click();
}

describe("a fuel station", () => {
  it("sells what the pump has given, to one of two cashiers, for what the pump showed", async () => {
    // The entries are awaited one after the other, so the pumps already answer when the first till
    // opens. Both tills sign in as the same user, in sessions of their own.
    const [forecourt, till, other] = [
      await pumps(),
      await system.signIn({ ...station, path: "/pdv/pista" }),
      await system.signIn({ ...station, path: "/pdv/pista" }),
    ];
    // The card must be seen free first, so that the states that follow come from this fuelling and
    // not from an earlier one.
    await card(till, 4).getByText("Livre").waitFor();
    await fill(forecourt, 4, "64", { "Cartão do frentista": "F02" });
    await card(till, 4).getByText("Abastecendo").waitFor();
    for (const page of [till, other]) await card(page, 4).getByText("R$ 64,00").waitFor();
    await card(till, 4).locator(".nozzle-card__main").click();
    await till.getByText("Rosângela Prado").waitFor();
    // The double click tries to take the fuelling twice, and the count below must still be one
    // item. In the pattern, \s also accepts the no-break space that currency formatting may put
    // after R$.
    await button(till, /Levar para a venda: R\$\s64,00/).dblclick();
    await total(till).getByText("R$ 64,00").waitFor();
    assert.equal(await till.locator(".pdv-items li").count(), 1);
    await till.getByText(/Bico 4 Bomba 2 Tanque 2 · Encerrante/).waitFor();
    // The other till sees that the fuel is taken, which keeps two cashiers from selling the same
    // litres.
    await card(other, 4).getByText("em venda").waitFor();

    // The dialog must be gone before F8, or the key would reach the dialog and not the sale.
    await till.getByRole("dialog").waitFor({ state: "hidden" });
    // A cancelled item gives the fuel back to everybody.
    await till.keyboard.press("F8");
    await card(other, 4).getByText("R$ 64,00").waitFor();
    await card(other, 4).locator(".nozzle-card__main").click();
    await button(other, /Levar para a venda/).click();
    await total(other).getByText("R$ 64,00").waitFor();
    await other.getByRole("dialog").waitFor({ state: "hidden" });
    // F2 is pressed twice: the first opens the payment, the second closes the sale. The wait for
    // the cash field in between keeps the second from arriving too early.
    await other.keyboard.press("F2");
    await other.getByRole("dialog", { name: "Pagamento" }).getByLabel("Dinheiro").waitFor();
    await other.keyboard.press("F2");
    await other
      .getByText(/Venda Nº \d+ fechada/)
      .first()
      .waitFor();
    // Once one till has closed the sale, the nozzle is free at the other one too.
    await card(till, 4).getByText("Livre").waitFor();
    await forecourt.close();
  });

  it("opens the sale over the nozzles, and tells the change when they have the screen back", async () => {
    const page = await system.signIn({ ...station, path: "/pdv" });
    // A locator is looked up anew at each use, so this one serves while the field is shown, hidden
    // or loaded again.
    const entry = page.locator(".pdv__entry .item-entry__input").first();
    await card(page, 1).waitFor();
    await page.keyboard.press("F10");
    await button(page, "Voltar aos bicos (Esc)").waitFor();
    await page.keyboard.press("Escape");
    await button(page, "Voltar aos bicos (Esc)").waitFor({ state: "detached" });

    await page.keyboard.press("F6");
    // From here the nozzles fill the screen and the sale opens over them. The choice belongs to
    // this computer, and the reload at the end checks that it was kept.
    await page.getByText("Este computador", { exact: true }).click();
    await page.getByText("Pista na tela inteira, com a venda por cima dos bicos, neste computador").click();
    await page.keyboard.press("Escape");
    await entry.waitFor({ state: "hidden" });
    await card(page, 7).locator(".nozzle-card__main").click();
    await page.getByRole("dialog").getByLabel("Litros").fill("10");
    await button(page, "Lançar").click();
    await page.locator(".pdv-items li").first().waitFor();
    assert.equal(await page.locator(".pdv-items li").count(), 1);
    await page.keyboard.press("Escape");
    await page.getByText(/Venda Nº \d+ · 1 item/).waitFor();
    // Typed while only nozzles are in view: it arrives where items are entered.
    await page.keyboard.type("7x");
    // Both characters must arrive, including the "7" that made the field appear.
    await entry.waitFor();
    assert.equal(await entry.inputValue(), "7x");
    // Clears the typed text, so that F2 meets an empty entry and the sale holds just its one item.
    await entry.fill("");
    await page.keyboard.press("F2");
    await page.getByRole("dialog", { name: "Pagamento" }).getByLabel("Dinheiro").waitFor();
    await page.keyboard.press("F2");
    await page
      .locator(".pdv__waiting")
      .getByText(/Venda Nº \d+ fechada/)
      .waitFor();
    await page.reload();
    await card(page, 1).waitFor();
    // isVisible() answers at once without waiting, so the card is awaited first.
    assert.equal(await entry.isVisible(), false);
  });

  it("ties a sale to a vehicle, and refuses what its agreement does not allow", async () => {
    const page = await system.signIn({ ...station, path: "/pdv/pista" });
    await card(page, 7).locator(".nozzle-card__main").click();
    // 90 litres are chosen to exceed the 80 that the agreement allows at one fuelling.
    await page.getByRole("dialog").getByLabel("Litros").fill("90");
    await button(page, "Lançar").click();
    await page.locator(".pdv-items li").first().waitFor();
    // Typed in small letters with a hyphen, the plate must still find the vehicle, which is shown
    // as QXP1A20 below.
    await page.getByLabel("Placa do veículo").fill("qxp-1a20");
    await page.keyboard.press("Enter");
    await page.getByText("Construtora Pedra Alta Ltda").first().waitFor();
    // The first try goes without the km and must be refused. The second gives 999000, far above
    // the last reading, and needs a confirmation.
    await button(page, "Vincular à venda").click();
    await page.getByText("Informe o km do veículo.").waitFor();
    await page.getByLabel(/^Km/).fill("999000");
    await button(page, "Vincular à venda").click();
    // A digit too many would have the vehicle refused from then on.
    await page.getByText(/km acima do último/).waitFor();
    await button(page, "Está certo").click();
    await page.locator(".fleet__linked").getByText("QXP1A20").waitFor();
    // The vehicle is tied to the sale although the limit is broken. The fault shows at once, but
    // the refusal comes only when payment is asked for.
    await page.locator(".fleet__fault").getByText("O limite é de 80 L por abastecimento").waitFor();
    await page.keyboard.press("F2");
    await page.getByText("Venda do convênio recusada").first().waitFor();
    assert.equal(await page.getByRole("dialog", { name: "Pagamento" }).isVisible(), false);
  });

  it("changes a price at the pumps, and names the nozzle that fails", async () => {
    const forecourt = await pumps();
    const page = await system.signIn({ ...station, path: "/posto/precos" });
    const row = page.getByRole("row", { name: /Gasolina aditivada/ }).first();
    await row.getByLabel("Novo preço à vista").fill("6,459");
    await row.getByRole("button", { name: "Trocar" }).click();
    await page.getByRole("cell", { name: "Executado" }).first().waitFor();
    await page.getByRole("row", { name: /Gasolina aditivada Bicos 4 R\$\s6,459/ }).waitFor();
    // From now on the played pumps refuse commands, so the next price, 6,499, must end as a
    // failure that gives its cause.
    await forecourt.getByLabel("Comandos falham").check();
    await row.getByLabel("Novo preço à vista").fill("6,499");
    await row.getByRole("button", { name: "Trocar" }).click();
    await page.getByRole("cell", { name: "Falhou: A bomba não respondeu" }).waitFor();
    await forecourt.close();
  });

  it("closes a day in the book, and shows the board on a phone", async () => {
    const page = await system.signIn({ ...station, path: "/posto/lmc" });
    await button(page, /Fechar o dia/).click();
    await button(page, "Gerar as folhas").click();
    // Both fuels get sheet 60 from the same closing, since the sheets are numbered for each fuel
    // separately.
    await page.getByText(/Folhas: Diesel S10 \(folha nº 60\), Etanol comum \(folha nº 60\)/).waitFor();
    // The phone's options are spread last, so they win over the desktop's where both set the same
    // thing.
    const small = await system.signIn({ ...station, ...phone, path: "/pdv/pista" });
    await card(small, 1).waitFor();
    await button(small, "Próximos bicos").waitFor();
  });

  it("takes over a forecourt that it does not know yet", async () => {
    const page = await system.signIn({ path: "/posto/automacao" });
    await button(page, /Gerar código/).click();
    const code = await page.locator(".pairing__code strong").textContent();
    const forecourt = await system.open("/pista");
    await forecourt.getByLabel("Código de pareamento").fill(code ?? "");
    await button(forecourt, "Parear").click();
    // Either state will do here, as it depends on which station the pump page is playing. The
    // exact match keeps "Responde" from also matching "Não responde".
    await page
      .getByText("Não responde")
      .or(page.getByText("Responde", { exact: true }))
      .first()
      .waitFor();
    // The page plays the first station that it knows; this company's pumps are chosen by name.
    await forecourt.getByLabel("Posto", { exact: true }).selectOption({ label: "Empório Serra Azul" });
    await page.getByText("Responde", { exact: true }).waitFor();
    await page.goto(`${system.url}/posto/importa-pista`);
    await page.getByLabel("Modelo das bombas").fill("Dupla 4200");
    const codes = ["320102001", "810101001", "820101034"];
    // The codes go into the fields by position, so their order must follow that of the fuels on
    // the page. Picking the option completes each choice.
    for (const [index, anp] of codes.entries()) {
      await page.getByLabel("Código ANP").nth(index).fill(anp);
      await page
        .getByRole("option", { name: new RegExp(anp) })
        .first()
        .click();
    }
    await page.getByText("Cadastrar o bico 8 (bomba 04, tanque 3)").waitFor();
    // Nozzle 8 must be in the preview before the import starts. The double click tries to import
    // twice, and still exactly eight nozzles may be registered.
    await button(page, /^Importar/).dblclick();
    await page.getByText("O cadastro está igual à pista.").waitFor();
    assert.equal(await page.getByRole("cell", { name: "Cadastrado" }).count(), 8);
  });
});
