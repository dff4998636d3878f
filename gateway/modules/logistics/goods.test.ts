/** Goods are in one place at a time: in stock, on a truck, with the customer or back. */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ShipmentJson, TrackByCodeResponseJson } from "#schema/shipment/shipment_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { workOfDay } from "../../core/starting.ts";
import { outcome } from "../../core/testCompanies.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import * as shop from "./testGoods.ts";
import {
  ana,
  ask,
  cancel,
  change,
  deliver,
  end,
  fail,
  giveBack,
  isDelivered,
  leave,
  load,
  merge,
  newProduct,
  order,
  pay,
  remove,
  send,
  takeAt,
  truck,
} from "./testGoods.ts";

/**
 * A product of its own for each test, with 20 pieces. The tests share one shop, and the figures
 * below hold only because no other sale touches this product.
 */
let pote: string;
beforeAll(shop.openShop);
afterAll(shop.closeShop);
beforeEach(() => {
  pote = newProduct(20);
  // Set again before each test, because one of them moves the taking of stock to the closing.
  takeAt("item");
});

/**
 * The default is read at each call, so it is the product of the running test.
 */
const free = (id = pote) => shop.free(id);
const sell = (...quantities: number[]) => shop.sell(pote, ...quantities);
/** As other programs may number their lines: alike in each sale. */
async function numbered(quantidade: number, produtoId = pote): Promise<string> {
  const produtos = [{ id: "1", produtoId, quantidade }];
  return (await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: { id: "rita" }, produtos } })).pedido.id!;
}
const sellPaid = (quantity: number) => shop.sellPaid(pote, quantity);
/**
 * Asks for far too much on a new truck, so that the refusal tells what is left: "só restam 4"
 * gives 4. An answer without such a number counts as 0.
 */
const toLoad = async (orderId: string) =>
  Number(/só restam ([\d,]+)/.exec(await load(await truck(), orderId, 999))?.[1] ?? 0);
/**
 * A matcher and not a text, so it can stand in the expected lists beside plain values.
 */
const away = expect.stringContaining("GOODS_AWAY");

it("goods on the road stay sold until they are back, whoever cancels, deletes or changes the sale", async () => {
  const id = await sell(4);
  const road = await send(id, 4);
  // The list awaits its calls one after the other, so each refusal must also leave the sale as it
  // was for the next.
  expect([await cancel(id, true), await cancel(id), await remove(id), await change(id, 3)]).toEqual([
    away,
    away,
    away,
    away,
  ]);
  expect(await cancel(id)).toMatch(
    /Pedido Nº \d+: 4 UN de Pote saíram no carregamento nº \d+\. Conclua o carregamento, ou registre que a mercadoria voltou, e cancele depois\./,
  );
  const line = order(id).produtos![0]!;
  expect(await outcome(ask("DELETE", `/pedidos/${id}/produtos/${line.id}`))).toEqual(away);
  expect(
    await outcome(ask("PUT", `/pedidos/${id}/produtos/${line.id}`, { product: { ...line, produtoId: newProduct(9) } })),
  ).toEqual(away);
  // Still 20 - 4: none of the six refused attempts has set a piece free.
  expect(free()).toBe(16);
  // Nothing was delivered, so the end of the trip brings all 4 back, and the cancelling that was
  // refused before now frees them.
  await end(road);
  expect([await cancel(id), free()]).toEqual(["done", 20]);
});

it("what was delivered can only be cancelled once the office has recorded that it came back", async () => {
  const id = await sell(4);
  const road = await send(id, 4);
  await deliver(road, id);
  await end(road);
  // Here the end of the trip changes nothing: delivered goods are with the customer until somebody
  // records otherwise, which the next line does on the completed trip.
  expect(await cancel(id)).toContain("Registre no carregamento que a mercadoria voltou, e cancele depois");
  await fail(road, id);
  expect([await cancel(id), free()]).toEqual(["done", 20]);
});

