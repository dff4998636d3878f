/** Guests at a table, who pay a service fee of 10 %, and orders that become one. */
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { newId } from "../core/records.ts";
import { priceOf, type Deal, type Line } from "./paper.ts";
import { codeOnPage, payCode } from "./pay.ts";
import { drawLine, linesText, openSales, saleText } from "./sales.ts";
import { step } from "./story.ts";
import { feeOf, numbers, payTable } from "./tables.ts";
import { COMPANY, customers, perTown, type Customer, type Sale, type Town } from "./town.ts";

/** What an hour of work costs. */
const HOUR = 15000;

/** How many tables were taken: each guest gets the next one. */
const seats = perTown(() => ({ taken: 0 }));

/** Two tables, which may be joined, and are paid by Pix. Now and then all of it was bad, and the guests get their money back. */
export const eat = step<{ first: Line; second: Line; areJoined: boolean; isBad?: boolean }>({
  weight: 2,
  // `number` includes both ends, so `isBad` is true for one of four values.
  draw: (choice, town) => ({
    first: drawLine(choice, town),
    second: drawLine(choice, town),
    areJoined: choice.one([false, true]),
    isBad: choice.number(0, 3) === 3,
  }),
  says: ({ first, second, areJoined, isBad }) =>
    `Guests order ${linesText([first])} at one table and ${linesText([second])} at another. ${areJoined ? "They move together, and" : "They"} pay with the service fee.${isBad ? " The first ones bring all of it back." : ""}`,
  take: async ({ first, second, areJoined, isBad }, town) => {
    // Keeps the order of `[first, second]`. Both the merge and the bills below find their table by
    // its index here.
    const sources: { number: number; orderId: string; line: Line }[] = [];
    for (const line of [first, second]) {
      // Runs from 1 to `numbers[0] - 1` and then begins again at 1: if `numbers[0]` were 20, the
      // guests would get 1 to 19. `numbers[0]` must be at least 3, or the two tables of this step
      // would get the same number.
      const number = (seats(town).taken++ % (numbers[0]! - 1)) + 1;
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
        pedido: { tipo: "ped", consumptionControl: { type: "table", number, guestsCount: 2 }, acrescimoPercentual: 10 },
      });
      // The system takes reais and paper counts cents: 4410 becomes 44.1.
      const product = { produtoId: line.product, quantidade: line.quantity, valorUnitario: line.price / 100 };
      await town.call("Ana", "POST", `/pedidos/${pedido.id}/produtos`, { productId: newId(), product });
      sources.push({ number, orderId: pedido.id!, line });
    }
    // The index of a bill is also the index of its order in `sources`. A joined bill has index 0,
    // and the tables are merged into `sources[0]`, so the order with that id is the one to be
    // paid.
    const bills = areJoined ? [[first, second]] : [[first], [second]];
    if (areJoined)
      await town.call("Ana", "POST", "/mesas/merge", {
        sources: sources.map(({ number, orderId }) => ({ number, orderId })),
        targetNumber: sources[0]!.number,
      });
    for (const [index, lines] of bills.entries()) {
      // One object for each bill. Paper compares deals by identity, so the same `table` must go to
      // the goods, the payment and the return.
      const table = { id: sources[index]!.orderId };
      for (const { product, quantity } of lines) town.paper.carry("shop", "guest", product, quantity, table);
      // The fee is worked out line by line, since each line began as an order of its own. Rounded
      // to whole cents, 10 % of 1004 twice is 100 + 100 = 200, but 10 % of 2008 is 201.
      const fee = lines.reduce((sum, line) => sum + feeOf([line]), 0);
      await payTable(town, table, lines, fee);
      // Just the first bill is given back. If the tables were joined it is the only one, and the
      // goods of both come back.
      if (isBad && !index) await giveBack(town, table, lines);
    }
  },
});

