import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { InvoiceOrdersResponseJson, ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { newId } from "../core/records.ts";
import { reais } from "./paper.ts";
import { toLoad } from "./production.ts";
import { cents, closeSale, linesText, openSales, readSale, saleText, toDeliver } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import type { Sale, Town } from "./town.ts";

/** Loads goods of a sale, drives and hands them over. Answers the trip, if the truck could leave. */
async function drive(town: Town, sale: Sale, quantity: number, isNobodyThere = false): Promise<string | undefined> {
  const { shipment } = await town.call<{ shipment: ShipmentJson }>("Ana", "POST", "/shipments", {
    shipment: { driverPersonId: "joao" },
  });
  const { produtos = [] } = await readSale(town, sale);
  const { product } = sale.lines[0]!;
  const path = `/shipments/${shipment.id}`;
  const list = await town.call<{ shipment: ShipmentJson }>("Ana", "POST", `${path}/orders`, {
    items: [{ orderId: sale.id, orderItemId: produtos[0]!.id, quantity }],
  });
  const { address = "" } = list.shipment.orders![0]!;
  if (sale.sentTo && !address.includes(sale.sentTo.street)) throw new Error(`João is sent to “${address}”.`);
  const leaves = town.call("Ana", "POST", `${path}/check`).then(() => town.call("Ana", "POST", `${path}/start`));
  // A truck that may not leave is unloaded again.
  if (!(await town.tries(leaves))) {
    await town.call("Ana", "POST", `${path}/cancel`, { reason: "Não pôde sair" });
    return undefined;
  }
  town.paper.carry("shop", "truck", product, quantity, sale);
  const words = isNobodyThere
    ? { newStatus: "DELIVERY_FAILED", failureReason: "Portão fechado" }
    : { newStatus: "DELIVERED", recipientName: sale.customer };
  await town.call("Ana", "POST", `${path}/delivery`, { orderId: sale.id, ...words });
  town.paper.carry("truck", isNobodyThere ? "shop" : sale.customer, product, quantity, sale);
  await town.call("Ana", "POST", `${path}/complete`);
  return path;
}

export const deliver = step<{ sale: Sale; quantity: number; isNobodyThere?: boolean }>({
  weight: 5,
  draw: (choice, town) => {
    const sale = choice.one(town.sales.filter((one) => one.isDelivered && toDeliver(town, one) > 0));
    return { sale, quantity: choice.number(1, toDeliver(town, sale)), isNobodyThere: choice.number(0, 3) === 3 };
  },
  says: ({ sale, quantity, isNobodyThere }, town) =>
    `João takes ${linesText([{ ...sale.lines[0]!, quantity }])} of ${saleText(town, sale)} on his truck and ${isNobodyThere ? "brings them back, for nobody was there" : `delivers them to ${sale.customer}`}.`,
  take: async ({ sale, quantity, isNobodyThere }, town) => void (await drive(town, sale, quantity, isNobodyThere)),
});

export const confirmReceipt = step<{ sale: Sale }>({
  weight: 2,
  draw: (choice, town) => ({
    sale: choice.one(town.sales.filter((one) => one.isDelivered && town.paper.carried("truck", one.customer, one) > 0)),
  }),
  says: ({ sale }, town) => `${sale.customer} confirms the receipt of ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => void (await town.call("Ana", "POST", `/pedidos/${sale.id}/confirma-recebimento`)),
});

/** The customer pays at his door, as was agreed. Ana books it when João is back, and has counted his money. */
export const payAtDoor = step<{ sale: Sale }>({
  weight: 3,
  draw: (choice, town) => {
    const isWhole = (sale: Sale) => toLoad(town, sale) === sale.lines[0]!.quantity;
    return { sale: choice.one(openSales(town).filter((one) => one.isDelivered && isWhole(one))) };
  },
  says: ({ sale }, town) => `${sale.customer} will pay João for ${saleText(town, sale)} in cash.`,
  take: async ({ sale }, town) => {
    const { divida = 0 } = await readSale(town, sale);
    const asked = cents(divida);
    if (asked <= 0) throw new NotNow();
    const id = newId();
    await town.call("Ana", "POST", `/pedidos/${sale.id}/payments`, {
      ...{ payments: [{ id, formaPagamentoId: "cash", valorPago: divida }], skipFinancialPostings: true },
    });
    town.paper.ask(sale.customer, `João, for ${saleText(town, sale)}`, asked, town.paper.owes(sale.customer, sale));
    const trip = await drive(town, sale, sale.lines[0]!.quantity);
    if (!trip) return void (await town.call("Ana", "DELETE", `/pedidos/${sale.id}/payments/${id}`));
    const { invoicedOrders } = await town.call<InvoiceOrdersResponseJson>("Ana", "POST", `${trip}/invoice`);
    if (invoicedOrders !== 1) throw new Error("The money of the trip can't be booked.");
    town.openTills.add("Ana");
    town.payments.add({ id, sale, way: "cash", by: "Ana", cents: asked, lines: town.paper.money.length });
    town.paper.pay(sale.customer, "drawer Ana", asked, "Ana", sale);
    town.settled.add(sale);
    closeSale(town, sale);
  },
});

/** What João does not spend on his way comes back. */
export const advance = step<{ amount: number; rest: number }>({
  weight: 2,
  draw: (choice, town) => {
    const amount = choice.number(1, 5) * 5000;
    return { amount: choice.one(town.paper.lies("bank") >= amount ? [amount] : []), rest: choice.one([0, 1230]) };
  },
  says: ({ amount, rest }) => `João gets ${reais(amount)} for his next trip, and brings back ${reais(rest)}.`,
  take: async ({ amount, rest }, town) => {
    for (const [tipo, valor] of [
      ["pag", amount / 100],
      ["rec", rest / 100],
    ] as const) {
      if (!valor) continue;
      const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
        contas: { tipo, pessoaId: "joao", descricao: "Viagem", valor, vencimento: new Date().toISOString() },
      });
      const pagamento = { formaPagamentoId: "pix", valor };
      await town.call("Ana", "POST", "/contas/add-pagamento", { id: contas.id, tipo, pagamento });
    }
    town.paper.pay("bank", "João", amount, "office");
    town.paper.pay("João", "bank", rest, "office");
  },
});
