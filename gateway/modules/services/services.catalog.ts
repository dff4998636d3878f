import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { servicoFields } from "../../../src/modules/services/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { speaksOf } from "../../core/filter.ts";

const catalog: Catalog = {
  module: "servico",
  record: ServicoSchema,
  fields: [
    ...filterFields(servicoFields, { situacao: { pin: true } }),
    {
      fieldName: "categoriaId",
      label: "Categoria",
      fieldType: "LOOKUP",
      lookupComponent: "Categoria",
      lookupFieldName: "nome",
    },
    {
      fieldName: "tributacao.tributacaoId",
      label: "Tributação",
      fieldType: "LOOKUP",
      lookupComponent: "Tributacao",
      lookupFieldName: "nome",
    },
    ...filterFields(servicoFields, {
      especialidadeNome: {},
      valorUnitario: {},
      "tributacao.codigoServicoCodigo": {},
      "tributacao.cnaeCodigo": {},
      composto: {},
    }),
  ],
  presets: [
    {
      id: "inativos",
      name: "Inativos",
      conditions: [{ fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN", value: "INATIVO" }],
    },
  ],
  where: (_context, filter) => ({
    conditions: speaksOf(filter, "situacao") ? [] : [{ fieldName: "situacao", value: "INATIVO", not: true }],
  }),
};
export default catalog;