it("a note names the place to which the goods go, and its operation follows", async () => {
  const address = { zipCode: "01310100", address: "Avenida Paulista", number: "900", neighborhood: "Bela Vista" };
  const delivery = { address: { ...address, city: "São Paulo", cityCode: "3550308", state: "SP" } };
  const produtos = [{ produtoId: shop.newProduct(5), quantidade: 1 }];
  const { pedido } = await shop.ask("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: shop.rita, produtos, delivery },
  });
  const elsewhere = await shop.readNote(await shop.note(pedido.id!, "nfe", true));
  // An operation code that begins with 6 is for goods that go to another state. It must follow the
  // delivery address in SP and not the customer's own.
  expect(elsewhere).toMatchObject({
    localEntrega: { uf: "SP", cidadeCodigo: "3550308" },
    produtos: [{ cfop: expect.stringMatching(/^6/) }],
  });
  const home = await shop.readNote(await shop.note(await shop.sell(shop.newProduct(5), 1), "nfe", true));
  // Without a separate address the note may leave the place out or leave it empty; both pass.
  expect(home.localEntrega?.endereco ?? "").toBe("");
});

it("goods whose note has no answer yet stay in the house", async () => {
  const sale = await shop.sell(shop.newProduct(5), 5);
  shop.sefazIs("silent");
  // Only the note that this leaves behind matters, so its outcome is dropped. SEFAZ must answer
  // again right after, for the sake of the tests that follow.
  await outcome(shop.note(sale, "nfe"));
  shop.sefazIs("ok");
  const id = await shop.truck();
  // Loading is still allowed; it is the departure that has to wait for the answer.
  expect(await shop.load(id, sale, 5)).toBe("done");
  expect(await shop.leave(id)).toContain("ainda espera a resposta da SEFAZ");
});

it("an order can shrink to what has left, and the trucks behind it leave with no more than the rest", async () => {
  const id = await sell(5);
  await send(id, 3);
  const second = await truck();
  await load(second, id, 2);
  // Of 5 sold, 3 have left: 2 would be fewer than are gone, 4 is allowed. The sale then holds 4,
  // which leaves 16 free.
  expect([await change(id, 2), await change(id, 4), free()]).toEqual([away, "done", 16]);
  expect(await leave(second)).toContain("só 1 ainda pode sair");
  // A second load of the same line replaces the first: the truck now has 1 piece and not 3, just
  // the 4 - 3 that may still leave.
  expect([await load(second, id, 1), await leave(second), free()]).toEqual(["done", "done", 16]);
  const whole = await sell(10);
  const third = await truck();
  await load(third, whole, 6);
  // Nothing of this order has left, so it may shrink freely, but the 6 on the truck are now more
  // than the 5 ordered. The truck has to be loaded anew.
  expect([await change(whole, 5), await leave(third)]).toEqual(["done", expect.stringContaining("menos itens")]);
  expect([await load(third, whole, 5), await leave(third)]).toEqual(["done", "done"]);
});

it("only the line that is on the road is kept", async () => {
  const id = await sell(3, 4);
  await send(id, 3);
  // The second line goes from 4 to 1 although the first is away: 20 - 3 - 1 = 16.
  expect([await cancel(id), await change(id, 1, 1), free()]).toEqual([away, "done", 16]);
});

it("customers return what is in the house or with them, and nobody loads that again", async () => {
  const onRoad = await sellPaid(5);
  const road = await send(onRoad, 5);
  expect([await giveBack(onRoad, 2), free()]).toEqual([expect.stringContaining("carregamento que saiu"), 15]);
  await deliver(road, onRoad);
  // Once delivered, 2 of the 5 can come back, which makes 15 into 17. They are free for new sales,
  // but this order has nothing left to load.
  expect([await giveBack(onRoad, 2), free(), await toLoad(onRoad)]).toEqual(["done", 17, 0]);

  const early = await sellPaid(5);
  await giveBack(early, 2);
  const truckId = await truck();
  const { pedidoList = [] } = await ask<{ pedidoList?: PedidoJson[] }>("POST", "/pedidos/list", {
    forShipmentId: truckId,
  });
  expect(pedidoList.find(({ id }) => id === early)?.produtos?.[0]?.quantidadeDevolvida).toBe(2);
  // Of 5 ordered, 2 were given back before they left, so 3 is the most that the truck may take.
  expect([await load(truckId, early, 5), await load(truckId, early, 3), await leave(truckId)]).toEqual([
    expect.stringContaining("só restam 3"),
    "done",
    "done",
  ]);
  await deliver(truckId, early);
  // 17 - 5 + 2 = 14. The order is complete with 3 delivered, because the other 2 are no longer
  // owed.
  expect([free(), isDelivered(early)]).toEqual([14, true]);

  const late = await sellPaid(5);
  await deliver(await send(late, 3), late);
  expect(isDelivered(late)).toBe(false);
  // The 2 pieces that never left are given back, and with 3 of 3 delivered the order is complete
  // without another trip. The stock went from 14 to 9 and now to 11.
  expect([await giveBack(late, 2), isDelivered(late), free()]).toEqual(["done", true, 11]);

  const loaded = await sellPaid(5);
  const waits = await truck();
  await load(waits, loaded, 5);
  await giveBack(loaded, 2);
  // The load of 5 was right when it was made, so the departure has to look again: only 3 are still
  // owed. 11 - 5 + 2 = 8.
  expect([await leave(waits), await load(waits, loaded, 3), await leave(waits), free()]).toEqual([
    expect.stringContaining("foi devolvido"),
    "done",
    "done",
    8,
  ]);
});

