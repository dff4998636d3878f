/*
 * Runs shipments from loading to settlement through the gateway's routes, against a test company
 * that is built once for all tests. The small helpers sell an order, make a truck, load it and
 * send it off, and the tests combine them and then look at the answers or at the stored records.
 * Because the company is shared, records and the shipment config stay for the tests that follow;
 * some tests put the config back at their end. The stages are created midway, so the tests that
 * expect stage names rely on that earlier one having run.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { InvoiceOrdersResponseJson, ShipmentJson, TrackByCodeResponseJson } from "#schema/shipment/shipment_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { defaultPipelines } from "../orders/shared/defaultPipelines.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { noticesAtRest } from "./notices.ts";
import { storeLinks } from "../production/links.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", endCidade: "Recife" }]);
  ana = shop.as("loja.admin");
  // The price of 10 makes amounts easy to trace: unless a test gives another price, an order is
  // worth ten times its quantity.
  ana.records(ProdutoSchema).create({ nome: "Pote", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "pote");
  ana.records(PersonSchema).create({ name: "Rita Souza" }, "rita");
  // This person is linked to the user who makes the calls, so trucks driven by João show up under
  // "/shipments/mine" for the same context.
  ana.records(PersonSchema).create({ name: "João", usuarioId: "loja.admin" }, "joao");
});
afterAll(() => shop.close());

const post = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
/**
 * Each order has exactly one product line, which load and loaded rely on when they take the first
 * one. The customer's name, phone and city are given with the order itself.
 */
const sell = async (quantidade: number, valorUnitario = 10) =>
  (
    await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { id: "rita", nome: "Rita Souza", telefone: "81999990000", endCidade: "Recife" },
        produtos: [{ produtoId: "pote", quantidade, valorUnitario }],
      },
    })
  ).pedido;
const truck = async () =>
  (await post<{ shipment: ShipmentJson }>("/shipments", { shipment: { driverPersonId: "joao" } })).shipment;
/**
 * The quantity is what shall be on this truck for the order line, not an addition: loading 6 twice
 * leaves 6.
 */
const load = (id: string | undefined, order: PedidoJson, quantity: number) =>
  post<{ shipment: ShipmentJson }>(`/shipments/${id}/orders`, {
    items: [{ orderId: order.id, orderItemId: order.produtos![0]!.id, quantity }],
  });
/**
 * Gives the loaded quantity for each order of a shipment, in the sequence of the shipment's list.
 */
const loaded = ({ orders: list = [] }: ShipmentJson) => list.map(({ items = [] }) => items[0]?.quantity);
/**
 * The check has to come before the start, which is refused without it. Callers that expect a
 * refusal get it from whichever of the two steps raises it.
 */
const leave = async (id: string | undefined) => {
  await post(`/shipments/${id}/check`);
  return (await post<{ shipment: ShipmentJson }>(`/shipments/${id}/start`)).shipment;
};

it("loads no more than was ordered, whoever loads it and however often", async () => {
  const order = await sell(10);
  const sold = order.produtos![0]!;
  const [one, two, three] = [await truck(), await truck(), await truck()];
  await load(one.id, order, 6);
  // With 6 of 10 on the first truck, two others reach for the remaining 4 at once. Just one may
  // get them; sorting makes the expectation independent of which one wins.
  expect((await Promise.all([outcome(load(two.id, order, 4)), outcome(load(three.id, order, 4))])).toSorted()).toEqual([
    expect.stringContaining("NOT_ENOUGH_LEFT"),
    "done",
  ]);
  // The truck's own 6 do not count against it, so the same load can be repeated. Its upper bound
  // is 10 less the 4 on another truck, hence the refusal of 7 with 6 left.
  expect(loaded((await load(one.id, order, 6)).shipment)).toEqual([6]);
  expect(await outcome(load(one.id, order, 7))).toContain("só restam 6");
  // This holds whoever won the race: either the cancelled truck gives its 4 back, or the third one
  // already has them and merely repeats its load.
  await post(`/shipments/${two.id}/cancel`, { reason: "Caminhão quebrou" });
  expect(await outcome(load(three.id, order, 4))).toBe("done");
  // The order shrinks to 5 while 6 are on the truck, so the truck must not leave with more than is
  // sold.
  await shop.call(ana, "PUT", `/pedidos/${order.id}/produtos/${sold.id}`, { product: { ...sold, quantidade: 5 } });
  expect(await outcome(leave(one.id))).toContain("menos itens do que foi carregado");
});

it("offers for loading what waits and is not wholly on other trucks", async () => {
  const [whole, part, delivered] = [await sell(3), await sell(3), await sell(1)];
  // A delivery time on the order is enough to take it off the offer, although no truck has carried
  // it.
  orders(ana).update(delivered.id!, { ...orders(ana).get(delivered.id!), dataHoraEntrega: new Date().toISOString() });
  const [one, two] = [await truck(), await truck()];
  await load(one.id, whole, 3);
  await load(one.id, part, 2);
  const offered = async (forShipmentId: string | undefined) => {
    const { pedidoList = [] } = await post<{ pedidoList?: PedidoJson[] }>("/pedidos/list", { forShipmentId });
    return [whole, part, delivered].map(({ id }) => pedidoList.some((order) => order.id === id));
  };
  // For the second truck, all 3 of the first order are taken, while 1 of 3 is left of the other
  // one.
  expect(await offered(two.id)).toEqual([false, true, false]);
  // Whoever loads the first truck may still change how much goes onto it.
  expect(await offered(one.id)).toEqual([true, true, false]);
  // Cancelling gives the goods back, so the order that was wholly loaded is offered to the other
  // truck again.
  await post(`/shipments/${one.id}/cancel`, { reason: "Caminhão quebrou" });
  expect(await offered(two.id)).toEqual([true, true, false]);
});

