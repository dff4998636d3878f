/*
 * Presents carts as a catalog over the Pedido schema, with the shared order fields and ofType
 * narrowing to "cart".
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "cart",
  record: PedidoSchema,
  fields: orderFields,
  where: (context) => ofType(context, "cart"),
};
export default catalog;
