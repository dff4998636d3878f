/*
 * Makes membership cards searchable as sales documents, with the order filters plus one for the
 * validity date.
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "../orders/shared/filterFields.ts";
import { lacksNote, orderMeaning, withoutNote } from "../orders/shared/lackingNotes.ts";
import { ofType } from "../orders/shared/orders.ts";
import { CARD } from "../../../src/modules/membershipcards/shared/cards.ts";

const catalog: Catalog = {
  module: "carteirinha",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "contract.recurrenceDueDate", label: "Validade", fieldType: "DATE", operator: "BETWEEN" },
    lacksNote,
  ],
  // Cards share their record type with other orders, so without this condition those would be
  // listed too.
  where: (context) => ofType(context, CARD),
  meaning: orderMeaning,
  presets: [withoutNote],
};
export default catalog;