it("offers neither what was taken along at the till, nor what the staff says has arrived, also without stages", async () => {
  const [arrived, early, till, phoned] = [await sell(1), await sell(1), await sell(1), await sell(1)];
  // The staff's confirmation counts as arrival, so this order is not offered afterwards.
  await post(`/pedidos/${arrived.id}/confirma-recebimento`);
  // A customer's word for what has not left keeps nobody from sending it.
  const { url } = await shop.call<{ url: string }>(ana, "GET", `/pedidos/${early.id}/link-recebimento`);
  // The public confirmation needs the token, which is the last part of the link's path.
  const token = url.split("/").at(-1);
  await post(`/public/recebimento/loja/${early.id}`, { confirmerName: "Rita", token });
  const deviceInfo = { appType: "APP_TYPE_PDV" as const };
  // Both of these orders have the same device type and differ in their state: the closed one
  // counts as taken along, the open one still waits for a truck.
  orders(ana).update(till.id!, { ...orders(ana).get(till.id!), deviceInfo, situacao: "FECHADO" });
  orders(ana).update(phoned.id!, { ...orders(ana).get(phoned.id!), deviceInfo });
  // The truck stays empty; only its id is needed, to ask what could be loaded onto it.
  const { id: forShipmentId } = await truck();
  const offered = async (filter = {}) => {
    const { pedidoList = [] } = await post<{ pedidoList?: PedidoJson[] }>("/pedidos/list", { forShipmentId, filter });
    return [arrived, early, till, phoned].map(({ id }) => pedidoList.some((order) => order.id === id));
  };
  // The default list leaves out the confirmed order and the one closed at the till. Asking for the
  // latter by its number brings it up nevertheless.
  expect(await offered()).toEqual([false, true, false, true]);
  // It was paid at the till, and is delivered all the same.
  expect(await offered({ main: String(till.numero) })).toEqual([false, false, true, false]);
});

it("sends the driver to where the customer lives by now, and tells him what to collect", async () => {
  const home = { id: "1", address: "Rua do Lago", number: "7", city: "Recife", state: "PE" };
  // Only the id and the street differ from the first address, so the aunt's house has the number 7
  // as well.
  const aunt = { ...home, id: "2", address: "Rua da Tia" };
  const { id = "" } = ana.records(PersonSchema).create({ name: "Marta", address: [home, aunt] });
  const sold = async (pessoa = {}) =>
    (
      await post<{ pedido: PedidoJson }>("/pedidos", {
        pedido: { tipo: "ped", pessoa: { id, ...pessoa }, produtos: [{ produtoId: "pote", quantidade: 3 }] },
      })
    ).pedido;
  // One order names only the customer and follows his record; the other carries an address of its
  // own, which later moves must not touch.
  const [own, typed] = [await sold(), await sold({ nome: "Marta", endEndereco: "Rua da Mãe", endNumero: "1" })];
  // This order takes the second address from the customer's record at the time of sale.
  const chosen = await sold(customerOf(ana.records(PersonSchema).get(id), aunt.id));
  const { id: truckId } = await truck();
  for (const order of [own, typed, chosen]) await load(truckId, order, 3);
  // The whole address list is replaced, so the aunt's address vanishes from the record too. The
  // order that was sold to it must keep it all the same.
  const move = (address: string) =>
    ana.records(PersonSchema).update(id, { ...ana.records(PersonSchema).get(id), address: [{ ...home, address }] });
  const stops = ({ orders: list = [] }: ShipmentJson) => list.map(({ address, toCollect = 0 }) => [address, toCollect]);
  move("Rua Nova");
  // The check brings the addresses up to date: only the first stop has moved. Each order has 3
  // pots at the product's price of 10, so 30 is to be collected at each door.
  const { shipment } = await post<{ shipment: ShipmentJson }>(`/shipments/${truckId}/check`);
  expect(stops(shipment)).toEqual([
    ["Rua Nova, 7", 30],
    ["Rua da Mãe, 1", 30],
    ["Rua da Tia, 7", 30],
  ]);
  // What is paid later, as agreed, is not asked for at the door.
  const planned = { id: "later", situacao: "LANCADO", tipoPagamento: "BOLETO", valorPago: 30 };
  // The entered payment of 30 covers the whole order, and its type is one that is paid later, so
  // the amount at the door falls to 0.
  changeOrder(ana, own.id!, (order) => ({ ...order, pagamentos: [planned] }));
  // A second move between check and start shows that the start reads the address afresh as well.
  move("Rua Velha");
  const { shipment: left } = await post<{ shipment: ShipmentJson }>(`/shipments/${truckId}/start`);
  expect(stops(left)).toEqual([
    ["Rua Velha, 7", 0],
    ["Rua da Mãe, 1", 30],
    ["Rua da Tia, 7", 30],
  ]);
  // The report comes back as JSON text. What the driver owes must agree with what he was told to
  // collect at each stop.
  const paper = await post<{ response: { data: string } }>(`/shipments/${truckId}/settlement`);
  expect((JSON.parse(paper.response.data) as { data: PedidoJson[] }).data.map(({ divida }) => divida)).toEqual([
    0, 30, 30,
  ]);
  // He phones while the driver is on his way.
  changeOrder(ana, own.id!, (order) => ({ ...order, delivery: { deliveryInstructions: "Para Dona Lúcia" } }));
  // Even after the truck has left, the driver's own list follows the customer's record and the
  // order's instructions.
  move("Rua do Cais");
  const { shipmentList = [] } = await post<{ shipmentList?: ShipmentJson[] }>("/shipments/mine");
  expect(stops(shipmentList.find((one) => one.id === truckId)!)[0]).toEqual(["Rua do Cais, 7", 0]);
  expect(shipmentList.find((one) => one.id === truckId)!.orders![0]!.instructions).toBe("Para Dona Lúcia");
});

