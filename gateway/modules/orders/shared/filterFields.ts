/** Filter fields for lists of sales documents. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { filterFields } from "../../../../src/core/fields/filters.ts";
import { documentFields } from "../../../../src/modules/orders/shared/fields.ts";

const day = { fieldType: "DATE", operator: "BETWEEN" } as const;

export const orderFields: FilterFieldJson[] = filterFields(documentFields, {
  situacao: { fieldType: "SELECT", operator: "EQUALS", pin: true },
  createdAt: { ...day, label: "Emissão", pin: true },
  "vendedor.id": { pin: true },
  "pessoa.id": {},
  "acompanhamento.name": {},
  dataHoraFechamento: day,
  previsaoEntrega: day,
  dataHoraEntrega: day,
  valorTotal: { operator: "GTE" },
  divida: { operator: "GTE" },
  "tags[*].value": { fieldType: "MULTI_SELECT", operator: "IN", lookupUrl: "/tags/PEDIDO" },
  "produtos[*].nome": {},
});
