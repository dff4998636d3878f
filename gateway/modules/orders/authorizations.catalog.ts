/*
 * Describes how authorizations can be searched: the filter fields, the condition that limits the
 * records, and ready-made presets. The records are ordinary orders of PedidoSchema, so `where` has
 * to narrow them to one type. Field names are paths into that record, and the presets refer to the
 * same fields.
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { lacksNote, orderMeaning, withoutNote } from "./shared/lackingNotes.ts";
import { ofType } from "./shared/orders.ts";

/**
 * `type` narrows the people offered in the lookup. Without it the spread adds nothing, so the
 * lookup carries no filter, as for the professional.
 */
const person = (fieldName: string, label: string, type?: string) => ({
  fieldName,
  label,
  fieldType: "LOOKUP" as const,
  lookupUrl: "/ui/person",
  lookupFieldName: "name",
  ...(type && { lookupFilter: { type } }),
  pin: true,
});

const catalog: Catalog = {
  module: "autorizacao",
  record: PedidoSchema,
  fields: [
    {
      fieldName: "situacao",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        ["PENDENTE", "Pendentes"],
        ["FECHADO", "Fechados"],
        ["CANCELADO", "Cancelados"],
      ].map(([value, label]) => ({ value, label })),
    },
    person("partnership.professionalId", "Profissional"),
    person("vendedor.id", "Vendedor", "salesman"),
    { fieldName: "createdAt", label: "Emissão", fieldType: "DATE", operator: "BETWEEN", pin: true },
    { fieldName: "partnership.partnershipName", label: "Convênio", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "partnership.titularName", label: "Titular", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "dataHoraFechamento", label: "Fechamento", fieldType: "DATE", operator: "BETWEEN" },
    lacksNote,
  ],
  // The type is set here and is not among the fields, so the filters offer no choice of it.
  where: (context) => ofType(context, "TIPO_AUTHORIZATION"),
  meaning: orderMeaning,
  presets: [
    {
      id: "open",
      name: "Pendentes",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
    withoutNote,
  ],
};
export default catalog;
