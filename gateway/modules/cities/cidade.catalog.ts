/*
 * Describes the list of cities for the catalog: its record type and the three fields by which it
 * can be filtered.
 */
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import { UtilsMixing } from "../../../src/core/format/options.ts";
import type { Catalog } from "../../core/catalogs.ts";

/**
 * States are offered by their code alone, as value and as label; several can be chosen at once.
 */
const catalog: Catalog = {
  module: "endereco.cidade",
  record: CidadeSchema,
  fields: [
    { fieldName: "nome", label: "Cidade", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "uf",
      label: "UF",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: UtilsMixing.stateBr.map(({ value }) => ({ value, label: value })),
    },
    { fieldName: "codigoIbge", label: "Código IBGE", fieldType: "STRING", operator: "CONTAINS" },
  ],
};
export default catalog;
