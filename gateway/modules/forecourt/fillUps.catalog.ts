/*
 * Declares the catalog entry for fill-ups, pairing their record schema with settings for nine
 * fields on top of the shared field definitions.
 */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { fillUpFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "abastecimento",
  record: AbastecimentoSchema,
  fields: filterFields(fillUpFields, {
    situacao: { pin: true },
    dataHora: { fieldType: "DATE", pin: true },
    numBico: { pin: true },
    produtoNome: {},
    frentistaNome: {},
    postoPlaca: {},
    volume: {},
    valorTotal: {},
    pedidoNumero: {},
  }),
  // Returns an empty object whatever it is called with, so this catalog contributes no condition
  // of its own.
  where: () => ({}),
};
export default catalog;
