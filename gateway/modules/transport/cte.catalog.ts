/*
 * Describes CT-e records for the catalogs, with the part of `ladingFields` that filters offer; the
 * state and the issue date are pinned.
 */
import { CteSchema } from "#schema/cte/cte_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { ladingFields } from "../../../src/modules/transport/shared/ladingFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "cte",
  record: CteSchema,
  // Adds no condition of its own, so the catalog does not narrow the records.
  where: () => ({}),
  fields: filterFields(ladingFields, {
    situacao: { pin: true },
    dataEmissao: { pin: true },
    createdAt: {},
    numero: {},
    serie: {},
    chave: {},
    "tomador.nome": {},
    "remetente.nome": {},
    "destinatario.nome": {},
    ufInicio: {},
    ufFim: {},
    cfop: {},
    valorPrestacao: {},
    valorCarga: {},
  }),
};
export default catalog;