/** Whoever keeps nothing owes nothing, and no fee either. */
async function giveBack(town: Town, table: Deal, lines: readonly Line[]): Promise<void> {
  // The order is read again because the return names its lines by the ids the system gave them,
  // which paper doesn't know. Taking each with its full quantity brings everything back.
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${table.id}`);
  const { devolucao } = await town.call<{ devolucao: DevolucaoJson }>("Ana", "POST", "/devolucao/gera-from-pedido", {
    pedidoId: table.id,
    itens: pedido.produtos!.map(({ id, quantidade }) => ({ vendaItemId: id, quantidade })),
  });
  await town.call("Ana", "POST", `/devolucao/${devolucao.id}/finaliza`, { devolverComoPagou: true });
  for (const { product, quantity } of lines) town.paper.carry("guest", "shop", product, quantity, table);
  // What the guest's money comes to for this table alone, with the sign turned. After paying 4410
  // and a fee of 441 it is −4851, so `paid` is 4851. This must be read before the refund is
  // written below, which would bring it to 0.
  const paid = -town.paper.lies(
    "guest",
    town.paper.money.filter(({ deal }) => deal === table),
  );
  // The debt is taken away with the same amount as the money: without this line the guest would
  // have his 4851 back and still owe them.
  town.paper.owe("guest", COMPANY, -paid, "a bad meal", table);
  town.paper.pay("bank", "guest", paid, "Ana", table);
}

/** Who has work done eats here meanwhile, and pays for both on one page: the service fee is on the meal alone. */
export const eatMeanwhile = step<{ customer: Customer; line: Line; hours: number }>({
  weight: 2,
  draw: (choice, town) => ({
    customer: choice.one(Object.keys(customers) as Customer[]),
    line: drawLine(choice, town),
    hours: choice.number(1, 3),
  }),
  says: ({ customer, line, hours }) =>
    `${customer} has ${hours} hours of work done, eats ${linesText([line])} at a table, and pays both by one link.`,
  take: async ({ customer, line, hours }, town) => {
    // Opens an order for the customer and answers its id. `more` makes it either the work or the
    // table.
    const begin = async (more: PedidoJson) => {
      const pessoa = { id: customers[customer].id, nome: customer };
      const request = { pedido: { tipo: "ped", pessoa, ...more } };
      return (await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", request)).pedido.id!;
    };
    const work = await begin({ servicos: [{ servicoId: "hour", quantidade: hours }] });
    const number = (seats(town).taken++ % (numbers[0]! - 1)) + 1;
    const meal = await begin({ consumptionControl: { type: "table", number, guestsCount: 1 } });
    const product = { produtoId: line.product, quantidade: line.quantity, valorUnitario: line.price / 100 };
    await town.call("Ana", "POST", `/pedidos/${meal}/produtos`, { productId: newId(), product });
    // Both orders become one with an id from the answer. Paper knows nothing of the two before, so
    // everything is written on the joined bill alone.
    const request = { tipo: "ped", ids: [work, meal] };
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos/mescla", request);
    const bill = { id: pedido.id! };
    // Two hours and a meal of 4410 make 30000 + 4410 + 441 = 34851 cents. A fee on the hours too
    // would add another 3000.
    const owed = hours * HOUR + priceOf([line]) + feeOf([line]);
    town.paper.carry("shop", customer, line.product, line.quantity, bill);
    town.paper.owe(customer, COMPANY, owed, "work and a meal", bill);
    const { id, asked } = await codeOnPage(town, customer, bill.id, owed);
    await payCode(town, id);
    // Writes down what the page asked for, not what was owed, so that a difference between them
    // stays visible on paper.
    town.paper.pay(customer, "bank", asked, "office", bill);
  },
});

/**
 * The two steps below move a sale on paper by the full price and quantity of its lines. Anything
 * beyond that, such as a payment, a note, freight or returned goods, would stay behind with the
 * old sale or customer, so such sales are left out.
 */
const isUntouched = (town: Town, sale: Sale) =>
  !sale.isDelivered &&
  sale.customer !== "stranger" &&
  ![town.notes, town.receipts, town.boletos].some((list) => list.has(sale)) &&
  !town.paper.money.some(({ deal }) => deal === sale) &&
  town.paper.owes(sale.customer, sale) === priceOf(sale.lines);

/** Two open orders of a customer become one. */
export const joinOrders = step<{ first: Sale; second: Sale }>({
  weight: 12,
  draw: (choice, town) => {
    const open = openSales(town).filter((sale) => isUntouched(town, sale));
    const first = choice.one(open);
    const goods = new Set(first.lines.map(({ product }) => product));
    // The joined sale takes its customer and seller from the first, so both must be the same. No
    // product may be in both orders, which also keeps the first sale from being chosen as its own
    // partner.
    const fits = ({ customer, seller, lines }: Sale) =>
      customer === first.customer && seller === first.seller && !lines.some(({ product }) => goods.has(product));
    return { first, second: choice.one(open.filter(fits)) };
  },
  says: ({ first, second }, town) => `Ana makes one order of ${saleText(town, first)} and ${saleText(town, second)}.`,
  take: async ({ first, second }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos/mescla", {
      tipo: "ped",
      ids: [first.id, second.id],
    });
    // A new object, so nothing recorded for the first sale counts for it. `parts` keeps the way
    // back to both.
    const joined: Sale = { ...first, id: pedido.id!, lines: [...first.lines, ...second.lines], parts: [first, second] };
    // Writes the joined sale and takes back the two old ones. With 1001 and 4410 the debts are
    // +5411, −1001 and −4410: the customer owes the same as before, and the goods cancel out
    // likewise.
    for (const { from, to, sale, sign } of [
      { from: "shop", to: first.customer, sale: joined, sign: 1 },
      ...[first, second].map((one) => ({ from: first.customer, to: "shop", sale: one, sign: -1 })),
    ]) {
      town.paper.owe(sale.customer, COMPANY, sign * priceOf(sale.lines), "joined", sale);
      for (const { product, quantity } of sale.lines) town.paper.carry(from, to, product, quantity, sale);
    }
    for (const one of [first, second]) town.cancelled.add(one);
    town.sales.push(joined);
  },
});

/** The goods were for somebody else. */
export const chooseCustomer = step<{ sale: Sale; customer: Customer }>({
  weight: 2,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter((one) => isUntouched(town, one)));
    return {
      sale,
      customer: choice.one((Object.keys(customers) as Customer[]).filter((name) => name !== sale.customer)),
    };
  },
  says: ({ sale, customer }, town) =>
    `Ana finds that ${saleText(town, sale)} is for ${customer}, not ${sale.customer}.`,
  take: async ({ sale, customer }, town) => {
    // The mask names `pessoa` alone, so the fields that are not sent, such as the products, are
    // not meant to change.
    await town.call("Ana", "PUT", `/pedidos/${sale.id}`, {
      id: sale.id,
      pedido: { pessoa: { id: customers[customer].id, nome: customer } },
      updateMask: { paths: ["pessoa"] },
    });
    // The old customer gets the debt and the goods with a minus, the new one with a plus: for two
    // pieces at 1001, −2002 and +2002. A negative quantity from the shop stands for goods going
    // back to it.
    for (const [name, sign] of [
      [sale.customer, -1],
      [customer, 1],
    ] as const) {
      town.paper.owe(name, COMPANY, sign * priceOf(sale.lines), "for somebody else", sale);
      for (const { product, quantity } of sale.lines) town.paper.carry("shop", name, product, sign * quantity, sale);
    }
    // Comes last, because the entries above still need the old name. The sale is changed in place,
    // so lists that hold it see the new customer.
    sale.customer = customer;
  },
});
