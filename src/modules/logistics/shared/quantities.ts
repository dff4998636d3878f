/** How much of picked orders may still be loaded, as the dialog shows it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { rounded, whereaboutsOf } from "../../stock/shared/whereabouts.ts";

export interface LoadRow {
  /** Unique key of the row. */
  id: string;
  orderId: string;
  orderNumber: number;
  orderItemId: string;
  nome: string;
  un: string;
  pedida: number;
  expedida: number;
  disponivel: number;
  temProducao: boolean;
  quantity: number;
}

/** One row for each item of the picked orders, in their order. */
export const loadRows = (
  orders: readonly PedidoJson[],
  trucks: readonly ShipmentJson[],
  production: readonly ProductionOrderJson[],
  ownId?: string,
): LoadRow[] =>
  orders.flatMap((order) => {
    const { id: orderId = "", numero: orderNumber = 0, produtos = [] } = order;
    const of = whereaboutsOf(order, { trucks, production }, ownId);
    return produtos.map(({ id: orderItemId = "", nome = "", un = "" }) => {
      const { ordered, loaded, least, made, toLoad } = of(orderItemId);
      return {
        id: `${orderId}|${orderItemId}`,
        orderId,
        orderNumber,
        orderItemId,
        nome,
        un,
        pedida: ordered,
        expedida: rounded(least + loaded),
        disponivel: toLoad,
        temProducao: made !== undefined,
        quantity: toLoad,
      };
    });
  });
