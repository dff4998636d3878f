import type { AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import { newId } from "../core/records.ts";
import { priceOf, reais, type Line, type Moved } from "./paper.ts";
import {
  cents,
  changeLines,
  closeSale,
  drawLine,
  drawWish,
  endNote,
  enterSale,
  linesText,
  openSales,
  placeOf,
  readSale,
  receive,
  refillLetters,
  saleText,
  typedPrice,
  UNSAID,
  type Wish,
} from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { COMPANY, staff, type Colleague, type Payment, type Sale, type Seller, type Way } from "./town.ts";

export const sell = step<Wish>({
  weight: 10,
  draw: drawWish,
  says: ({ by, customer, lines, isDelivered }) =>
    `${by} sells ${linesText(lines)} to ${customer}${isDelivered ? ", to be delivered" : ""}.`,
  take: async (facts, town) => void (await enterSale(town, facts)),
});

const wayTexts: Partial<Record<Way, string>> = {
  cash: "in cash",
  pix: "by Pix",
  card: "by card",
  credit: "later, on credit",
  monthly: "later, with the monthly invoice",
};

export const payAtTill = step<{ sale: Sale; way: Way; by: Colleague; instalments?: number }>({
  weight: 10,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town));
    const ways: Way[] = sale.customer === "stranger" ? ["cash", "pix", "card"] : ["cash", "pix", "card", "credit"];
    if (sale.customer === "Joana") ways.push("monthly");
    const way = choice.one(ways);
    const anybody = choice.one(["Bruna", "Lia"] as const);
    const by = (way === "cash" && town.paidBefore.get(sale)) || anybody;
    return { sale, way, by, instalments: way === "credit" ? choice.number(1, 3) : 1 };
  },
  says: ({ sale, way, by, instalments = 1 }, town) =>
    `${by} takes the payment of ${saleText(town, sale)}: ${sale.customer} pays ${wayTexts[way]}${instalments > 1 ? ` in ${instalments} parts` : ""}.`,
  take: ({ sale, way, by, instalments }, town) => receive(town, sale, way, by, instalments),
});

export const chooseSeller = step<{ sale: Sale; seller: Seller; by: Colleague }>({
  weight: 5,
  draw: (choice, town) => ({
    sale: choice.one(openSales(town)),
    seller: choice.one(["Bruna", "Lia"]),
    by: choice.one(["Bruna", "Lia"]),
  }),
  says: ({ sale, seller, by }, town) => `${by} chooses ${seller} as the seller of ${saleText(town, sale)}.`,
  take: async ({ sale, seller, by }, town) => {
    await town.call(by, "PUT", `/pedidos/${sale.id}`, {
      id: sale.id,
      pedido: { vendedor: { id: staff[seller].id, nome: seller } },
      updateMask: { paths: ["vendedor"] },
    });
    sale.seller = seller;
  },
});

export const addLine = step<{ sale: Sale; line: Line; by: Colleague }>({
  weight: 4,
  draw: (choice, town) => ({
    sale: choice.one(openSales(town).filter(({ isDelivered }) => !isDelivered)),
    line: drawLine(choice, town),
    by: choice.one(["Bruna", "Lia"]),
  }),
  says: ({ sale, line, by }, town) => `${by} adds ${linesText([line])} to ${saleText(town, sale)}.`,
  take: async ({ sale, line, by }, town) => {
    const product = {
      produtoId: line.product,
      quantidade: line.quantity,
      ...typedPrice(town, line),
    };
    await town.call(by, "POST", `/pedidos/${sale.id}/produtos`, { productId: newId(), product });
    changeLines(town, sale, [...sale.lines, line]);
  },
});

export const changeQuantity = step<{ sale: Sale; place: number; quantity: number; by: Colleague }>({
  weight: 5,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter(({ isDelivered }) => !isDelivered));
    const place = choice.number(0, sale.lines.length - 1);
    // These cents stay the same, whatever the quantity becomes.
    choice.one(sale.lines[place]!.isSettled ? [] : [place]);
    return { sale, place, quantity: choice.number(1, 6), by: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ sale, place, quantity, by }, town) =>
    `${by} changes ${linesText([sale.lines[place]!])} of ${saleText(town, sale)} to ${quantity}.`,
  take: async ({ sale, place, quantity, by }, town) => {
    const { produtos = [] } = await readSale(town, sale);
    const known = produtos[place]!;
    await town.call(by, "PUT", `/pedidos/${sale.id}/produtos/${known.id}`, {
      product: { ...known, quantidade: quantity },
      known,
    });
    changeLines(town, sale, sale.lines.with(place, { ...sale.lines[place]!, quantity }));
  },
});

