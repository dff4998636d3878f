import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "pedido",
  record: PedidoSchema,
  fields: orderFields,
  ownFields: (context) => customFilterFields(context, "pedido"),
  where: (context) => ofType(context, "ped"),
  presets: [
    { id: "open", name: "A receber", conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }] },
    {
      id: "month",
      name: "Fechados neste mês",
      conditions: [
        { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "FECHADO" },
        { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "BETWEEN", value: "currentmonth" },
      ],
    },
  ],
};
export default catalog;
