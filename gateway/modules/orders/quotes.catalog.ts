import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "orcamento",
  record: PedidoSchema,
  fields: [...orderFields, { fieldName: "validade", label: "Validade", fieldType: "DATE", operator: "BETWEEN" }],
  ownFields: (context) => customFilterFields(context, "pedido"),
  where: (context) => ofType(context, "orc"),
  presets: [
    {
      id: "open",
      name: "Em aberto",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
  ],
};
export default catalog;
