/*
 * Describes return records as data: the fields by which they can be filtered, with label, type and
 * operator, and two ready-made filters. The presets name the same fields as the field list and
 * hold their values as strings, also for yes-or-no conditions, such as "true" and "false".
 */
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

/**
 * Keys are the values to compare with, texts are the labels shown. `Object.entries` keeps this
 * order for the options, so PENDENTE becomes { value: "PENDENTE", label: "Pendentes" } and comes
 * first.
 */
const situations = { PENDENTE: "Pendentes", FINALIZADA: "Finalizadas", CANCELADA: "Canceladas" };

/**
 * The conditions in a preset have to match a `fieldName` and `fieldType` of the list above them.
 */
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
    { fieldName: "chaveNfeOrigem", label: "Saiu com nota", fieldType: "BOOLEAN", operator: "NOT_NULL" },
    { fieldName: "nfeId", label: "Tem nota de devolução", fieldType: "BOOLEAN", operator: "NOT_NULL" },
    { fieldName: "produtos[*].produtoNome", label: "Produto", fieldType: "STRING", operator: "CONTAINS" },
  ],
  presets: [
    {
      id: "pending",
      name: "Pendentes",
      conditions: [{ fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "PENDENTE" }],
    },
    {
      id: "noteless",
      name: "Falta a nota",
      conditions: [
        { fieldName: "situacao", fieldType: "SELECT", operator: "EQUALS", value: "FINALIZADA" },
        { fieldName: "chaveNfeOrigem", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" },
        { fieldName: "nfeId", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" },
      ],
    },
  ],
};
export default catalog;
