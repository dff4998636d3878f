import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

/** By what the reports on sales can be filtered. */
const catalog: Catalog = {
  module: "vendas",
  record: PedidoSchema,
  fields: orderFields,
  where: (context) => ofType(context, "ped"),
};
export default catalog;
