/*
 * Drives shipments in a browser from loading the orders, through delivery or failure on the road,
 * to closing, payment and the final accounts. The tests make their data over the API, with sell
 * for the orders and truck for the shipment, then open finds that shipment in the list by its
 * plate. They share one system and one product, so each truck needs a plate of its own. A shipment
 * driven by Jonas Teles has to exist beforehand, because truck takes the driver's id from it.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { askAs, desktop, phone, useSystem } from "./system.ts";

const system = useSystem();
const driver = "jonas@serraazul.example";

/**
 * Holds the promise rather than the id, so calls of sell that overlap would still share one
 * product. The first call creates it with its own page, and later ones only await the result.
 */
let jar: Promise<string> | undefined;
const makeJar = async (page: Page) =>
  (
    await askAs<{ produto: { id: string } }>(page, "POST", "/produtos", {
      produto: { nome: "Pote", un: "UN", valorUnitario: 10, situacao: "ATIVO" },
    })
  ).produto.id;

/** Jars, each order for another customer of one city. */
async function sell(page: Page, name: string, quantidade: number, valorUnitario = 10): Promise<PedidoJson> {
  const produtoId = await (jar ??= makeJar(page));
  const pessoa = {
    nome: name,
    email: `${name.toLowerCase()}@correio.example`,
    endEndereco: `Rua ${name}`,
    endCidade: "Sabará",
    endUf: "MG",
  };
  const { pedido } = await askAs<{ pedido: PedidoJson }>(page, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos: [{ produtoId, quantidade, valorUnitario }] },
  });
  return pedido;
}

/** A truck with these orders, driven by the driver of the samples. */
async function truck(page: Page, plate: string, orders: PedidoJson[] = []): Promise<ShipmentJson> {
  const { shipmentList } = await askAs<{ shipmentList: ShipmentJson[] }>(page, "POST", "/shipments/list", {
    filter: { limit: 50 },
  });
  // The driver must turn up among the 50 shipments asked for. If none is his, find gives undefined
  // and reading driverPersonId from it throws here, before a truck is made.
  const driverPersonId = shipmentList.find(({ driverName }) => driverName === "Jonas Teles")!.driverPersonId;
  const { shipment } = await askAs<{ shipment: ShipmentJson }>(page, "POST", "/shipments", {
    shipment: { driverPersonId, vehiclePlate: plate },
  });
  // Orders are loaded in a second call because the path needs the id of the new shipment. Without
  // orders the call is left out and the truck stays empty, for a test that loads it through the
  // page.
  if (orders.length)
    await askAs(page, "POST", `/shipments/${shipment.id}/orders`, { ordersIds: orders.map(({ id }) => id) });
  // This is the answer to the creation, from before the orders were loaded. Whoever needs the
  // orders has to ask for the shipment again, as the delivery test does.
  return shipment;
}

async function open(page: Page, plate: string): Promise<void> {
  // A full load each time, so the page shows what was changed over the API meanwhile. The heading
  // is awaited because a click that follows at once could still meet the list.
  await page.goto(`${system.url}/carregamentos`);
  await page.getByRole("row").filter({ hasText: plate }).dblclick();
  await page.getByRole("heading", { name: "Pedidos do despacho" }).waitFor();
}