it("lets each of two drivers ask for the goods that he brings, and no customer pay twice", async () => {
  const order = await sell(10);
  // The function reads trucks, which is declared below it; that works because it is first called
  // after the trucks exist.
  const asked = async () => {
    const { shipmentList = [] } = await post<{ shipmentList?: ShipmentJson[] }>("/shipments/mine");
    return trucks.map(({ id }) => shipmentList.find((one) => one.id === id)?.orders?.[0]?.toCollect);
  };
  const trucks = [await truck(), await truck()];
  for (const [index, { id }] of trucks.entries()) {
    // The first truck gets 3 and the second 7 of the 10 pots, so their drivers ask for 30 and 70
    // of the 100.
    await load(id, order, index ? 7 : 3);
    await post(`/shipments/${id}/check`);
    await post(`/shipments/${id}/start`);
  }
  expect(await asked()).toEqual([30, 70]);
  await post(`/shipments/${trucks[0]!.id}/delivery`, {
    orderId: order.id,
    newStatus: "DELIVERED",
    recipientName: "Rita",
  });
  // The first delivery must not change the second driver's share: his 7 pots are still worth 70.
  expect((await asked())[1]).toBe(70);
  const createdAt = new Date().toISOString();
  // The entered payment covers the full 100, so invoicing does not stop at missing money and
  // reaches the case of a partly delivered order.
  const planned = { id: "door", createdAt, situacao: "LANCADO", tipoPagamento: "DINHEIRO", valorPago: 100 };
  changeOrder(ana, order.id!, (sold) => ({ ...sold, pagamentos: [planned] }));
  // The office books what the first driver has brought, once.
  for (let time = 0; time < 2; time++) {
    const { results } = await post<InvoiceOrdersResponseJson>(`/shipments/${trucks[0]!.id}/invoice`);
    expect(results).toMatchObject([{ success: false, message: expect.stringContaining("Falta entregar uma parte") }]);
    expect(orders(ana).get(order.id!).pagamentos).toMatchObject([
      { situacao: "EFETIVADO", valorPago: 30 },
      { situacao: "LANCADO", valorPago: 70 },
    ]);
  }
  expect((await asked())[1]).toBe(70);
});

it("loads no more than is finished of what is made for the order", async () => {
  const order = await sell(20);
  // Of the 20 that are being produced for this order line, 9 are finished, and only those may be
  // loaded.
  const demand = { saleOrderId: order.id, saleOrderItemId: order.produtos![0]!.id, quantity: 20, fulfilledQuantity: 9 };
  storeLinks(ana, ana.records(ProductionOrderSchema).create({ status: "IN_PROGRESS", demands: [demand] }));
  const [one, two] = [await truck(), await truck()];
  // This takes all 9 finished pieces, so the second truck finds nothing, and the first one cannot
  // go up to 10 although 20 are ordered.
  await load(one.id, order, 9);
  expect(await outcome(load(two.id, order, 9))).toContain(
    "não resta nada para carregar. O resto ainda não foi produzido",
  );
  expect(await outcome(load(one.id, order, 10))).toContain("só restam 9");
});

it("cuts from the order that was loaded last", async () => {
  const { id } = await truck();
  // The orders are loaded one after the other, because the cut depends on their sequence. Together
  // they hold 12, so a cut of 13 is refused.
  for (const quantity of [5, 4, 3]) await load(id, await sell(quantity), quantity);
  expect(await outcome(post(`/shipments/${id}/cut`, { productId: "pote", quantity: 13 }))).toContain("só tem 12");
  // Cutting 4 takes all 3 of the last order, which drops off the truck, and then 1 of the 4 before
  // it. That leaves 5 and 3.
  expect(
    loaded(
      (await post<{ shipment: ShipmentJson }>(`/shipments/${id}/cut`, { productId: "pote", quantity: 4 })).shipment,
    ),
  ).toEqual([5, 3]);
  // The bound follows the earlier cut: 12 less 4 leaves 8.
  expect(await outcome(post(`/shipments/${id}/cut`, { productId: "pote", quantity: 9 }))).toContain("só tem 8");
});

