import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { outcome } from "../core/testCompanies.ts";
import { saleText, toDeliver } from "./sales.ts";
import { sentence } from "./story.ts";

export const stillToDeliver = sentence(
  "What was paid and not handed over can still be loaded",
  async (town, compare) => {
    const waiting = [...town.closed].filter((sale) => sale.isDelivered && toDeliver(town, sale) > 0);
    if (!waiting.length) return;
    const { shipment } = await town.call<{ shipment: ShipmentJson }>("Ana", "POST", "/shipments", {
      shipment: { driverPersonId: "joao" },
    });
    for (const sale of waiting) {
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`);
      const items = [{ orderId: sale.id, orderItemId: pedido.produtos![0]!.id, quantity: toDeliver(town, sale) }];
      const found = await outcome(town.call("Ana", "POST", `/shipments/${shipment.id}/orders`, { items }));
      compare(`${toDeliver(town, sale)} pieces of ${saleText(town, sale)} to load`, "done", found);
    }
    await town.call("Ana", "POST", `/shipments/${shipment.id}/cancel`, { reason: "Engano" });
  },
);
