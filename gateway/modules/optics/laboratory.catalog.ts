/*
 * Describes a search of orders for the laboratory: which record it reads, the permission it names,
 * and the fields to filter by. To the fields shared with other orders it adds three that look into
 * every pair of glasses through `[*]`.
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "../orders/shared/filterFields.ts";
import { ofType } from "../orders/shared/orders.ts";

const catalog: Catalog = {
  module: "otica",
  record: PedidoSchema,
  permission: "vendas.otica.consulta",
  fields: [
    ...orderFields,
    {
      fieldName: "otica.pares[*].laboratorio.pessoaNome",
      label: "Laboratório",
      fieldType: "STRING",
      operator: "CONTAINS",
    },
    {
      fieldName: "otica.pares[*].laboratorio.numeroOs",
      label: "OS do laboratório",
      fieldType: "STRING",
      operator: "CONTAINS",
    },
    {
      fieldName: "otica.pares[*].laboratorio.previsao",
      label: "Previsão do laboratório",
      fieldType: "DATE",
      operator: "BETWEEN",
    },
  ],
  // Narrows the orders of type "ped" to those with a prescription type. The spread relies on
  // `ofType` giving conditions; without them it would throw.
  where: (context) => ({
    conditions: [...ofType(context, "ped").conditions!, { fieldName: "otica.receita.tipo", operator: "NOT_NULL" }],
  }),
};
export default catalog;