it("where stock is taken at the closing, goods leave it with their truck", async () => {
  takeAt("closing");
  const id = await sell(2);
  const truckId = await truck();
  await load(truckId, id, 2);
  const seen = [free()];
  // Waits for the step first and reads the stock after it, so "seen" follows the order of the
  // steps.
  const then = async (step: Promise<unknown>) => (await step, seen.push(free()));
  await then(leave(truckId));
  await then(deliver(truckId, id));
  const payment = await pay(id);
  await then(ask("POST", `/pedidos/${id}/payments/${payment}/cancel`, { reason: "Nota falsa" }));
  // Neither the sale nor the loading takes anything. The departure takes the 2 pieces, and the
  // delivery, the payment and its cancelling must not move them a second time.
  expect(seen).toEqual([20, 18, 18, 18]);

  const back = await sell(2);
  const road = await send(back, 2);
  expect(free()).toBe(16);
  await end(road);
  // The trip ended without a delivery, so the departure's 2 pieces are in stock again and the
  // order can be loaded in full.
  expect([free(), await toLoad(back)]).toEqual([18, 2]);
});

it("goods that nobody took in stay on their truck until the trip ends", async () => {
  const id = await sell(4);
  const first = await send(id, 4);
  await fail(first, id);
  const second = await truck();
  // The failed delivery leaves the goods on the first truck. They cannot be on a second one before
  // that trip has ended.
  expect(await load(second, id, 4)).toContain("já está em outro carregamento");
  await end(first);
  expect([await load(second, id, 4), free()]).toEqual(["done", 16]);
});

it("who says only after the trip that paid goods came back is told of as at its end", async () => {
  const id = await sellPaid(4);
  const road = await send(id, 4);
  await deliver(road, id);
  await end(road);
  // Looks for the number of this order in the title, since the inbox is shared with the other
  // tests.
  const told = () => inboxOf(ana, "loja.admin").filter(({ title }) => title?.includes(`${order(id).numero} voltou`));
  expect(told()).toEqual([]);
  await fail(road, id);
  expect(told()).toHaveLength(1);
});

it("paid goods that came back are told of if no truck has brought them again within three days", async () => {
  const sales = [await sellPaid(4), await sellPaid(4)] as const;
  for (const id of sales) await end(await send(id, 4));
  const told = () =>
    sales.map((id) => inboxOf(ana, "loja.admin").some(({ title }) => title?.includes(`${order(id).numero} voltou`)));
  const seen = [told()];
  // Only the date is false. Real timers keep running, so whatever waits on them during the calls
  // still goes on.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  await workOfDay(shop.shop.store);
  // Of two sales with the same history, this one is brought again in time, so only the other may
  // be told of.
  await deliver(await send(sales[1], 4), sales[1]);
  seen.push(told());
  // Three days on top of the first one, counted from the false date.
  vi.setSystemTime(Date.now() + 3 * 86_400_000);
  await workOfDay(shop.shop.store);
  // Real time returns before the comparison, so a failure there leaves no false date to the next
  // test.
  vi.useRealTimers();
  seen.push(told());
  // A row is a moment, a column a sale: after the trips, after one day, after four.
  expect(seen).toEqual([
    [false, false],
    [false, false],
    [true, false],
  ]);
});