it("delivers once, brings back what failed, and shows the customer each step without a name", async () => {
  const [good, bad] = [await sell(2), await sell(4)];
  const { id } = await truck();
  await load(id, good, 2);
  await load(id, bad, 4);
  expect(await outcome(post(`/shipments/${id}/start`))).toContain("Confira");
  await leave(id);
  expect(await outcome(load(id, good, 1))).toContain("já saiu");
  // The same delivery is reported twice, as a driver might send it again. It must leave one
  // attempt and not two, which is checked after the trip.
  for (let tries = 0; tries < 2; tries++)
    await post(`/shipments/${id}/delivery`, {
      orderId: good.id,
      newStatus: "DELIVERED",
      recipientName: "Porteiro Luís",
    });
  await post(`/shipments/${id}/delivery`, {
    orderId: bad.id,
    newStatus: "DELIVERY_FAILED",
    failureReason: "Rita não estava",
  });
  expect(orders(ana).get(good.id!).dataHoraEntrega).toBeTruthy();
  // One delivered order is enough to keep the whole shipment from being cancelled.
  expect(await outcome(post(`/shipments/${id}/cancel`, { reason: "Engano" }))).toContain("já foi entregue");
  const { shipment } = await post<{ shipment: ShipmentJson }>(`/shipments/${id}/complete`);
  // The delivered order of 2 pots is listed with 20. The other came back, so it appears with 0, as
  // the driver answers for no money there.
  const paper = await post<{ response: { data: string } }>(`/shipments/${id}/settlement`);
  expect(JSON.parse(paper.response.data)).toMatchObject({
    title: "Prestação de contas",
    data: [{ valorTotal: 20 }, { valorTotal: 0 }],
  });
  // Completing the trip turns the failed delivery into a return without adding an attempt of its
  // own.
  expect(shipment.orders?.map(({ deliveryStatus, attempts = [] }) => [deliveryStatus, attempts.length])).toEqual([
    ["DELIVERED", 1],
    ["RETURNED", 1],
  ]);
  // Goods that came back may go onto another truck, while a delivered order may not be loaded
  // again.
  expect(await outcome(load((await truck()).id, bad, 4))).toBe("done");
  expect(await outcome(load((await truck()).id, good, 1))).toContain("já foi entregue");

  const tracked = await shop.call<TrackByCodeResponseJson>(
    ana,
    "GET",
    `/public/rastreio/${shipment.orders![0]!.trackingCode}`,
  );
  expect(tracked).toMatchObject({ orderNumber: good.numero, currentStatus: "DELIVERED" });
  // Sorting leaves only the set of steps to compare, so the sequence of the events in the answer
  // does not matter.
  expect(tracked.events?.map(({ status }) => status).toSorted()).toEqual(["DELIVERED", "OUT_FOR_DELIVERY", "PENDING"]);
  // Searches the entire answer as text, so that a name or city in whatever field would be noticed.
  expect(JSON.stringify(tracked)).not.toMatch(/Rita|Luís|Recife/);
  expect(await outcome(shop.call(ana, "GET", "/public/rastreio/adivinhado"))).toContain("NOT_FOUND");
});

it("leads the customer to the company's own page, by the copied link as by the message", async () => {
  // The tracking code is appended to this address. The notice uses the same link through its
  // placeholder, and only the dispatch triggers it.
  const config = {
    publicTrackingUrl: "https://loja.example/onde/",
    notifyRecipient: true,
    notificationChannels: ["EMAIL"],
    notifyOnStatus: ["DISPATCHED"],
    templateEmailDispatched: "Siga: {{entrega.link}}",
  };
  await shop.call(ana, "PUT", "/shipment-config", { config });
  const [{ id }, order, other] = [await truck(), await sell(1), await sell(1)];
  // The notice goes out by e-mail, so the order needs an address; the helper that sells gives
  // none.
  orders(ana).update(order.id!, { ...order, pessoa: { ...order.pessoa, email: "rita@casa.example" } });
  await load(id, order, 1);
  const { orders: [sent] = [] } = await leave(id);
  const ask = (orderId?: string) => post<{ link: string }>(`/shipments/${id}/tracking-link`, { orderId });
  const { link } = await ask(order.id);
  expect(link).toBe(`https://loja.example/onde/${sent!.trackingCode}`);
  expect(ana.records(MessageSchema).list({ match: { documentId: order.id! } })[0]?.content).toContain(link);
  // The second order was never loaded onto this truck, so no link is given for it.
  expect(await outcome(ask(other.id))).toContain("não está mais neste carregamento");
  // Without an address of the company's own, the link leads to the tracking page under
  // "/rastreio/".
  await shop.call(ana, "PUT", "/shipment-config", { config: {} });
  expect((await ask(order.id)).link).toMatch(/^http.*\/rastreio\/[\w-]/);
});

