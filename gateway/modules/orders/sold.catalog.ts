import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType, visibleSales } from "./shared/orders.ts";

const kind: FilterFieldJson = {
  fieldName: "tipo",
  label: "Documento",
  fieldType: "MULTI_SELECT",
  operator: "IN",
  pin: true,
  values: documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo, plural }) => ({ value: tipo, label: plural })),
};

/** Payments are asked for by their own day, and what sellers have earned by that of the sale's closing. */
const days: Record<string, string> = { vendasPagamentos: "Recebido em", vendasVendedores: "Vendido em" };

/** Filter fields for reports on sales. */
const catalogs = ["vendas", "vendasPainel", "vendasProdutos", "vendasPagamentos", "vendasVendedores"].map(
  (module): Catalog => ({
    module,
    record: PedidoSchema,
    fields: [
      kind,
      ...orderFields.map((field) =>
        field.fieldName === "createdAt" ? { ...field, label: days[module] ?? field.label } : field,
      ),
    ],
    // Without a type, the filter of lists and panel means orders, as in the reports.
    where: (context, { conditions = [] }) =>
      !["vendas", "vendasPainel"].includes(module) || conditions.some(({ fieldName }) => fieldName === "tipo")
        ? { conditions: [{ fieldName: "tipo", operator: "IN", value: visibleSales(context).join(",") }] }
        : ofType(context, "ped"),
  }),
);
export default catalogs;
