// A customer pays a document of the staff behind its link, while others pay and change it too.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import { phone, useSystem } from "./system.ts";

const system = useSystem();
const card = { number: "4111 1111 1111 1111", holder: "Rita Prado", expiry: "12/39", code: "123" };

/**
 * Signs a member of the staff in, borrows the headers of that session and prepares data through
 * the API, which is quicker than clicking and leaves the payer's page alone. Returns a function
 * that makes orders.
 */
async function prepare() {
  const page = await system.signIn();
  const request = await page.waitForRequest((one) => Boolean(one.headers()["token"] && one.headers()["org"]));
  // Header names arrive in lower case here, however the page wrote them.
  const { token = "", org = "" } = request.headers();
  const ask = async <T>(method: string, path: string, body?: object) => {
    const init = { method, headers: { token, org, "grpc-metadata-tenant": org }, body: body && JSON.stringify(body) };
    const answer = await fetch(`${system.url}/api${path}`, init);
    // The message is built on each call, also when the answer is fine, and that reads the body.
    // Without the clone the json call below would find it used up.
    assert.ok(answer.ok, `${method} ${path}: ${answer.status} ${await answer.clone().text()}`);
    return (await answer.json()) as T;
  };
  const { config } = await ask<{ config: { checkout?: object } }>("GET", "/config");
  // The settings are sent back whole, with one switch added, so that the others are kept. Without
  // allowPartial the page would not offer to pay a part.
  await ask("POST", "/config", { config: { ...config, checkout: { ...config.checkout, allowPartial: true } } });
  const { paymentMethodList: methods } = await ask<{ paymentMethodList: { id: string; nome: string }[] }>(
    "POST",
    "/payment-method/list",
    {},
  );
  const cash = methods.find(({ nome }) => nome === "Dinheiro")!;
  const service = (valorUnitario: number) => ({ servicoNome: "Instalação", valorUnitario, quantidade: 1 });
  // One service with quantity 1, so the order's total is exactly the value given. The result holds
  // the link for the payer and two ways to change the order behind his back.
  const sell = async (value: number) => {
    const sold = { tipo: "ped", pessoa: { nome: "Rita Prado", cpfCnpj: "52998224725" }, servicos: [service(value)] };
    const { pedido } = await ask<{ pedido: { id: string } }>("POST", "/pedidos", { pedido: sold });
    return {
      path: `/checkout/${org}/${pedido.id}`,
      add: (more: number) => ask("POST", `/pedidos/${pedido.id}/servicos`, { service: service(more) }),
      payAtCounter: (valorPago: number) =>
        ask("POST", `/pedidos/${pedido.id}/payments`, {
          payments: [{ formaPagamentoId: cash.id, valorPago }],
        }),
    };
  };
  return { page, sell };
}

/**
 * Fills in the card without paying, so a test can pass a wrong number and look at what the page
 * does with it.
 */
async function typeCard(page: Page, number = card.number) {
  await page.getByLabel("Número do cartão").fill(number);
  await page.getByLabel("Nome no cartão").fill(card.holder);
  await page.getByLabel("Validade (MM/AA)").fill(card.expiry);
  await page.getByLabel("Código de segurança").fill(card.code);
}

test("a payer pays a part, hears that it came in, and is not left with a code for what is no longer owed", async () => {
  const { sell } = await prepare();
  const order = await sell(1284.6);
  const page = await system.open(order.path, phone);
  await page.getByRole("radio", { name: /Cartão de crédito em até 3 vezes/ }).click();
  await page.getByLabel("Pagar só uma parte agora").check();
  await page.getByLabel("Quanto quer pagar agora (R$)").fill("400,00");
  // 400,00 in three parts leaves a cent over, which goes to the first: 133,34 + 2 × 133,33 =
  // 400,00. The \s also matches the no-break space that currency formatting may put after R$.
  assert.match(await page.getByLabel("Parcelas").innerText(), /R\$\s133,34 \+ 2× de R\$\s133,33 sem juros$/);
  // A part paid by Pix gets no discount: the option still says 400,00. The 5% come back below,
  // when the whole rest is paid.
  await page.getByRole("radio", { name: /Pix com 5% de desconto\s*R\$\s400,00/ }).waitFor();
  await typeCard(page);
  await page.getByRole("button", { name: "Pagar agora" }).click();
  await page.getByText(/R\$\s400,00 recebidos, faltam R\$\s884,60/).waitFor();
  assert.equal(await page.getByLabel("Pagar só uma parte agora").isChecked(), false);

  // 1.284,60 less 400,00 leaves 884,60, and 95% of that is 840,37.
  await page.getByRole("radio", { name: /Pix com 5% de desconto\s*R\$\s840,37/ }).click();
  await page.getByRole("button", { name: "Gerar código Pix" }).click();
  await page.getByRole("heading", { name: /Pague com Pix\s*R\$\s840,37/ }).waitFor();
  // The order grows while a code for the old amount is on the screen: 884,60 + 90,85 = 975,45. The
  // code has to give way to the choice of payment, where Pix now costs 926,68, rounded from
  // 926,6775.
  await order.add(90.85);
  await page.getByText(/O valor a pagar mudou: agora são R\$\s975,45/).waitFor();
  await page.getByRole("radio", { name: /Pix com 5% de desconto\s*R\$\s926,68/ }).waitFor();

  // Paid elsewhere, the page says so by itself.
  await order.payAtCounter(975.45);
  await page.getByText("Pagamento confirmado").waitFor();
});

