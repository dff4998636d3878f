import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const situations = { PENDENTE: "Pendentes", FINALIZADA: "Finalizadas", CANCELADA: "Canceladas" };

/** Goods that left with a note and came back without one: their tax is still paid. */
export const withoutNote: FilterConditionJson[] = [
  { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "FINALIZADA" },
  { fieldName: "chaveNfeOrigem", operator: "NOT_NULL" },
  { fieldName: "nfeId", operator: "NULL" },
];

const catalog: Catalog = {
  module: "devolucao",
  record: DevolucaoSchema,
  fields: [
    {
      fieldName: "situacao",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: Object.entries(situations).map(([value, label]) => ({ value, label })),
    },
    { fieldName: "createdAt", label: "Criação", fieldType: "DATE", operator: "BETWEEN", pin: true },
    { fieldName: "pessoa.id", label: "Cliente", fieldType: "LOOKUP", lookupUrl: "/ui/person", lookupFieldName: "name" },
    { fieldName: "vendaNumero", label: "Número do pedido", fieldType: "STRING", operator: "EQUALS" },
    { fieldName: "total", label: "Total", fieldType: "FLOAT", operator: "GTE" },
    { fieldName: "produtos[*].produtoNome", label: "Produto", fieldType: "STRING", operator: "CONTAINS" },
  ],
  presets: [
    {
      id: "pending",
      name: "Pendentes",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
    { id: "noteless", name: "Sem nota", conditions: withoutNote },
  ],
};
export default catalog;