it("tells him by the official WhatsApp account for which Meta approved the text", async () => {
  // Two connected accounts, of which the first is the default. The template is approved for the
  // second alone, so choosing the default would be wrong here.
  const accounts = ["Centro", "Filial"].map((name) =>
    ana.records(IntegrationSchema).create({
      name,
      channel: "CHANNEL_WHATSAPP_OFFICIAL",
      status: "INTEGRATION_STATUS_CONNECTED",
      isDefault: name === "Centro",
      connectionFieldValues: { business_account_id: name },
    }),
  );
  const [, { id: approved = "" }] = accounts as [IntegrationJson, IntegrationJson];
  ana.records(MessageTemplateSchema).create({
    name: "Saiu",
    eventType: "vendas.pedido.enviado",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    content: "Saiu, {{cliente.nome}}.",
    whatsappOfficial: { name: "saiu", status: "APPROVED", approved: true, integrationIds: [approved] },
  });
  const config = { notifyRecipient: true, notificationChannels: ["WHATSAPP"], notifyOnStatus: ["DISPATCHED"] };
  await shop.call(ana, "PUT", "/shipment-config", { config });
  const [{ id }, order] = [await truck(), await sell(1)];
  await load(id, order, 1);
  await leave(id);
  // One message is expected, with the customer's name filled in and sent by the approved account.
  expect(ana.records(MessageSchema).list({ match: { documentId: order.id! } })).toMatchObject([
    { content: "Saiu, Rita Souza.", integrationId: approved },
  ]);
  // The accounts are removed again, as the company and its records are shared with the tests that
  // follow.
  for (const account of accounts) ana.records(IntegrationSchema).remove(account.id!);
});

it("tells a customer once that his goods do not come, also where nobody was at his door", async () => {
  const config = {
    notifyRecipient: true,
    notificationChannels: ["EMAIL"],
    notifyOnStatus: ["FAILED"],
    templateEmailFailed: "Não deu certo.",
  };
  await shop.call(ana, "PUT", "/shipment-config", { config });
  const sold = [await sell(1), await sell(1), await sell(1)];
  for (const order of sold)
    orders(ana).update(order.id!, { ...order, pessoa: { ...order.pessoa, email: "rita@casa.example" } });
  // The first order fails at the door, the second is delivered, and of the third the driver says
  // nothing.
  const [tried, brought, forgotten] = sold;
  // Counts the messages for each order in the sequence of sold, so a row such as 1, 0, 1 reads as
  // tried, brought and forgotten.
  const told = () => sold.map(({ id }) => ana.records(MessageSchema).count({ match: { documentId: id! } }));
  const { id } = await truck();
  for (const order of sold) await load(id, order, 1);
  await leave(id);
  const say = (order: PedidoJson | undefined, newStatus: string) =>
    post(`/shipments/${id}/delivery`, { orderId: order!.id, newStatus, failureReason: "Portão fechado" });
  await say(tried, "DELIVERY_FAILED");
  await say(brought, "DELIVERED");
  await post(`/shipments/${id}/complete`);
  // Completing tells the customer of the forgotten order. Doing it a second time must send nothing
  // more, and the customer who was told at the failed attempt is not told again.
  await post(`/shipments/${id}/complete`);
  expect(told()).toEqual([1, 0, 1]);

  const second = await truck();
  await load(second.id, forgotten!, 1);
  // This truck never left, so its cancellation is no news for the customer and the counts stay the
  // same.
  await post(`/shipments/${second.id}/cancel`, { reason: "Ainda no pátio" });
  expect(told()).toEqual([1, 0, 1]);
  const third = await truck();
  await load(third.id, forgotten!, 1);
  await leave(third.id);
  // Here the truck was already on the road when it was cancelled, so the same customer is told of
  // this second failure and his count rises from 1 to 2.
  await post(`/shipments/${third.id}/cancel`, { reason: "Quebrou" });
  expect(told()).toEqual([1, 0, 2]);
});

it("moves orders to the road and back in their stages, and a confirmed receipt to its end", async () => {
  // Until here the company has no stages. They stay for the later tests, which move orders by
  // stage ids such as "ped-entregue".
  for (const pipeline of defaultPipelines) ana.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
  const [good, bad] = [await sell(1), await sell(1)];
  const stages = () => [good, bad].map(({ id }) => orders(ana).get(id!).acompanhamento?.name);
  // The starting stage is remembered rather than written out, since the failed order has to return
  // to exactly this one.
  const start = stages()[0];
  const { id } = await truck();
  await load(id, good, 1);
  await load(id, bad, 1);
  await leave(id);
  expect(stages()).toEqual(["Em rota", "Em rota"]);
  await post(`/shipments/${id}/delivery`, { orderId: good.id, newStatus: "DELIVERED", recipientName: "Rita" });
  // Nobody reported anything for the second order, so completing the trip counts it as brought
  // back and returns its stage.
  await post(`/shipments/${id}/complete`);
  expect(stages()).toEqual(["Entregue", start]);
  // A confirmed receipt takes the order to its last stage without a truck.
  await post(`/pedidos/${bad.id}/confirma-recebimento`);
  expect(stages()).toEqual(["Entregue", "Entregue"]);
});

