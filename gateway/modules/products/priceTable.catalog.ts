/*
 * Describes how price tables are listed and filtered: by name, by the pinned inactive flag and by
 * creation date. No basic condition applies, so inactive tables appear too.
 */
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "tabelapreco",
  record: TabelaPrecoSchema,
  where: () => ({}),
  fields: [
    { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "inativa", label: "Inativa", fieldType: "BOOLEAN", operator: "EQUALS", pin: true },
    { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE_TIME" },
  ],
};
export default catalog;
