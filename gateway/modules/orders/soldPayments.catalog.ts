import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

/** By what the report of payments can be filtered. */
const catalog: Catalog = {
  module: "vendasPagamentos",
  record: PedidoSchema,
  fields: orderFields,
  where: (context) => ofType(context, "ped"),
};
export default catalog;
