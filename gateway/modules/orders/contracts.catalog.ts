import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { lacksNote, orderMeaning, withoutNote } from "./shared/lackingNotes.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "contrato",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "contract.recurrenceDueDate", label: "Vencimento", fieldType: "DATE", operator: "BETWEEN" },
    lacksNote,
  ],
  where: (context) => ofType(context, "TIPO_CONTRACT"),
  meaning: orderMeaning,
  presets: [withoutNote],
};
export default catalog;