it("who confirms the receipt has the goods: the trip's end brings nothing back", async () => {
  const id = await sell(2);
  const road = await send(id, 2);
  await ask("POST", `/pedidos/${id}/confirma-recebimento`);
  await end(road);
  const { shipment } = await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${road}`);
  // The receipt was confirmed during the trip, so its end leaves the 2 pieces with the customer:
  // the stop reads as delivered, the sale cannot be deleted, and 18 stay free.
  expect([shipment.orders![0]!.deliveryStatus, await remove(id), free()]).toEqual(["DELIVERED", away, 18]);
});

it.each([
  ["to the staff", (id: string) => ask("POST", `/pedidos/${id}/confirma-recebimento`)],
  [
    "by the link",
    async (id: string) => {
      const { url } = await ask<{ url: string }>("GET", `/pedidos/${id}/link-recebimento`);
      // The token is the last part of the link's path and goes back in the body of the
      // confirmation.
      const token = url.split("/").at(-1);
      return ask("POST", `/public/recebimento/loja/${id}`, { confirmerName: "Rita", token });
    },
  ],
])("who confirms the receipt of a first part %s leaves the rest to load", async (_, confirm) => {
  const id = await sellPaid(10);
  const first = await send(id, 6);
  await deliver(first, id);
  await confirm(id);
  // The confirmation covers the 6 that were delivered and not the 10 that were ordered, so 4 are
  // still to load.
  expect([isDelivered(id), await toLoad(id)]).toEqual([false, 4]);
  const second = await send(id, 4);
  // The office says so for the driver, who forgot it.
  const pedido = { dataHoraEntrega: new Date().toISOString() };
  // The date of delivery is set while the second truck is on the road. The end of its trip must
  // then not take the last 4 for goods that came back.
  await ask("PUT", `/pedidos/${id}`, { pedido, updateMask: { paths: ["dataHoraEntrega"] } });
  await end(second);
  const { shipment } = await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${second}`);
  expect([shipment.orders![0]!.deliveryStatus, isDelivered(id), free()]).toEqual(["DELIVERED", true, 10]);
});

it("merged orders are loaded once, whatever of them has left, and the driver goes by his papers", async () => {
  const [a, b] = [await sell(3), await sell(2)];
  const road = await send(a, 3);
  const { pedido } = await merge(a, b);
  const id = pedido.id!;
  const second = await truck();
  // The first line of the merged order is A's, whose 3 pieces left before the merge, so neither 3
  // nor 1 can be loaded. The second line is B's and still has its 2.
  expect([await load(second, id, 3), await load(second, id, 1, 0), await load(second, id, 2, 1), free()]).toEqual([
    expect.stringContaining("não resta nada"),
    expect.stringContaining("não resta nada"),
    "done",
    15,
  ]);
  expect(await cancel(id)).toEqual(away);
  // The driver's stop still names A. Its delivery counts for the merged order, which is not
  // complete before the 2 pieces of B arrive.
  expect([await deliver(road, a), isDelivered(id)]).toEqual(["done", false]);
  await leave(second);
  expect([await deliver(second, id), isDelivered(id), free()]).toEqual(["done", true, 15]);
  const { shipment } = await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${road}`);
  const { orderNumber, orderStatus, trackingCode } = shipment.orders![0]!;
  expect([orderNumber, orderStatus]).toEqual([order(a).numero, "USADO EM MESCLAGEM"]);
  // Who bought A follows what became of all that he gets.
  expect(await ask("GET", `/public/rastreio/${trackingCode}`)).toMatchObject({
    orderNumber,
    currentStatus: "DELIVERED",
  });
  await pay(id);
  const { response } = await ask<{ response: { data: string } }>("POST", `/shipments/${road}/settlement`);
  // The settlement of the first trip lists the merged order, which has the payment, although the
  // stop keeps the number of A.
  expect((JSON.parse(response.data) as { data: PedidoJson[] }).data.map(({ numero }) => numero)).toEqual([
    pedido.numero,
  ]);
});

it("of orders that are merged on the road, the driver collects the whole sum, once", async () => {
  const road = await truck();
  const [a, b] = [await sell(2), await sell(1)];
  for (const [id, quantity] of [
    [a, 2],
    [b, 1],
  ] as const)
    await load(road, id, quantity);
  await leave(road);
  const stops = async () => (await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${road}`)).shipment.orders!;
  const asked = async () => (await stops()).map(({ toCollect = 0 }) => toCollect);
  // 10 for each piece: 2 of them for A, 1 for B.
  expect(await asked()).toEqual([20, 10]);
  for (const [id, deliveryInstructions] of [
    [a, "Para Lúcia"],
    [b, "Portão azul"],
  ])
    await ask("PUT", `/pedidos/${id}`, {
      pedido: { delivery: { deliveryInstructions } },
      updateMask: { paths: ["delivery"] },
    });
  const id = (await merge(a, b)).pedido.id!;
  // The first stop takes over the whole sum and the second asks for nothing, so the customer does
  // not pay twice.
  expect(await asked()).toEqual([30, 0]);
  await pay(id);
  expect(await asked()).toEqual([0, 0]);
  // Both orders had their own word for the driver, and the stop where he collects shows the two.
  expect((await stops())[0]!.instructions).toBe("Para Lúcia\nPortão azul");
});

