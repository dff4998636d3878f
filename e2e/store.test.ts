// The online store: a visitor buys on his phone, and the company has the order.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import { desktop, passAsPerson, phone, useSystem } from "./system.ts";

/**
 * Called at the top level because it registers the hooks that start and stop the system. The
 * object has no url or browser until beforeAll has run, so both may be read inside a test only.
 * The tests share one data folder, so an order placed in one is still there for the next.
 */
const system = useSystem();
const STORE = "/loja/emporio-serra-azul";

/** From the store's first page to the question how the goods shall come. */
async function buyAs(page: Page, email: string) {
  await page
    .getByRole("link", { name: /Mel de flor/ })
    .first()
    .click();
  // Waiting for the product's own heading keeps the click on "Comprar" from landing on the page
  // that is being left.
  await page.getByRole("heading", { name: /Mel de flor/, level: 1 }).waitFor();
  await page.getByRole("button", { name: "Comprar", exact: true }).first().click();
  await page.getByLabel("Nome completo").fill("Rita Prado");
  await page.getByLabel("CPF ou CNPJ").fill("529.982.247-25");
  await page.getByLabel("Celular").fill("31999990000");
  await page.getByLabel("E-mail").fill(email);
  // Ends at the choice between pickup and delivery, from where each test goes its own way.
  await page.getByRole("button", { name: "Continuar" }).click();
}

test("a visitor buys by Pix on his phone, and the store loads nothing of the system behind it", async () => {
  const page = await system.open(STORE, phone);
  const files: string[] = [];
  page.on("request", (request) => files.push(new URL(request.url()).pathname));
  // The page had already loaded once before the listener was there. Loading it again puts the
  // files of the first page on the list too.
  await page.reload();
  await buyAs(page, "rita@exemplo.com");
  await page.getByRole("radio", { name: /Retirar na loja/ }).click();
  await page.getByRole("button", { name: "Continuar" }).click();
  await page.getByRole("radio", { name: /Pix/ }).click();
  await page.getByRole("button", { name: "Gerar código Pix" }).click();
  await page.getByText("Pague com Pix").waitFor();

  // The bank opens in a second tab, so the checkout stays as it is and has to notice the payment
  // without being reloaded.
  const bank = await page.context().newPage();
  await bank.goto(`${system.url}/banco-pix`);
  await bank.getByRole("button", { name: "Pagar" }).first().click();
  await page.getByText("Pagamento confirmado").waitFor();
  assert.deepEqual(
    files.filter((path) => path.startsWith("/assets/") && !path.startsWith("/assets/loja-")),
    [],
  );
});

test("a visitor pays at the pickup, once he has confirmed the order by his e-mail", async () => {
  const page = await system.open(STORE, phone);
  // Ends with the press on the button, since what follows differs: the first order leads to the
  // e-mail, the second to the box for people.
  const order = async (email: string) => {
    await page.goto(`${system.url}${STORE}`);
    await buyAs(page, email);
    await page.getByRole("radio", { name: /Retirar na loja/ }).click();
    await page.getByRole("button", { name: "Continuar" }).click();
    await page.getByRole("radio", { name: /Pagar na retirada/ }).click();
    await page.getByRole("button", { name: "Confirmar pedido" }).click();
  };
  await order("rita@exemplo.com");
  await page.getByRole("heading", { name: "Confira o seu e-mail" }).waitFor();
  const outbox = await page.context().newPage();
  await outbox.goto(`${system.url}/caixa-de-saida`);
  await outbox.getByRole("link", { name: "Confirmar o pedido" }).first().click();
  await outbox.getByRole("heading", { name: "Pedido confirmado" }).waitFor();
  await outbox
    .getByText(/Pedido Nº \d+/)
    .first()
    .waitFor();

  // A second one that nobody has paid is taken from people alone.
  await order("rita@exemplo.com");
  // Returns once the check has been answered. The button is then pressed again, because the press
  // inside order did not get the second order through.
  await passAsPerson(page);
  await page.getByRole("button", { name: "Confirmar pedido" }).click();
  await page.getByRole("heading", { name: "Confira o seu e-mail" }).waitFor();
});

test("the freight is asked for again after the line was down, and what is chosen stays while the page reads on", async () => {
  const page = await system.open(STORE, phone);
  await buyAs(page, "rita@exemplo.com");
  await page.getByRole("radio", { name: /Receber em casa/ }).click();
  // Set before the address is typed, so that the request for the freight fails as it would without
  // a line.
  await page.route("**/shipping", (route) => route.abort());
  const address = {
    CEP: "30130-000",
    Endereço: "Rua A",
    Número: "10",
    Bairro: "Centro",
    Cidade: "Belo Horizonte",
  };
  // The keys of address are the labels on the page, matched exactly.
  for (const [name, value] of Object.entries(address)) await page.getByLabel(name, { exact: true }).fill(value);
  await page.getByRole("combobox", { name: "UF", exact: true }).selectOption("MG");
  await page.getByRole("button", { name: "Tentar de novo" }).waitFor();
  await page.unroute("**/shipping");
  await page.getByRole("button", { name: "Continuar" }).click();
  await page.getByRole("radio", { name: /PAC/ }).check();
  await page.getByRole("button", { name: "Continuar" }).click();
  await page.getByText("Como quer pagar?").waitFor();

  await page.getByRole("button", { name: /Entrega/ }).click();
  await page.getByRole("radio", { name: /SEDEX/ }).check();
  // SEDEX and the empty number now differ from the PAC and the "10" with which this step was left.
  await page.getByLabel("Número").fill("");
  // The wait begins before the event, or a quick answer could be missed.
  const reading = page.waitForResponse(
    (answer) => answer.request().method() === "GET" && answer.url().includes("/public/checkout/"),
  );
  // Makes the page read the checkout again, as when a visitor comes back to it.
  await page.evaluate(() => window.dispatchEvent(new Event("pageshow")));
  await (await reading).finished();
  await page.getByRole("button", { name: "Continuar" }).click();
  await page.getByRole("radio", { name: /SEDEX/, checked: true }).waitFor();
  // Had the answer overwritten the form, PAC would be checked and "10" would stand here. The empty
  // number also keeps "Continuar" from leaving this step.
  assert.equal(await page.getByLabel("Número").inputValue(), "");
});

test("staff turn a cart into an order, and open the store that they manage", async () => {
  const page = await system.signIn({ ...desktop, path: "/carrinhos" });
  await page
    .getByRole("row", { name: /Pendente/i })
    .nth(0)
    .dblclick();
  await page.getByRole("heading", { name: /^Carrinho \d+/ }).waitFor();
  // Leaves out buttons of the same name that are in the page but not shown.
  await page.getByRole("button", { name: "Opções" }).filter({ visible: true }).click();
  await page.getByText("Converter em pedido").click();
  await page.getByText(/Pedido \d+ criado/).waitFor();

  await page.goto(`${system.url}/lojas`);
  await page.getByText("Empório Serra Azul").first().waitFor();
});