/** A line gets a few cents cheaper, or dearer because of its wrapping: one piece of it then costs parts of a cent. */
export const adjustLine = step<{ sale: Sale; place: number; cents: number; isDearer: boolean }>({
  weight: 2,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter(({ isDelivered }) => !isDelivered));
    const place = choice.number(0, sale.lines.length - 1);
    choice.one(sale.lines[place]!.isSettled ? [] : [sale]);
    return { sale, place, cents: choice.number(1, 99), isDearer: choice.one([false, true]) };
  },
  says: ({ sale, place, cents, isDearer }, town) =>
    `Ana ${isDearer ? "adds" : "takes"} ${reais(cents)} ${isDearer ? "to" : "off"} ${linesText([sale.lines[place]!])} of ${saleText(town, sale)}.`,
  take: async ({ sale, place, cents, isDearer }, town) => {
    const { produtos = [] } = await readSale(town, sale);
    const known = produtos[place]!;
    await town.call("Ana", "PUT", `/pedidos/${sale.id}/produtos/${known.id}`, {
      product: { ...known, [isDearer ? "acrescimoValor" : "descontoValor"]: cents / 100 },
      known,
    });
    const line = sale.lines[place]!;
    const price = (priceOf([line]) + (isDearer ? cents : -cents)) / line.quantity;
    changeLines(town, sale, sale.lines.with(place, { ...line, price, isSettled: true }));
  },
});

export const removeLine = step<{ sale: Sale; place: number; by: Colleague }>({
  weight: 2,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter(({ isDelivered, lines }) => !isDelivered && lines.length > 1));
    return { sale, place: choice.number(0, sale.lines.length - 1), by: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ sale, place, by }, town) => `${by} takes ${linesText([sale.lines[place]!])} out of ${saleText(town, sale)}.`,
  take: async ({ sale, place, by }, town) => {
    const { produtos = [] } = await readSale(town, sale);
    await town.call(by, "DELETE", `/pedidos/${sale.id}/produtos/${produtos[place]!.id}`);
    changeLines(town, sale, sale.lines.toSpliced(place, 1));
  },
});

/** The customer pays a part now, and the sale stays open. */
export const payPart = step<{ sale: Sale; way: Way; by: Colleague }>({
  weight: 2,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter((one) => town.paper.owes(one.customer, one) > 500));
    const way = choice.one(["cash", "pix", "card"] as const);
    const anybody = choice.one(["Bruna", "Lia"] as const);
    return { sale, way, by: (way === "cash" && town.paidBefore.get(sale)) || anybody };
  },
  says: ({ sale, way, by }, town) => `${sale.customer} pays ${by} 5.00 of ${saleText(town, sale)} ${wayTexts[way]}.`,
  take: async ({ sale, way, by }, town) => {
    const id = newId();
    await town.call(by, "POST", `/pedidos/${sale.id}/payments`, {
      payments: [{ id, formaPagamentoId: way, valorPago: 5 }],
    });
    town.payments.add({ id, sale, way, by, cents: 500, lines: town.paper.money.length });
    town.paper.pay(sale.customer, placeOf(way, by), 500, by, sale);
  },
});

/** A part is planned by Pix, the rest is paid with more cash than that, and in the end the transfer arrives. */
export const payAsPlanned = step<{ sale: Sale; by: Colleague }>({
  weight: 3,
  draw: (choice, town) => {
    const isUnpaid = (sale: Sale) => !town.paper.money.some(({ deal }) => deal === sale);
    const sale = choice.one(
      openSales(town).filter((one) => isUnpaid(one) && town.paper.owes(one.customer, one) > 1000),
    );
    return { sale, by: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ sale, by }, town) =>
    `${by} plans a third of ${saleText(town, sale)} by Pix. ${sale.customer} gives her 50.00 too much for the rest, and then sends the Pix.`,
  take: async ({ sale, by }, town) => {
    const asked = cents((await readSale(town, sale)).divida);
    if (asked < 3) throw new NotNow();
    const planned = Math.round(asked / 3);
    const pay = (way: Way, amount: number, skipFinancialPostings = false) => {
      const id = newId();
      const payments = [{ id, formaPagamentoId: way, valorPago: amount / 100 }];
      return town
        .call<AddPaymentResponseJson>(by, "POST", `/pedidos/${sale.id}/payments`, { payments, skipFinancialPostings })
        .then(({ troco }) => ({ id, change: cents(troco) }));
    };
    const plan = await pay("pix", planned, true);
    const note = await pay("cash", asked - planned + 5000);
    town.paper.ask(sale.customer, `the change of ${saleText(town, sale)}`, note.change, 5000);
    await town.call(by, "POST", `/pedidos/${sale.id}/effectuate`);
    for (const [id, way, paid] of [
      [note.id, "cash", asked - planned],
      [plan.id, "pix", planned],
    ] as const) {
      town.payments.add({ id, sale, way, by, cents: paid, lines: town.paper.money.length });
      town.paper.pay(sale.customer, placeOf(way, by), paid, by, sale);
    }
    town.settled.add(sale);
    closeSale(town, sale);
  },
});

