/*
 * Describes the list of makers for the catalog of the "fabricante" module: which record it reads,
 * without a condition of its own, and which fields it offers for filtering.
 */
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "fabricante",
  record: FabricanteSchema,
  where: () => ({}),
  fields: [
    { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "slug", label: "Endereço na loja virtual", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE_TIME" },
  ],
};
export default catalog;
