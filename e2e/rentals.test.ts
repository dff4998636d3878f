/*
 * Plays the work of a car rental desk at /locacoes: booking, paying, returning the car and
 * importing reservations. Tests start a rental through begin, pick a car with choose, and then
 * follow the state and the sums that the page shows. Dates are counted from today by dayAhead, and
 * each booking test takes its own car and its own days, so that they do not get in each other's
 * way. The sums rest on a daily price that the first test sets itself.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { dayAhead, desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

/** A new rental of this customer, in these days. */
async function begin(page: Page, customer: string, from: string, to: string): Promise<void> {
  await page.goto(`${system.url}/locacoes`);
  // From here on the order matters: the customer comes first, and the number that appears once the
  // rental is stored is awaited before any date is typed.
  await page.getByRole("button", { name: "Incluir" }).click();
  await page.getByLabel("Cliente", { exact: true }).fill(customer);
  // Takes the first suggestion, so the name given has to bring up the right customer at the top.
  await page.getByRole("option").first().click();
  // It is stored with its customer; what is typed then is saved with the next step.
  await page.getByText(/^Nº \d+$/).waitFor();
  for (const [name, day] of [
    ["Retirada", from],
    ["Devolução", to],
  ] as const) {
    await page.getByLabel(name, { exact: true }).click();
    await page.getByLabel(name, { exact: true }).fill(day);
    // Leaves the field, so that the day is entered before the next field or button is used.
    await page.keyboard.press("Tab");
  }
}
/** As sentences say it. */
const short = (moment: string) => moment.replace(/\/\d{4}/, "");
/**
 * The name only has to begin this way, so whatever else the button says about the car does no
 * harm. The car's name becomes part of a pattern, where signs such as a dot or a bracket would
 * have a special meaning.
 */
const choose = (page: Page, car: string) => page.getByRole("button", { name: new RegExp(`^Escolher ${car}`) }).click();