it("brings nothing that somebody without a name has bought, until that is asked for", async () => {
  const cash = { nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true } as const;
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(cash);
  const produtos = [{ produtoId: "pote", quantidade: 1, valorUnitario: 10 }];
  // The order is sold without a customer, then paid in full and moved to a stage, so only the
  // question of delivery is left open.
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", produtos } });
  const payments = [{ formaPagamentoId, valorPago: 10 }];
  await post(`/pedidos/${pedido.id}/payments`, { payments });
  // The mask names just the fields of the body, so each change leaves the rest of the order as it
  // is.
  const change = (body: PedidoJson) =>
    shop.call(ana, "PUT", `/pedidos/${pedido.id}`, { pedido: body, updateMask: { paths: Object.keys(body) } });
  await post(`/pedidos/${pedido.id}/acompanhamento`, { acompanhamentoId: "ped-pronto" });
  const rita = ana.records(PersonSchema).create({ name: "Rita Souza" });
  // Adding the customer afterwards is not enough to make the order loadable; only the expected
  // delivery date below does that.
  await change({ pessoa: { id: rita.id, nome: rita.name } });
  const { id } = await truck();
  expect(await outcome(load(id, pedido, 1))).toContain("sem nome");
  await change({ previsaoEntrega: new Date().toISOString() });
  expect(await outcome(load(id, pedido, 1))).toBe("done");
});

it("of two trucks, the one that comes back takes the order off the road, and off its end", async () => {
  const order = await sell(10);
  const [one, two] = [await truck(), await truck()];
  await load(one.id, order, 6);
  await load(two.id, order, 4);
  const stage = () => orders(ana).get(order.id!).acompanhamento?.name;
  // Both trucks carry a part of the order, 6 and 4. The stage is read before they leave, to
  // compare with it when goods come back.
  const start = stage();
  for (const { id } of [one, two]) await leave(id);
  const say = ({ id }: ShipmentJson, newStatus: string) =>
    post(`/shipments/${id}/delivery`, { orderId: order.id, newStatus, failureReason: "Portão fechado" });
  await say(one, "DELIVERED");
  await post(`/shipments/${one.id}/complete`);
  // The second truck ends its trip without a word on the order, so its 4 pots are back and the
  // order leaves the road, although the other 6 were delivered.
  await post(`/shipments/${two.id}/complete`);
  expect(stage()).toBe(start);
  // Recording the delivery after the trip is allowed. Now both parts have arrived, and the order
  // reaches its end.
  await say(two, "DELIVERED");
  expect(stage()).toBe("Entregue");
  // Correcting the first truck's entry makes a part missing again, so the order must leave its
  // last stage.
  await say(one, "DELIVERY_FAILED");
  expect(stage()).toBe(start);
});

it("the driver goes to the customer and the address that the order has now", async () => {
  const order = await sell(1);
  const { id } = await truck();
  await load(id, order, 1);
  // Changes the customer on the order itself and reads the shipment anew, which must show the
  // order's present name and city, both before and after the truck leaves.
  const goesTo = async (pessoa: PedidoJson["pessoa"]) => {
    await shop.call(ana, "PUT", `/pedidos/${order.id}`, { pedido: { ...orders(ana).get(order.id!), pessoa } });
    const { shipment } = await shop.call<{ shipment: ShipmentJson }>(ana, "GET", `/shipments/${id}`);
    return [shipment.orders![0]!.customerName, shipment.orders![0]!.city];
  };
  expect(await goesTo({ id: "rita", nome: "Rita Souza", endCidade: "Olinda" })).toEqual(["Rita Souza", "Olinda"]);
  await leave(id);
  expect(await goesTo({ id: "joao", nome: "João", endCidade: "Recife" })).toEqual(["João", "Recife"]);
});

it("delivered before midnight without a connection, it was delivered in the old year", async () => {
  // Only the date is faked, so real timers go on running and the calls can finish. Months count
  // from 0, so 11 is December.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 11, 31, 20) });
  const order = await sell(1);
  const { id } = await truck();
  await load(id, order, 1);
  await leave(id);
  vi.setSystemTime(new Date(2027, 0, 1, 0, 20));
  // The driver was at the door at 23:50, but his entry arrives at 00:20 in the new year. The order
  // must keep the earlier time.
  const happenedAt = new Date(2026, 11, 31, 23, 50).toISOString();
  await post(`/shipments/${id}/delivery`, { orderId: order.id, newStatus: "DELIVERED", happenedAt });
  // The real clock returns before the expectations, so that a failing one does not leave the later
  // tests in a false year.
  vi.useRealTimers();
  expect(orders(ana).get(order.id!)).toMatchObject({
    acompanhamento: { name: "Entregue" },
    dataHoraEntrega: happenedAt,
  });
});