test("a page that nobody has touched notices that its order was paid, also after the line was down", async () => {
  const { sell } = await prepare();
  const order = await sell(50);
  const page = await system.open(order.path, phone);
  await page.getByText("Como quer pagar?").waitFor();
  // Only the browser is cut off. The payment below is sent by the test process, so it reaches the
  // server while the page cannot hear of it.
  await page.context().setOffline(true);
  await order.payAtCounter(50);
  await page.context().setOffline(false);
  await page.getByText("Pagamento confirmado").waitFor();
});

test("who types another card pays with that one, whatever the page reads meanwhile", async () => {
  const { sell } = await prepare();
  const order = await sell(75.9);
  // Starts on another page, because the route has to be in place before the checkout asks for its
  // data the first time.
  const page = await system.open("/", phone);
  // Lets the real answer through and adds a saved card to those that list payment methods. The
  // card carries the public key of the first method that has one; other answers stay as they are.
  await page.route("**/api/public/checkout/**", async (route) => {
    const answer = await route.fetch();
    const data = (await answer.json()) as { paymentMethods?: { integrationPublicKey?: string }[] };
    const { integrationPublicKey } = data.paymentMethods?.find((one) => one.integrationPublicKey) ?? {};
    const kept = { id: "kept", brand: "visa", lastFourDigits: "1111", expMonth: 12, expYear: 2039 };
    await route.fulfill({
      response: answer,
      json: data.paymentMethods ? { ...data, savedCards: [{ ...kept, integrationPublicKey }] } : data,
    });
  });
  await page.goto(system.url + order.path);
  await page.getByRole("radio", { name: /Cartão de crédito em até 3 vezes/ }).click();
  // The saved card is chosen by default. That is what could win again whenever the page reads its
  // data anew.
  await page.getByRole("radio", { name: /VISA final 1111/, checked: true }).waitFor();
  await page.getByRole("radio", { name: "Outro cartão" }).click();
  // The last digit is one too high, so the check digit is wrong: the Luhn sum is 31 and not 30.
  await typeCard(page, "4111 1111 1111 1112");
  await page.getByRole("button", { name: "Pagar agora" }).click();
  await page.getByText("Confira o número do cartão.").waitFor();
  await page.getByRole("radio", { name: "Outro cartão", checked: true }).waitFor();
  // After the refusal the choice and the security code must still be there, so that the payer
  // corrects the number and nothing else.
  assert.equal(await page.getByLabel("Código de segurança").inputValue(), card.code);
  await page.getByLabel("Número do cartão").fill(card.number);
  await page.getByRole("button", { name: "Pagar agora" }).click();
  await page.getByText("Pagamento confirmado").waitFor();
});

test("the gateway's own page sends its payer back once another amount is owed", async () => {
  const { sell } = await prepare();
  const order = await sell(120);
  const page = await system.open(order.path, phone);
  await page.getByRole("radio", { name: /Cartão na página do banco/ }).click();
  await page.getByRole("button", { name: "Ir para a página do banco" }).click();
  // Makes sure that the bank's page is open before the order changes; otherwise the payer might
  // never see the old amount there.
  await page.getByText("Número do cartão").waitFor();
  await order.add(15.5);
  await page.getByText(/não está mais aberta\. O valor a pagar mudou/).waitFor();
  await page.getByRole("button", { name: "Ver o valor de agora" }).click();
  // The way back leads to the new total, 120,00 + 15,50 = 135,50.
  await page.getByRole("radio", { name: /Cartão na página do banco\s*R\$\s135,50/ }).waitFor();
});