describe("car rentals", () => {
  it("three days with a seat and a second driver are paid, and the missing fuel opens the rental again", async () => {
    const page = await system.signIn({ ...desktop, path: "/veiculos" });
    await page.getByText("RNT5F62").click();
    await page.getByLabel("Diária", { exact: true }).click();
    // The sum to be paid further down is reckoned from this price, so it is saved before the
    // rental begins.
    await page.getByLabel("Diária", { exact: true }).fill("150");
    await page.keyboard.press("Control+s");
    await page.getByText(/salvo com sucesso/).waitFor();

    // From day 75 to day 78 at the same hour makes exactly three days, the number that the button
    // below must offer.
    await begin(page, "Adriana", `${dayAhead(75)} 10:00`, `${dayAhead(78)} 10:00`);
    await choose(page, "Toyota Corolla");
    await page.getByText("LIVRE NO PERÍODO").waitFor();
    await page.getByRole("button", { name: "Lançar 3 diárias" }).click();
    await page.getByText("RESERVADO", { exact: true }).waitFor();
    await page.getByRole("tab", { name: /^Adicionais/ }).click();
    for (const [name, price, quantity] of [
      ["Cadeirinha", "30", "1"],
      ["Segundo condutor", "15", "3"],
    ] as const) {
      await page.getByLabel("Adicional", { exact: true }).fill(name);
      await page.getByRole("textbox", { name: "Preço" }).fill(price);
      await page.getByRole("textbox", { name: "Quantidade" }).fill(quantity);
      // A double click must still add the extra only once. The count of "Cadeirinha" rows after
      // the loop checks it.
      await page.getByRole("button", { name: "Incluir adicional" }).dblclick();
      await page.getByRole("row").filter({ hasText: name }).waitFor();
    }
    assert.equal(await page.getByRole("row").filter({ hasText: "Cadeirinha" }).count(), 1);
    await page.getByRole("button", { name: "Receber" }).click();
    const cash = page.getByLabel("Dinheiro");
    await cash.waitFor();
    // Three days at 150 make 450, the seat adds 30 and the second driver 3 times 15, which is 45:
    // 525 in all.
    assert.equal(await cash.inputValue(), "525,00");
    await cash.fill("525");
    await page.keyboard.press("F2");
    await page.getByRole("alertdialog", { name: "Imprimir Locação?" }).getByRole("button", { name: "Não" }).click();
    await page.locator(".order-facts").getByText("FECHADO").waitFor();

    await page.getByRole("button", { name: "Devolver carro" }).click();
    // The car already stood at 24,250 km, so a reading of 1 must be refused and the form must stay
    // open for another.
    await page.getByLabel("Quilometragem").fill("1");
    await page.getByRole("button", { name: "Registrar devolução" }).click();
    await page.getByText("O carro já tinha 24.250 km").waitFor();
    await page.getByLabel("Quilometragem").fill("24900");
    await page.getByRole("button", { name: "Registrar devolução" }).click();
    // 24,900 less the 24,250 from before gives 650.
    await page.getByText("650 km rodados").waitFor();
    await page.getByRole("tab", { name: /^Cobranças extras/ }).click();
    await page.getByLabel("Tipo", { exact: true }).click();
    await page.getByRole("option", { name: "Combustível" }).click();
    await page.getByRole("textbox", { name: "Valor" }).fill("60");
    await page.getByRole("button", { name: "Incluir cobrança" }).click();
    // The rental was paid in full and closed. The 60 for fuel leaves something owing, so it has to
    // become pending again.
    await page.locator(".order-facts").getByText("PENDENTE").waitFor();
    // 525 and 60 make 585, of which 525 is paid. In the pattern \s also stands for line breaks and
    // no-break spaces, so the layout of the amounts does not matter.
    assert.match(
      await page.locator(".order-foot").innerText(),
      /Total\s+R\$\s585,00\s+Pago\s+R\$\s525,00\s+Falta pagar\s+R\$\s60,00/,
    );
  });

  it("the last car goes to one of two desks, and what the other has typed stays", async () => {
    const [one, other] = [
      await system.signIn({ ...desktop, path: "/locacoes" }),
      await system.signIn({ ...desktop, path: "/locacoes" }),
    ];
    // Three moments one day apart: the first rental runs from the first to the second, and the
    // later one from the second to the third.
    const [first, second, third] = [108, 109, 110].map((days) => `${dayAhead(days)} 10:00`);
    // Both desks see the car as free before either saves, so the clash can only come to light when
    // the second one saves.
    for (const page of [one, other]) {
      await begin(page, "Adriana", first!, second!);
      await choose(page, "Toyota Hilux");
      await page.getByText("LIVRE NO PERÍODO").waitFor();
    }
    await one.getByRole("button", { name: "Salvar", exact: true }).click();
    await one.getByText("RESERVADO", { exact: true }).waitFor();
    await other.getByRole("button", { name: "Salvar", exact: true }).click();
    // The message names the moments without the year, which short cuts out: 05/03/2026 10:00
    // becomes 05/03 10:00.
    await other.getByText(`já está reservado de ${short(first!)} a ${short(second!)}`).waitFor();
    assert.equal(await other.getByLabel("Retirada", { exact: true }).inputValue(), first);
    // From the hour on at which it comes back it is free.
    for (const [name, day] of [
      ["Retirada", second!],
      ["Devolução", third!],
    ] as const) {
      await other.getByLabel(name, { exact: true }).fill(day);
      await other.keyboard.press("Tab");
    }
    // The new rental begins at the very moment the other ends. Periods that only touch must not
    // count as a clash.
    await other.getByText("LIVRE NO PERÍODO").waitFor();
    await other.getByRole("button", { name: "Salvar", exact: true }).click();
    await other.getByText("RESERVADO", { exact: true }).waitFor();
  });

  it("takes chosen reservations over from the outside system, and follows it later", async () => {
    const page = await system.signIn({ ...desktop, path: "/locacoes" });
    // Runs the whole import of one reservation and returns the day of return that the opened
    // rental shows. Calling it twice shows what has changed outside in between.
    const bring = async () => {
      // The button bears one of two names. first() keeps the click from failing if both are on the
      // page.
      await page
        .getByRole("button", { name: "Opções" })
        .or(page.getByRole("button", { name: "Mais opções" }))
        .first()
        .click();
      await page.getByText("Importar do HQ Rental").click();
      const dialog = page.getByRole("dialog", { name: "Importar do HQ Rental" });
      // A search without a number or a period must be turned down with a hint, and the window
      // stays usable afterwards.
      await dialog.getByRole("button", { name: "Buscar" }).click();
      await dialog.getByText("Informe o número da reserva ou um período para busca").waitFor();
      await dialog.getByLabel("Número da reserva").fill("HQ-7301");
      await dialog.getByRole("button", { name: "Buscar" }).click();
      await dialog.getByText("1 reserva(s) encontrada(s) no HQ Rental - Todas pré-selecionadas").waitFor();
      await dialog.getByRole("button", { name: "Importar 1" }).click();
      await dialog.getByText("1 reserva(s) importada(s) com sucesso").waitFor();
      await dialog.getByRole("button", { name: "Abrir locação" }).click();
      await page.getByLabel("Devolução", { exact: true }).waitFor();
      return page.getByLabel("Devolução", { exact: true }).inputValue();
    };
    const first = await bring();
    assert.equal(await page.getByLabel("Cliente", { exact: true }).inputValue(), "Marta Figueiredo");
    // Begins again from the list, so that the second import is not helped by the rental still
    // open.
    await page.goto(`${system.url}/locacoes`);
    const later = await bring();
    // Reads dd/mm/yyyy by position: "05/03/2026 10:00" gives year 2026, month 3 less 1, as months
    // count from 0, and day 5. The hour is left out, and in UTC each day has the same length,
    // whatever the clocks do.
    const dayOf = (text: string) =>
      Date.UTC(Number(text.slice(6, 10)), Number(text.slice(3, 5)) - 1, Number(text.slice(0, 2)));
    // 86,400,000 milliseconds are one day: the same reservation now ends a day later, and the
    // rental already taken over has to follow.
    assert.equal(dayOf(later) - dayOf(first), 86_400_000);
    // The new day is charged, at the price of the outside system.
    await page.getByRole("tab", { name: /^Serviços/ }).click();
    await page.getByText("(mais 1 diária)").first().waitFor();
  });

  it("fits a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/locacoes" });
    // An empty page would fit too, so a rental has to be on the screen before it is measured.
    await page.getByText("Atrasado", { exact: false }).or(page.getByText("PENDENTE")).first().waitFor();
    const width = () => page.evaluate(() => document.documentElement.scrollWidth);
    // scrollWidth grows beyond the screen as soon as something stands out at the side.
    assert.equal(await width(), 390);
  });
});