it("asks a driver for no proof that the company did not want yet when he was there", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2027, 5, 1, 10) });
  // This group may record deliveries and nothing else, so the calls below run with a driver's
  // rights and not with those of the administrator.
  const drivers = { name: "Motoristas", permissions: { "logistica.entrega.altera": {} } };
  const { id: groupId = "" } = ana.records(UserGroupSchema).create(drivers);
  const orgs = { loja: { orgId: "loja", groupId, status: "USER_STATUS_ACTIVE" as const } };
  shop.system.users.create({ name: "Davi", email: "davi@x.example", defaultOrgId: "loja", orgs }, "davi");
  // The person is tied to the user by usuarioId; the shipment names this person as its driver.
  ana.records(PersonSchema).create({ name: "Davi", usuarioId: "davi" }, "davi");
  const sold = [await sell(1), await sell(1)];
  const { shipment } = await post<{ shipment: ShipmentJson }>("/shipments", { shipment: { driverPersonId: "davi" } });
  for (const order of sold) await load(shipment.id, order, 1);
  await leave(shipment.id);
  vi.setSystemTime(new Date(2027, 5, 1, 12));
  // From 12 o'clock on, the company wants the recipient's name.
  await shop.call(ana, "PUT", "/shipment-config", { config: { requireRecipientName: true } });
  // No recipient is sent. The hour is when the driver says he delivered, which differs from the
  // time at which the entry arrives.
  const deliver = (order: PedidoJson | undefined, hour: number) =>
    outcome(
      shop.call(shop.as("davi"), "POST", `/shipments/${shipment.id}/delivery`, {
        orderId: order!.id,
        newStatus: "DELIVERED",
        happenedAt: new Date(2027, 5, 1, hour).toISOString(),
      }),
    );
  vi.setSystemTime(new Date(2027, 5, 1, 14));
  // Both entries arrive at 14 o'clock. The delivery of 11 was made before the rule and passes,
  // while the one of 13 falls under it and is refused.
  const said = [await deliver(sold[0], 11), await deliver(sold[1], 13)];
  // Config and clock are put back before the expectation, so that a failure here does not spill
  // over into the next tests.
  await shop.call(ana, "PUT", "/shipment-config", { config: {} });
  vi.useRealTimers();
  expect(said).toEqual(["done", expect.stringContaining("Informe quem recebeu")]);
});

it("refuses what an old screen says against the entry of somebody else", async () => {
  const order = await sell(3);
  const { id } = await truck();
  await load(id, order, 3);
  await leave(id);
  const say = (body: object) => outcome(post(`/shipments/${id}/delivery`, { orderId: order.id, ...body }));
  const failed = { newStatus: "DELIVERY_FAILED", failureReason: "Portão fechado" };
  const delivered = { newStatus: "DELIVERED", recipientName: "Rita" };
  // Both callers claim to have seen no attempt yet. Whichever is stored first makes the other one
  // out of date.
  const said = await Promise.all([say({ ...failed, seenAttempts: 0 }), say({ ...delivered, seenAttempts: 0 })]);
  expect(said).toEqual([
    expect.stringMatching(/done|RECORDED_MEANWHILE/),
    expect.stringMatching(/done|RECORDED_MEANWHILE/),
  ]);
  // Either may win the race, but exactly one of them.
  expect(said.filter((one) => one === "done")).toHaveLength(1);
  expect(await say({ ...failed, seenAttempts: 0 })).toContain("Enquanto isso, outra pessoa registrou");
  // Who sees the first entry may correct it.
  expect(await say({ ...(said[0] === "done" ? delivered : failed), seenAttempts: 1 })).toBe("done");
  const { shipment } = await shop.call<{ shipment: ShipmentJson }>(ana, "GET", `/shipments/${id}`);
  expect(shipment.orders![0]!.attempts).toHaveLength(2);
});

it("closes what is paid for and names what is missing of the others", async () => {
  // The payment method is only a precondition, so a refusal of this call is ignored.
  await post("/forma-pagamento", { paymentMethod: { nome: "Dinheiro", tipoPagamento: "DINHEIRO" } }).catch(
    () => undefined,
  );
  const { id } = await truck();
  const sold = [await sell(1, 121.5), await sell(1, 80), await sell(1, 45.5)];
  for (const order of sold) await load(id, order, 1);
  const { results = [] } = await post<InvoiceOrdersResponseJson>(`/shipments/${id}/invoice`);
  // None of the orders has a payment, so each is reported as pending with its full price, in the
  // sequence of loading.
  expect(results.map(({ pendingPayment, balance, personName }) => [pendingPayment, balance, personName])).toEqual([
    [true, 121.5, "Rita Souza"],
    [true, 80, "Rita Souza"],
    [true, 45.5, "Rita Souza"],
  ]);
  const { response } = await post<{ response: { data: string } }>(`/shipments/${id}/settlement`, { detailed: true });
  // All three are still open and none came back, so each counts in full: 121.5 + 80 + 45.5 = 247.
  expect(
    (JSON.parse(response.data) as { data: PedidoJson[] }).data.reduce(
      (sum, { valorTotal }) => sum + Number(valorTotal),
      0,
    ),
  ).toBe(247);
});

