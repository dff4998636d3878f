/*
 * Follows customers through their portal on phone and desktop, with the staff or a second customer
 * acting at the same time. Invitations, payments, membership cards, appointments and fleet limits
 * are each used as a person would. Several tests break the connection at the worst moment, after
 * the server has done its work and before the page hears of it, and then check that trying again
 * does not do it twice. Others change something elsewhere and expect the open page to notice. The
 * tests share one system and its sample customers, so what one books, pays or blocks stays so for
 * the next.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { BrowserContextOptions, Page } from "playwright-core";
import { nationalHoliday } from "../src/core/brazil/holidays.ts";
import { dayText, today } from "../src/core/money/days.ts";
import { addDays } from "../src/core/money/dueDates.ts";
import { desktop, password, phone, useSystem } from "./system.ts";

const system = useSystem();

/** A day on which people work, before the first membership card ends. */
let workday = addDays(today(), 3);
// Noon in UTC keeps the weekday that of the date itself; 0 is Sunday and 6 is Saturday. A Saturday
// moves on to Monday, and further if Monday is a holiday.
while ([0, 6].includes(new Date(`${workday}T12:00:00Z`).getUTCDay()) || nationalHoliday(workday))
  workday = addDays(workday, 1);

/** Signs a customer of the sample company in to its portal. */
async function enter(login: string, options: BrowserContextOptions = desktop, company = "serra-azul"): Promise<Page> {
  // The company is part of the address, since the sign-in has to know whose portal it opens. The
  // sample customers who enter here share one password.
  const page = await system.open(`/portal/login?empresa=${company}`, options);
  await page.getByLabel("E-mail, CPF ou CNPJ").fill(login);
  await page.getByLabel("Senha", { exact: true }).fill(password);
  await page.getByRole("button", { name: "Entrar" }).click();
  await page.getByRole("heading", { name: /^Olá/ }).waitFor();
  return page;
}

/**
 * Pays through the sample bank in a second tab and leaves the first one alone, so the confirmation
 * has to reach it without a reload. The bank's first open code is taken, so an older unpaid one
 * must not stand above it.
 */
async function payByPix(page: Page): Promise<void> {
  await page.getByRole("radio", { name: /^Pix/ }).click();
  await page.getByRole("button", { name: "Gerar código Pix" }).click();
  await page.getByText("Pague com Pix").waitFor();
  const bank = await page.context().newPage();
  await bank.goto(`${system.url}/banco-pix`);
  await bank.getByRole("button", { name: "Pagar" }).first().click();
  await page.getByText("Pagamento confirmado").waitFor();
  await bank.close();
}

