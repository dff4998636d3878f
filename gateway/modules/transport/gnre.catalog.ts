/*
 * Declares how the register of guides can be filtered: the record type and a choice from the
 * shared guide fields, three of them pinned.
 */
import { GnreSchema } from "#schema/gnre/gnre_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { guideFields } from "../../../src/modules/transport/shared/guideFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "gnre",
  record: GnreSchema,
  // Adds no condition of its own to a query.
  where: () => ({}),
  fields: filterFields(guideFields, {
    situacao: { pin: true },
    ufFavorecida: { pin: true },
    dataPagamento: { pin: true },
    createdAt: {},
    valorTotal: {},
    nfeNumero: {},
    nfeChave: {},
    "contribuinteEmitente.razaoSocial": {},
    numeroRecibo: {},
  }),
};
export default catalog;
