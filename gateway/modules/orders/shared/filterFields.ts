/** By what lists of sales documents can be filtered. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";

const situations = ["PENDENTE", "FECHADO", "CANCELADO", "USADO EM MESCLAGEM"];
const person = (fieldName: string, label: string, type: string, pin = false): FilterFieldJson => ({
  fieldName, label, fieldType: "LOOKUP", lookupUrl: "/ui/person", lookupFieldName: "name", lookupFilter: { type }, pin,
});

export const orderFields: FilterFieldJson[] = [
  { fieldName: "situacao", label: "Situação", fieldType: "SELECT", operator: "EQUALS", pin: true, values: situations.map((value) => ({ value, label: value })) },
  { fieldName: "createdAt", label: "Emissão", fieldType: "DATE", operator: "BETWEEN", pin: true },
  person("vendedor.id", "Vendedor", "salesman", true),
  person("pessoa.id", "Cliente", "customer"),
  { fieldName: "acompanhamento.name", label: "Etapa", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "dataHoraFechamento", label: "Fechamento", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "previsaoEntrega", label: "Previsão de entrega", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "dataHoraEntrega", label: "Entrega", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "valorTotal", label: "Total", fieldType: "FLOAT", operator: "GTE" },
  { fieldName: "divida", label: "Falta pagar", fieldType: "FLOAT", operator: "GTE" },
  { fieldName: "tags[*].value", label: "Tag", fieldType: "MULTI_SELECT", operator: "IN", lookupUrl: "/tags/PEDIDO" },
  { fieldName: "produtos[*].nome", label: "Produto", fieldType: "STRING", operator: "CONTAINS" },
];