describe("customers", () => {
  it("one opens her invitation on her phone, pays the rest of her order, and the open page says so by itself", async () => {
    const staff = await system.signIn({ ...desktop, path: "/portal-usuarios" });
    const row = staff.getByRole("row", { name: /Marina Teles/ });
    await row.getByRole("button", { name: "Enviar convite" }).click();
    await staff.getByText("Convite enviado para marina.teles@cliente.example").waitFor();
    const outbox = await system.open("/caixa-de-saida");
    // The link in the mail is a path without a host, so it can be opened on the running system as
    // it is.
    const path = await outbox.locator('a.action[href^="/portal/senha/"]').first().getAttribute("href");

    const page = await system.open(path!, phone);
    await page.getByLabel("Nova senha").fill("cesta-de-cafe");
    await page.getByLabel(/^Repita/).fill("cesta-de-cafe");
    await page.getByRole("button", { name: "Salvar e entrar" }).click();
    await page.getByRole("heading", { name: "Olá, Marina" }).waitFor();
    await page.goto(`${system.url}/portal/pedidos`);
    // The orders page must show the debt before the payment is made elsewhere. It is then left
    // open, to see that it changes by itself.
    await page.getByText("Falta pagar R$ 61,50").waitFor();

    // A tab in the same context shares cookies and local storage with the first. That is why she
    // is still signed in when she returns to the portal from it.
    const paying = await page.context().newPage();
    await paying.goto(`${system.url}${await page.getByRole("link", { name: "Pagar" }).getAttribute("href")}`);
    await payByPix(paying);
    await page.getByRole("dialog").getByText("Pagamento recebido").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByText("Concluído").first().waitFor();

    // Listens before the click, as the answer may come before the next line runs.
    const printed = page.waitForResponse((response) => response.url().endsWith("/print"));
    await page.getByRole("button", { name: "Imprimir" }).first().click();
    assert.ok(((await (await printed).json()) as { file: string }).file.startsWith("JVBERi"));

    // From where she paid she finds the way back.
    await paying.getByRole("link", { name: "Voltar ao portal" }).click();
    await paying.getByRole("heading", { name: "Olá, Marina" }).waitFor();
  });

  it("one renews her card although the connection breaks: there is one cycle", async () => {
    const page = await enter("rita.campos@cliente.example", phone);
    await page.goto(`${system.url}/portal/carteirinha`);
    await page.getByText(/^Vence em \d+ dias/).waitFor();
    let isLost = true;
    await page.route("**/renew", async (route) => {
      // The renewal is really sent, and only its answer is lost. Aborting without this fetch would
      // test a request that never arrived, which cannot leave a second cycle behind.
      const response = await route.fetch();
      if (!isLost) return route.fulfill({ response });
      isLost = false;
      return route.abort();
    });
    await page.getByRole("button", { name: "Renovar" }).click();
    await page.getByRole("alert").waitFor();
    await page.getByRole("button", { name: "Renovar" }).click();
    // The second press is told that the renewal exists, which shows that the first one was carried
    // out.
    await page.getByText("Renovação já gerada").waitFor();
    await page.getByText("Outros períodos").waitFor();
    // The count does not wait, so the list of periods has to be on the page already. Two entries
    // here would mean that she owes the same period twice.
    assert.equal(await page.getByText("Aguardando pagamento", { exact: true }).count(), 1);
  });

  it("one asks for an attendance at a free time; the next customer no longer sees it", async () => {
    // Brings a customer as far as the choice of the hour, with the same professional, services and
    // day for both, so that the two compete for the same times.
    const ask = async (login: string) => {
      const page = await enter(login);
      await page.getByRole("link", { name: "Convênios" }).click();
      await page.getByLabel("Profissional").selectOption({ label: "Helena Prado · Clínica geral" });
      await page.getByRole("checkbox", { name: /Consulta clínica/ }).check();
      await page.getByRole("checkbox", { name: /Exame de sangue/ }).check();
      await page.getByText("R$ 145,50").waitFor();
      // A day that has all its hours.
      await page.getByRole("radiogroup", { name: "Horários livres" }).waitFor();
      await page.getByLabel("Dia", { exact: true }).fill(workday);
      await page.getByText(dayText(workday)).waitFor();
      return page;
    };
    const first = await ask("rita.campos@cliente.example");
    const second = await ask("caio.antunes@cliente.example");
    // Both choose 08:30 before either has asked for it, so the second page still offers an hour
    // that is about to be taken.
    for (const page of [first, second]) await page.getByText("08:30", { exact: true }).click();
    // Her answer gets lost, and the time is hers already: she asks again, and has one attendance.
    let isLost = true;
    await first.route("**/portal/authorizations", async (route) => {
      const response = await route.fetch();
      if (!isLost) return route.fulfill({ response });
      isLost = false;
      return route.abort();
    });
    // After the failure the page reads the free times again. Waiting for that answer before she
    // tries once more makes sure that she does so when her own hour is no longer listed as free.
    const freeTimes = first.waitForResponse((response) => response.url().endsWith("/portal/slots"));
    await first.getByRole("button", { name: "Solicitar" }).click();
    await first.getByText("Não foi possível solicitar").waitFor();
    await freeTimes;
    await first.getByRole("button", { name: "OK" }).click();
    await first.getByRole("button", { name: "Solicitar" }).click();
    await first.getByText(/Autorização nº/).waitFor();
    // Two of them would be one too many to wait for.
    await first.getByRole("link", { name: "Autorizações" }).click();
    await first.getByRole("button", { name: "Imprimir" }).waitFor();
    await second.getByRole("button", { name: "Solicitar" }).click();
    // The server decides who gets the hour, not the list on the screen. After the refusal the page
    // must drop 08:30 and let the customer take another time without starting over.
    await second.getByText("Este horário acabou de ser ocupado").waitFor();
    await second.getByRole("button", { name: "OK" }).click();
    await second.getByText("08:30", { exact: true }).waitFor({ state: "detached" });
    await second.getByText("09:00", { exact: true }).click();
    await second.getByRole("button", { name: "Solicitar" }).click();
    await second.getByText(/Autorização nº/).waitFor();
  });

  it("one pays a single account by Pix, and the page that shows the code says so, also after a lost connection", async () => {
    const page = await enter("frota@cliente.example", phone, "posto-serra-azul");
    await page.goto(`${system.url}/portal/contas`);
    await page.getByRole("button", { name: "Pagar" }).first().click();
    // The code is read while it is still shown, as the payment below needs it and the page removes
    // it afterwards.
    const codigo = await page.getByLabel("Pix copia e cola").inputValue();
    await page.context().setOffline(true);
    // Waits until the page has noticed the broken connection, which is the state to recover from.
    await page.getByText("Se você já pagou, não pague de novo").waitFor();
    // Sent by the test process, which is not offline, so the account is paid while the page knows
    // nothing of it.
    await fetch(`${system.url}/api/public/banco`, { method: "POST", body: JSON.stringify({ codigo }) });
    await page.context().setOffline(false);
    await page.getByText("Esta conta está paga").waitFor();
    // The code has to disappear with the payment, or the customer might pay it again.
    assert.equal(await page.getByLabel("Pix copia e cola").count(), 0);
  });

  it("a fleet keeps its limits, and the portal has an address of its own", async () => {
    const page = await enter("frota@cliente.example", desktop, "posto-serra-azul");
    await page.getByRole("link", { name: "Frota" }).click();
    await page.getByRole("button", { name: "Limites e motoristas" }).first().click();
    // Far above what the agreement allows, so the server's limit has to answer. The 60 below is
    // within it and must be saved.
    await page.getByLabel("Litros por abastecimento").fill("5000");
    await page.getByRole("button", { name: "Salvar" }).click();
    await page.getByText(/O seu convênio permite até/).waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByLabel("Litros por abastecimento").fill("60");
    await page.getByRole("button", { name: "Salvar" }).click();
    await page.getByText("Veículo atualizado").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByText(/^60 L por abastecimento/).waitFor();

    const own = await system.open("/portal/login");
    // The system may run under either name, and whichever one is there gets replaced. The browser
    // takes names that end in .localhost to the same machine.
    await own.goto(system.url.replace("localhost", "clientes.localhost").replace("127.0.0.1", "clientes.localhost"));
    await own.getByText("Empório Serra Azul").waitFor();
    await own.getByLabel("E-mail, CPF ou CNPJ").waitFor();
    // The host alone tells which company is meant, so there is no other to change to.
    assert.equal(await own.getByText("Trocar de empresa").count(), 0);
  });
});