/** All of it is taken back, and money goes back the way it came. */
export const cancelSale = step<{ sale: Sale; by: Colleague }>({
  weight: 4,
  draw: (choice, town) => {
    const sale = choice.one(
      town.sales.filter((one) => !town.cancelled.has(one) && !town.returns.has(one) && !one.isDelivered),
    );
    // Whoever has the customer's cash gives it back.
    const cash = (by: Colleague) =>
      town.paper.lies(
        `drawer ${by}`,
        town.paper.money.filter(({ deal }) => deal === sale),
      );
    const holders = (["Bruna", "Lia", "Ana"] as const).filter((by) => cash(by));
    // Taken back later, its money or slip may explain what was missing at a closing.
    const explains = [...town.payments].some(
      (payment) => payment.sale === sale && town.closings.some(({ by, difference }) => by === payment.by && difference),
    );
    if (explains || holders.length > 1 || holders.some((by) => cash(by) > town.paper.lies(`drawer ${by}`)))
      throw new NotNow();
    return { sale, by: holders[0] ?? choice.one(["Ana", "Bruna", "Lia"]) };
  },
  says: ({ sale, by }, town) => `${by} cancels ${saleText(town, sale)}.`,
  take: async ({ sale, by }, town) => {
    await town.call(by, "POST", `/pedidos/${sale.id}/cancel`, { reason: "Cliente desistiu" });
    const { paper } = town;
    paper.owe(sale.customer, COMPANY, -priceOf(sale.lines), "cancelled", sale);
    endNote(town, sale);
    const own = paper.money.filter(({ deal }) => deal === sale);
    for (const place of new Set(own.map(({ to }) => to)))
      if (place === `drawer ${by}`) town.payOut(by, sale.customer, paper.lies(place, own), sale);
      else
        // Each slip is missing where it was.
        for (const lines of Map.groupBy(own, (line) => (line.by === UNSAID ? line : line.by)).values()) {
          const [{ by: hand }] = lines as [Moved];
          paper.pay(place, sale.customer, paper.lies(place, lines), hand === UNSAID ? "office" : hand, sale);
        }
    for (const { product, quantity } of sale.lines) paper.carry(sale.customer, "shop", product, quantity, sale);
    if (sale.seller) paper.owe(COMPANY, sale.seller, paper.owes(sale.seller, sale), "cancelled", sale);
    refillLetters(town, sale);
    town.cancelled.add(sale);
    // The orders of which it was made are open again.
    for (const part of sale.parts ?? []) {
      town.cancelled.delete(part);
      paper.owe(part.customer, COMPANY, priceOf(part.lines), "open again", part);
      for (const { product, quantity } of part.lines) paper.carry("shop", part.customer, product, quantity, part);
    }
    for (const payment of town.payments) if (payment.sale === sale) town.payments.delete(payment);
    for (const list of [town.closed, town.settled, town.onAccount, town.receipts, town.boletos]) list.delete(sale);
  },
});

/** The customer pays in another way after all, or later: his money goes back, and the sale is open again. */
export const takeBackPayment = step<{ payment: Payment }>({
  weight: 3,
  draw: (choice, town) => ({
    payment: choice.one(
      [...town.payments].filter(
        (payment) =>
          !town.returns.has(payment.sale) &&
          (payment.way === "pix" || !town.isCounted(payment)) &&
          // What he had got on credit stays a debt of its own.
          !town.signed.some(({ sale }) => sale === payment.sale) &&
          ["cash", "pix"].includes(payment.way) &&
          town.paper.lies(placeOf(payment.way, payment.by)) >= payment.cents,
      ),
    ),
  }),
  says: ({ payment: { sale, by, way, cents } }, town) =>
    `${by} gives ${sale.customer} ${reais(cents)} back that he had paid ${wayTexts[way]} for ${saleText(town, sale)}.`,
  take: async ({ payment }, town) => {
    const { id, sale, way, by, cents } = payment;
    await town.call(by, "POST", `/pedidos/${sale.id}/payments/${id}/cancel`, { reason: "Vai pagar de outro jeito" });
    town.payments.delete(payment);
    if (way === "cash") {
      town.paidBefore.set(sale, by);
      town.payOut(by, sale.customer, cents, sale);
    } else town.paper.pay("bank", sale.customer, cents, by, sale);
    town.settled.delete(sale);
    town.closed.delete(sale);
    if (sale.seller) town.paper.owe(COMPANY, sale.seller, town.paper.owes(sale.seller, sale), "not sold yet", sale);
  },
});