describe("shipments", () => {
  it("an order that is chosen again is offered as it was loaded, and what is gone is offered to nobody", async () => {
    const page = await system.signIn({ ...desktop, path: "/carregamentos" });
    const order = await sell(page, "Dalva", 10);
    await truck(page, "UMA1A11");
    await truck(page, "DUA2B22");
    // Loads the order on the open shipment and returns the quantity that was offered before
    // anything was typed. Without an argument the offer is accepted as it stands.
    const load = async (quantity?: string) => {
      await page.getByRole("button", { name: "Carregar pedidos" }).click();
      const picker = page.getByRole("dialog", { name: "Carregar pedidos" });
      // Those that wait longest come first, so a new one is searched for.
      await picker.getByLabel("Buscar na lista").fill(String(order.numero));
      await picker
        .getByRole("row")
        .filter({ hasText: String(order.numero) })
        .getByRole("checkbox")
        .check();
      await picker.getByRole("button", { name: "Carregar 1" }).click();
      const entry = page.getByLabel("Carregar Pote");
      await entry.waitFor();
      const offered = await entry.inputValue();
      if (quantity) await entry.fill(quantity);
      await page
        .getByRole("dialog", { name: "Quantidades a carregar" })
        .getByRole("button", { name: "Carregar", exact: true })
        .click();
      return offered;
    };
    await open(page, "UMA1A11");
    // Of the 10 jars sold the first truck is offered all and takes 6, so the second is offered 10
    // - 6 = 4. Back on the first, the offer is the 6 it already carries. The patterns fix only the
    // beginning, which leaves room for decimals after it.
    assert.match(await load("6"), /^10/);
    // The message has to appear before the next open, whose goto could otherwise cut off a request
    // still under way.
    await page.getByText("Pedidos adicionados com sucesso!").waitFor();
    await open(page, "DUA2B22");
    assert.match(await load(), /^4/);
    await page.getByText("4 Pote").waitFor();
    await open(page, "UMA1A11");
    assert.match(await load(), /^6/);
    await page.getByText("6 Pote").waitFor();
  });

  it("delivers once where the connection breaks, brings back what failed, and shows the customer each step", async () => {
    const page = await system.signIn({ ...desktop, path: "/configuracoes-entrega" });
    await page.getByLabel("Avisar o cliente sobre a entrega").check();
    await page.getByLabel("E-mail", { exact: true }).check();
    await page.getByLabel("Entregue", { exact: true }).check();
    await page.getByLabel("Assinatura").check();
    await page.getByLabel("E-mail: entregue").fill("Pote entregue: {{pedido.numero}}");
    await page.getByRole("button", { name: "Salvar" }).click();
    await page.getByText("Configurações salvas.").waitFor();
    await page.reload();
    // After the reload the values can only come from storage. The ticked box is awaited first
    // because inputValue() waits for the field, not for its saved text.
    await page.getByRole("checkbox", { name: "Avisar o cliente sobre a entrega", checked: true }).waitFor();
    assert.equal(await page.getByLabel("E-mail: entregue").inputValue(), "Pote entregue: {{pedido.numero}}");

    // The orders are made one after the other and loaded in this sequence, which the check of the
    // statuses further down relies on: Elza's first, Ivone's second.
    const [good, bad] = [await sell(page, "Elza", 2), await sell(page, "Ivone", 4)];
    const { id } = await truck(page, "RUA3C33", [good!, bad!]);
    await open(page, "RUA3C33");
    await page.getByRole("button", { name: "Conferir" }).click();
    await page.getByRole("button", { name: "Registrar saída" }).click();
    await page.getByRole("button", { name: "Concluir" }).waitFor();

    // Customers see this page without a session.
    const road = await system.signIn({ ...phone, user: driver });
    await road.goto(`${system.url}/entregas/${id}`);
    await road.getByRole("button", { name: "Entregar" }).click();
    await road.getByLabel("Quem recebeu?").fill("Porteiro Luís");
    const pad = road.getByRole("img", { name: "Assine dentro do quadro" });
    // The mouse works in page coordinates, so the corner of the pad is added to each point. The
    // stroke goes 90 to the right and 30 down in 8 moves, which gives the pad a line to draw
    // instead of a single jump.
    const { x, y } = (await pad.boundingBox())!;
    await road.mouse.move(x + 30, y + 40);
    await road.mouse.down();
    await road.mouse.move(x + 120, y + 70, { steps: 8 });
    await road.mouse.up();
    // It arrives, and nobody hears of it.
    await road.route("**/delivery", async (route) => {
      // The fetch lets the server record the delivery, and the abort then hides the answer, so the
      // page must take it for unsent. The catch covers a request that has already gone away when
      // it is aborted, for example through the reload.
      await route.fetch();
      // The page tries again while the line comes back.
      await route.abort().catch(() => undefined);
    });
    await road.getByRole("button", { name: "Confirmar entrega" }).click();
    await road.getByText("1 registro aguarda a conexão").waitFor();
    // The route is lifted before the reload, so that the waiting record can get its answer. It has
    // to outlive the reload too, since the page starts afresh there.
    await road.unroute("**/delivery");
    await road.reload();
    await road.getByText("aguarda a conexão").waitFor({ state: "detached" });
    await road.getByText("Entregue", { exact: true }).waitFor();
    await road.getByRole("button", { name: "Não entregue" }).click();
    await road.getByLabel("Por que não foi entregue?").fill("Ivone viajou");
    await road.getByRole("button", { name: "Registrar falha" }).click();
    await road.getByText("Não entregue", { exact: true }).first().waitFor();

    await open(page, "RUA3C33");
    await page.getByRole("button", { name: "Concluir" }).click();
    await page.getByRole("button", { name: "Sim" }).click();
    await page.getByText("Devolvido").waitFor();
    const { shipment } = await askAs<{ shipment: ShipmentJson }>(page, "GET", `/shipments/${id}`);
    // One attempt each: sending Elza's delivery again added none, and bringing Ivone's order back
    // is not counted as another try.
    assert.deepEqual(
      shipment.orders!.map(({ deliveryStatus, attempts }) => [deliveryStatus, attempts!.length]),
      [
        ["DELIVERED", 1],
        ["RETURNED", 1],
      ],
    );
    const { pedido } = await askAs<{ pedido: PedidoJson }>(page, "GET", `/pedidos/${good!.id}`);
    assert.deepEqual(
      pedido.delivery!.statusHistory!.map(({ status }) => status),
      ["OUT_FOR_DELIVERY", "DELIVERED"],
    );

    const outbox = await system.open("/caixa-de-saida");
    // Exactly one notice, although the delivery was sent again after the lost answer.
    assert.equal(await outbox.getByText(`Seu pedido ${good!.numero} foi entregue`).count(), 1);
    const customer = await system.open(`/rastreio/${shipment.orders![0]!.trackingCode}`, phone);
    await customer.getByText("O pedido chegou.").waitFor();
    // Whoever has the tracking code can open this page, so the customer, the person who received
    // the order and the city from sell must not appear on it.
    assert.doesNotMatch(await customer.locator("body").innerText(), /Elza|Luís|Sabará/);
    // The settings belong to the system that the tests share, so an empty config is put back for
    // those that follow.
    await askAs(page, "PUT", "/shipment-config", { config: {} });
  });

  it("after a delivery that could not be recorded, the buttons act on the orders that stay ticked", async () => {
    const page = await system.signIn({ ...desktop, path: "/carregamentos" });
    const sold = [await sell(page, "Alba", 1), await sell(page, "Bela", 1), await sell(page, "Zulmira", 1)];
    const { id } = await truck(page, "TIC5E55", sold);
    // The steps are awaited in turn, because the check comes before the departure.
    for (const step of ["check", "start"]) await askAs(page, "POST", `/shipments/${id}/${step}`);
    await open(page, "TIC5E55");
    const box = (name: string) => page.getByRole("row").filter({ hasText: name }).getByRole("checkbox");
    // The boxes are ticked before the failure is recorded over the API, so the page still holds
    // Bela's order as open when the delivery is sent.
    for (const name of ["Alba", "Bela", "Zulmira"]) await box(name).check();
    // Meanwhile a colleague hears from the driver.
    const failed = { orderId: sold[1]!.id, newStatus: "DELIVERY_FAILED", failureReason: "Portão fechado" };
    await askAs(page, "POST", `/shipments/${id}/delivery`, failed);
    await page.getByRole("button", { name: "Marcar como Entregue" }).click();
    await page.getByLabel("Nome do recebedor").fill("Portaria");
    await page.getByRole("button", { name: "Confirmar" }).click();
    await page.getByText("Enquanto isso, outra pessoa registrou").waitFor();
    await page.getByRole("row").filter({ hasText: "Alba" }).getByText("Entregue", { exact: true }).waitFor();
    const ticked = () => Promise.all(["Alba", "Bela", "Zulmira"].map((name) => box(name).isChecked()));
    // Alba's delivery was recorded, so her tick goes. Bela and Zulmira keep theirs, and the
    // selection matches what the user sees.
    assert.deepEqual(await ticked(), [false, true, true]);
    for (const name of ["Bela", "Zulmira"]) await box(name).uncheck();
    // With the last two boxes cleared nothing may be left selected. If Alba's order still counted
    // behind its empty box, both buttons would stay enabled.
    assert.equal(await page.getByRole("button", { name: "Marcar como Entregue" }).isDisabled(), true);
    assert.equal(await page.getByRole("button", { name: "Registrar Falha" }).isDisabled(), true);
  });

  it("closes what is paid, takes the money for the rest and accounts for all of it", async () => {
    const page = await system.signIn({ ...desktop, path: "/carregamentos" });
    // The prices make up the sums below: 121.50 + 80 + 45.50 = 247, the total of the accounts.
    // Nair's 121.50 is paid beforehand, which leaves 125.50 to receive, and 130 in cash gives 4.50
    // change.
    const sold = [
      await sell(page, "Nair", 1, 121.5),
      await sell(page, "Odete", 1, 80),
      await sell(page, "Zilda", 1, 45.5),
    ];
    const { paymentMethodList } = await askAs<{ paymentMethodList: { id: string; tipoPagamento: string }[] }>(
      page,
      "POST",
      "/payment-method/list",
      {},
    );
    const cash = paymentMethodList.find(({ tipoPagamento }) => tipoPagamento === "DINHEIRO")!;
    await askAs(page, "POST", `/pedidos/${sold[0]!.id}/payments`, {
      payments: [{ formaPagamentoId: cash.id, valorPago: 121.5 }],
      skipFinancialPostings: true,
    });
    await truck(page, "CXA4D44", sold);
    await open(page, "CXA4D44");
    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Faturar pedidos").click();
    await page.getByText("Deseja faturar 3 pedido(s) pendente(s)?").waitFor();
    await page.getByRole("button", { name: "Sim, Faturar" }).click();
    // Three orders are put forward but only Nair's is paid in full, so just one is closed at this
    // step. The other two follow once the money is taken.
    await page.getByText("1 pedido(s) faturado(s) com sucesso.").waitFor();
    // In these patterns \s also matches the non-breaking space that currency formatting puts after
    // R$.
    await page.getByRole("button", { name: /Receber R\$\s125,50/ }).click();
    const money = page.getByLabel("Dinheiro");
    await money.waitFor();
    await money.fill("130");
    await page.keyboard.press("F2");
    await page.getByText(/Troco: R\$\s4,50/).waitFor();
    await page.getByText("Recebimento concluído.").waitFor();
    const closed = page.getByRole("row").filter({ hasText: "FECHADO" });
    // nth counts from zero, so this waits for the third closed row. The count after it makes sure
    // that there are no more than three.
    await closed.nth(2).waitFor();
    assert.equal(await closed.count(), 3);

    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Prestação de contas").click();
    // The total may stand in the frame or on the page itself, and either will do. The last first()
    // picks one where both match, since waitFor fails on a locator with several matches.
    await page
      .frameLocator("iframe")
      .getByText(/R\$\s247,00/)
      .first()
      .or(page.getByText(/R\$\s247,00/).last())
      .first()
      .waitFor();
  });
});