it("a truck that waits takes the merged order in place of the others, and is checked again", async () => {
  const [a, b] = [await sell(3), await sell(2)];
  const waits = await truck();
  await load(waits, a, 3);
  await ask("POST", `/shipments/${waits}/check`);
  const id = (await merge(a, b)).pedido.id!;
  // The check was made for A's load. The merge changed what the truck carries, so the old check no
  // longer lets it start.
  expect(await outcome(ask("POST", `/shipments/${waits}/start`))).toContain("Confira");
  expect([await leave(waits), free()]).toEqual(["done", 15]);
  // The truck had only A's 3 pieces, and the merge adds nothing to it: B's 2 are still in the
  // house for another.
  expect(await load(await truck(), id, 2, 1)).toBe("done");
});

// The second maker gives the lines of both sales the same id, so the way back to the two orders
// cannot rest on the line ids alone.
it.each([sell, numbered])(
  "a truck that waits has the goods of each order again when their merge is undone",
  async (make) => {
    const [a, b] = [await make(3), await make(2)];
    const waits = await truck();
    expect([await load(waits, a, 3), await load(waits, b, 2)]).toEqual(["done", "done"]);
    // The second round merges the same two sales again, so the first undoing must also have left
    // them open.
    for (const undo of [cancel, remove]) {
      const id = (await merge(a, b)).pedido.id!;
      expect(await undo(id)).toBe("done");
      const { shipment } = await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${waits}`);
      expect(shipment.orders!.map(({ orderId, items }) => [orderId, items!.map(({ quantity }) => quantity)])).toEqual([
        [a, [3]],
        [b, [2]],
      ]);
    }
    expect([await leave(waits), free()]).toEqual(["done", 15]);
  },
);

it("an order that was handed over at the counter is not merged with one that waits", async () => {
  const [a, b] = [await sell(3), await sell(2)];
  const paths = ["data_hora_entrega"];
  await ask("PUT", `/pedidos/${a}`, { pedido: { dataHoraEntrega: new Date().toISOString() }, updateMask: { paths } });
  expect(await outcome(merge(a, b))).toContain("já foi entregue, e Pedido");
  expect([order(a).situacao, order(b).situacao, free()]).toEqual(["PENDENTE", "PENDENTE", 15]);
});

it("goods stay in their batches when orders are merged", async () => {
  const products = ana.records(ProdutoSchema);
  products.update(pote, { ...products.get(pote), hasBatchControl: true });
  const enter = (batchNumber: string, year: number) =>
    moveStock(ana, { origem: "MANUAL", origemId: newId() }, [
      {
        lineId: "1",
        produtoId: pote,
        quantidade: 5,
        batch: { batchNumber, expirationDate: `${year}-01-10T03:00:00Z` },
      },
    ]);
  const held = () =>
    ana
      .records(BatchSchema)
      .list({ match: { productId: pote }, orderBy: [{ fieldName: "batchNumber" }] })
      .map(({ quantity }) => quantity);
  enter("B", 2092);
  const [a, b] = [await sell(3), await sell(2)];
  await send(a, 3);
  enter("A", 2091);
  // All 5 pieces were sold while B was the only batch, so B is empty and A is untouched.
  expect(held()).toEqual([5, 0]);
  await merge(a, b);
  // If the merge put the pieces back and took them anew, they could come out of A this time,
  // although 3 of them left the house from B.
  expect(held()).toEqual([5, 0]);
});

it("a copy of a delivered order has been delivered to nobody", async () => {
  const id = await sell(3);
  await deliver(await send(id, 3), id);
  const { pedido } = await ask("POST", `/pedidos/${id}/clone`);
  // The copy is a sale of its own and takes 3 more pieces: 20 - 3 - 3 = 14. That the first were
  // delivered must not come along, or the copy could not be loaded.
  expect([pedido.delivery?.statusHistory, pedido.dataHoraEntrega, free()]).toEqual([undefined, undefined, 14]);
  expect(await load(await truck(), pedido.id!, 3)).toBe("done");
});

it("the customer of a cancelled order reads that it was cancelled", async () => {
  const id = await sell(3);
  const waits = await truck();
  await load(waits, id, 3);
  // The tracking code is read from the stop before the order is cancelled; the customer keeps
  // using it afterwards.
  const { shipment } = await ask<{ shipment: ShipmentJson }>("GET", `/shipments/${waits}`);
  await cancel(id);
  const { events = [] } = await ask<TrackByCodeResponseJson>(
    "GET",
    `/public/rastreio/${shipment.orders![0]!.trackingCode}`,
  );
  // The latest event comes first.
  expect(events.map(({ description }) => description)).toEqual([
    "O pedido foi cancelado.",
    "O pedido está sendo preparado.",
  ]);
});

it("lines that two sales number alike stay two when these become one", async () => {
  const other = newProduct(100);
  const { pedido } = await merge(await numbered(3), await numbered(4, other));
  expect([free(), free(other)]).toEqual([17, 96]);
  const second = pedido.produtos![1]!;
  await ask("DELETE", `/pedidos/${pedido.id}/produtos/${second.id}`);
  // Only the line of the other product may go: its 4 pieces return and make 100, while the 3 of
  // the first stay sold.
  expect([free(), free(other), order(pedido.id!).produtos!.length]).toEqual([17, 100, 1]);
  // Other programs may repeat one within a sale.
  const produtos = [1, 2].map((quantidade) => ({ id: "1", produtoId: other, quantidade }));
  await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: { id: "rita" }, produtos } });
  // Both lines count although they share an id: 100 - 1 - 2 = 97.
  expect(free(other)).toBe(97);
});

it("goods of a batch that was blocked stay in the house, whatever the company lets sell", async () => {
  const products = ana.records(ProdutoSchema);
  const cheese = newProduct(0, { nome: "Queijo", hasBatchControl: true });
  const enter = (quantidade: number, batchNumber?: string) =>
    moveStock(ana, { origem: "MANUAL", origemId: newId() }, [
      { lineId: "1", produtoId: cheese, quantidade, ...(batchNumber && { batch: { batchNumber } }) },
    ]);
  enter(5, "A");
  const batches = ana.records(BatchSchema);
  const batch = () => batches.first({ match: { productId: cheese } })!;
  const id = await shop.sell(cheese, 3);
  batches.update(batch().id!, { ...batch(), status: "BATCH_STATUS_BLOCKED" });
  const waits = await truck();
  // The 3 pieces were sold before the batch was blocked, but they may not go on a truck now. The
  // refusal leaves the stock at 5 - 3 = 2.
  expect([await load(waits, id, 3), free(cheese)]).toEqual([
    expect.stringContaining("o lote A de Queijo foi bloqueado"),
    2,
  ]);
  expect(await outcome(shop.sell(cheese, 2))).toContain("2 UN bloqueadas");
  // Less of what is sold already is nobody's new sale.
  expect([await change(id, 2), free(cheese)]).toEqual(["done", 3]);
  enter(4);
  // The 4 new pieces came without a batch. The sale takes 2 of these and leaves the 3 in the
  // blocked batch alone.
  expect([await outcome(shop.sell(cheese, 2)), batch().quantity]).toEqual(["done", 3]);
  // Others take their place.
  expect([await load(waits, id, 2), await leave(waits), batch().quantity, free(cheese)]).toEqual([
    "done",
    "done",
    5,
    5,
  ]);
  expect(products.get(cheese).quantidadeEstoqueTotal).toBe(5);
});

it("who asks for more than there is reads which other open sale has it", async () => {
  const configs = ana.records(ConfigSchema);
  const config = configs.get("loja");
  configs.update("loja", { ...config, vendas: { ...config.vendas, bloquearEstoqueNegativo: true } });
  const id = await sell(20);
  // The sale itself holds all 20, so the message ends after the place and names no other order.
  expect(await change(id, 21)).toMatch(/ em PADRAO\.$/);
  expect(await outcome(sell(1))).toContain(`Em aberto com este produto: Pedido Nº ${order(id).numero}.`);
  // The old settings return, because the shop is shared and other tests count on them.
  configs.update("loja", config);
});
