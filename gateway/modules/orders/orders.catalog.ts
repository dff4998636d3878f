import { ConfigSchema } from "#schema/config/config_pb.js";
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { LACKS_NOTE, orderMeaning } from "./lackingNotes.ts";
import { orderFields } from "./shared/filterFields.ts";
import { ofType } from "./shared/orders.ts";

const closedIn = (period: string): FilterFieldJson[] => [
  { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "FECHADO" },
  { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "BETWEEN", value: period },
];

const catalog: Catalog = {
  module: "pedido",
  record: PedidoSchema,
  fields: [
    ...orderFields,
    { fieldName: "nfceNumero", label: "Nº da NFC-e", fieldType: "INT", operator: "EQUALS" },
    { fieldName: "nfeNumero", label: "Nº da NF-e", fieldType: "INT", operator: "EQUALS" },
    { fieldName: LACKS_NOTE, label: "Falta nota", fieldType: "BOOLEAN", operator: "EQUALS" },
  ],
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
    {
      id: "withoutNote",
      // What was sold on the last evening of a month still needs its note on the next day.
      name: "Sem nota em 30 dias",
      conditions: [
        ...closedIn("last30days"),
        { fieldName: LACKS_NOTE, fieldType: "BOOLEAN", operator: "EQUALS", value: "true" },
      ],
      isOffered: (context) => Boolean(context.records(ConfigSchema).find(context.orgId)?.dfe?.certificado?.validade),
    },
  ],
};
export default catalog;