it("the staff refuses a photo with a reason, which its holder reads", async () => {
  const staff = await system.signIn({ ...desktop, path: "/carteirinhas" });
  await staff.getByRole("row", { name: /Tainá Moura.*A CONFERIR/ }).dblclick();
  await staff.getByRole("button", { name: "Recusar foto" }).click();
  await staff.getByLabel("Por que a foto foi recusada").fill("Tire o boné, por favor");
  // The exact name keeps this apart from "Recusar foto", the button that opened the question.
  await staff.getByRole("button", { name: "Recusar", exact: true }).click();
  // The refusal is on record before the customer opens her card, so she cannot get there too
  // early.
  await staff.locator(".membership").getByText("RECUSADA").waitFor();
  const page = await enter("taina.moura@cliente.example", phone);
  await page.goto(`${system.url}/portal/carteirinha`);
  await page.getByText("Tire o boné, por favor").waitFor();
});

it("a customer who is blocked while her page is open is led to the sign-in by her next click", async () => {
  // She has to be signed in before the staff blocks her: this is about a session that is already
  // open, not about a refused sign-in.
  const page = await enter("helena.prado@cliente.example", phone);
  const staff = await system.signIn({ ...desktop, path: "/portal-usuarios" });
  await staff
    .getByRole("row", { name: /Helena Prado/ })
    .getByRole("button", { name: "Bloquear" })
    .click();
  await staff.getByText("Usuário bloqueado com sucesso.").waitFor();
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("link", { name: "Pedidos" }).click();
  await page.getByLabel("E-mail, CPF ou CNPJ").waitFor();
  // The address remembers the page she wanted, so that a later sign-in could lead her there.
  assert.equal(new URL(page.url()).searchParams.get("redirect"), "/portal/pedidos");
});
