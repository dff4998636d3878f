import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { linesText, readSale, saleText, toDeliver } from "./sales.ts";
import { step } from "./story.ts";
import type { Sale } from "./town.ts";

/** Loads goods of a sale, drives and hands them over. */
export const deliver = step<{ sale: Sale; quantity: number; isNobodyThere?: boolean }>({
  weight: 5,
  draw: (choice, town) => {
    const sale = choice.one(town.sales.filter((one) => one.isDelivered && toDeliver(town, one) > 0));
    return { sale, quantity: choice.number(1, toDeliver(town, sale)), isNobodyThere: choice.number(0, 3) === 3 };
  },
  says: ({ sale, quantity, isNobodyThere }, town) =>
    `João takes ${linesText([{ ...sale.lines[0]!, quantity }])} of ${saleText(town, sale)} on his truck and ${isNobodyThere ? "brings them back, for nobody was there" : `delivers them to ${sale.customer}`}.`,
  take: async ({ sale, quantity, isNobodyThere }, town) => {
    const { shipment } = await town.call<{ shipment: ShipmentJson }>("Ana", "POST", "/shipments", {
      shipment: { driverPersonId: "joao" },
    });
    const { produtos = [] } = await readSale(town, sale);
    const { product } = sale.lines[0]!;
    const path = `/shipments/${shipment.id}`;
    await town.call("Ana", "POST", `${path}/orders`, {
      items: [{ orderId: sale.id, orderItemId: produtos[0]!.id, quantity }],
    });
    const leaves = town.call("Ana", "POST", `${path}/check`).then(() => town.call("Ana", "POST", `${path}/start`));
    // A truck that may not leave is unloaded again.
    if (!(await town.tries(leaves)))
      return void (await town.call("Ana", "POST", `${path}/cancel`, { reason: "Não pôde sair" }));
    town.paper.carry("shop", "truck", product, quantity, sale);
    const words = isNobodyThere
      ? { newStatus: "DELIVERY_FAILED", failureReason: "Portão fechado" }
      : { newStatus: "DELIVERED", recipientName: sale.customer };
    await town.call("Ana", "POST", `${path}/delivery`, { orderId: sale.id, ...words });
    town.paper.carry("truck", isNobodyThere ? "shop" : sale.customer, product, quantity, sale);
    await town.call("Ana", "POST", `${path}/complete`);
  },
});

export const confirmReceipt = step<{ sale: Sale }>({
  weight: 2,
  draw: (choice, town) => ({
    sale: choice.one(town.sales.filter((one) => one.isDelivered && town.paper.carried("truck", one.customer, one) > 0)),
  }),
  says: ({ sale }, town) => `${sale.customer} confirms the receipt of ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => void (await town.call("Ana", "POST", `/pedidos/${sale.id}/confirma-recebimento`)),
});
