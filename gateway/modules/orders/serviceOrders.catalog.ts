import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { closedIn, lacksNote, orderMeaning, withoutNote } from "./shared/lackingNotes.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const catalog: Catalog = {
  module: "os",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "os.numeroSerie", label: "Nº de série ou placa", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "os.tipoObjetoNome", label: "Objeto", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "os.responsavelTecnicoNome", label: "Responsável técnico", fieldType: "STRING", operator: "CONTAINS" },
    lacksNote,
  ],
  ownFields: (context) => customFilterFields(context, "pedido"),
  where: (context) => ofType(context, "os"),
  meaning: orderMeaning,
  presets: [
    {
      id: "open",
      name: "Em aberto",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
    { id: "month", name: "Fechados neste mês", conditions: closedIn("currentmonth") },
    withoutNote,
  ],
};
export default catalog;
