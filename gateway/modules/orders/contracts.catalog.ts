import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "contrato",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "contract.recurrenceDueDate", label: "Vencimento", fieldType: "DATE", operator: "BETWEEN" },
  ],
  where: (context) => ofType(context, "TIPO_CONTRACT"),
};
export default catalog;