it("tells a customer once that he has his goods, whether the driver or the office says so", async () => {
  const toStage = (id: string, acompanhamentoId: string) => post(`/pedidos/${id}/acompanhamento`, { acompanhamentoId });
  const config = { notifyRecipient: true, notificationChannels: ["EMAIL"], notifyOnStatus: ["DELIVERED"] };
  const save = (more = {}) => shop.call(ana, "PUT", "/shipment-config", { config: { ...config, ...more } });
  // A placeholder that does not exist is refused when the config is saved, and the refusal names
  // it.
  expect(await outcome(save({ templateEmailDelivered: "Olá {{cliente.nom}}" }))).toContain("{{cliente.nom}}");
  // The page was open while somebody deleted the carrier.
  expect(await save({ defaultCarrierPersonId: "excluida" })).toMatchObject({ config: { defaultCarrierPersonId: "" } });
  await save();
  const sold = [await sell(1), await sell(1), await sell(1), await sell(1), await sell(1)];
  const home = { endEndereco: "Rua da Aurora" };
  // The first three orders get a delivery address of their own. The fourth has an empty delivery
  // and the customer's street instead, and the fifth is to be picked up: index minus 3 selects
  // from the short list, and anything before it falls back to the address.
  for (const [index, order] of sold.entries())
    orders(ana).update(order.id!, {
      ...order,
      pessoa: { ...order.pessoa, email: "rita@casa.example", ...(index > 2 && home) },
      delivery: [{}, { deliveryMethod: "DELIVERY_METHOD_PICKUP" as const }][index - 3] ?? {
        address: { address: "Rua do Sol" },
      },
    });
  const [byDriver, onRoad, withoutTruck, atHome, fetched] = sold.map(({ id = "" }) => id);
  const { id } = await truck();
  // Only the first two go onto the truck; the others reach their last stage by the office's hand
  // alone.
  for (const order of sold.slice(0, 2)) await load(id, order, 1);
  await leave(id);
  await post(`/shipments/${id}/delivery`, { orderId: byDriver, newStatus: "DELIVERED" });
  // The first order was already reported by its driver, so the office saying the same must not
  // send a second message.
  for (const orderId of [onRoad, withoutTruck, byDriver, atHome, fetched]) await toStage(orderId!, "ped-entregue");
  // Going back to the road and arriving again must not tell the customer twice either.
  await toStage(withoutTruck!, "ped-rota");
  await toStage(withoutTruck!, "ped-entregue");
  // Notices may still be under way after the calls have returned, so they have to settle before
  // anything is counted.
  await noticesAtRest();
  const told = (documentId = "") => ana.records(MessageSchema).count({ match: { documentId } });
  expect([byDriver, onRoad, withoutTruck, atHome, fetched].map(told)).toEqual([1, 1, 1, 1, 0]);

  // An address that somebody has typed for this sale alone doesn't keep it from the customer himself.
  const { id: personId } = ana
    .records(PersonSchema)
    .create({ name: "Ciro Prado", contacts: [{ id: "1", email: "ciro@casa.example" }] });
  // Sells an order with a typed address, marks it as delivered and gives back whom the message
  // reached. Sorting keeps the comparison free of their sequence.
  const reached = async (pessoa: PedidoJson["pessoa"]) => {
    const typed = await sell(1);
    const delivery = { address: { address: "Rua do Sol" } };
    orders(ana).update(typed.id!, { ...typed, pessoa: { id: personId, nome: "Ciro Prado", ...pessoa }, delivery });
    await toStage(typed.id!, "ped-entregue");
    await noticesAtRest();
    const messages = ana.records(MessageSchema).list({ match: { documentId: typed.id } });
    return messages.flatMap(({ participantIds }) => participantIds).sort();
  };
  const typed = ["outro@x.example", "", "Ciro@Casa.example"];
  const found: unknown[] = [];
  // One address after the other, so each result stands at the place of what was typed.
  for (const email of typed) found.push(await reached({ email }));
  // Another address is added to the customer's own, an empty one leaves his own, and the same one
  // in other capitals counts once, in the spelling that was typed.
  expect(found).toEqual([["ciro@casa.example", "outro@x.example"], ["ciro@casa.example"], ["Ciro@Casa.example"]]);
  await shop.call(ana, "PUT", "/shipment-config", { config: {} });
});

it("the word of the week counts no delivery against a driver that he makes after all, or the office records after his trip", async () => {
  ana.records(PersonSchema).create({ name: "Tião" }, "tiao");
  const { shipment } = await post<{ shipment: ShipmentJson }>("/shipments", { shipment: { driverPersonId: "tiao" } });
  const [brought, back, later] = [await sell(2), await sell(3), await sell(1)];
  await load(shipment.id, brought, 2);
  await load(shipment.id, back, 3);
  await load(shipment.id, later, 1);
  await leave(shipment.id);
  // Two failed attempts for one order, so the later delivery has to make up for both.
  for (const failureReason of ["Ausente", "Ausente de novo"])
    await post(`/shipments/${shipment.id}/delivery`, {
      orderId: later.id,
      newStatus: "DELIVERY_FAILED",
      failureReason,
    });
  await post(`/shipments/${shipment.id}/complete`);
  // Tells for each order whether some notification names it, searching by the order's number in
  // the text.
  const told = () =>
    [brought, back, later].map(({ numero }) =>
      ana
        .records(NotificationSchema)
        .list()
        .some(({ body = "" }) => body.includes(`Pedido Nº ${numero}, carregamento`)),
    );
  // All three count against the driver at first: one failed twice, and the other two came back
  // without a word from him.
  expect(told()).toEqual([true, true, true]);
  // Deliveries recorded after the trip take their orders out of the notification again, while the
  // one that really stayed undelivered remains in it.
  for (const { id } of [brought, later])
    await post(`/shipments/${shipment.id}/delivery`, { orderId: id, newStatus: "DELIVERED" });
  expect(told()).toEqual([false, true, false]);
});
