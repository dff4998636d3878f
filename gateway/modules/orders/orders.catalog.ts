/*
 * Describes sales orders to the generic catalog: the record schema, the searchable fields, a limit
 * to the type "ped" and three ready-made filters. The fixed fields are values, while the custom
 * fields and the type limit are functions that take the context of the request.
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { closedIn, lacksNote, orderMeaning, withoutNote } from "./shared/lackingNotes.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "pedido",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "nfceNumero", label: "Nº da NFC-e", fieldType: "INT", operator: "EQUALS" },
    { fieldName: "nfeNumero", label: "Nº da NF-e", fieldType: "INT", operator: "EQUALS" },
    lacksNote,
  ],
  // Custom fields depend on the context, so they cannot stand in the fixed list above.
  ownFields: (context) => customFilterFields(context, "pedido"),
  where: (context) => ofType(context, "ped"),
  meaning: orderMeaning,
  presets: [
    {
      id: "open",
      name: "A receber",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
    { id: "month", name: "Fechados neste mês", conditions: closedIn("currentmonth") },
    withoutNote,
  ],
};
export default catalog;
