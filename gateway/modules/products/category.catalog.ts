/*
 * Declares, as plain data, which category fields a user can filter by, each with its label, input
 * type and, for most, a comparison. The fieldName is a path into the record, so tags[*].value
 * looks inside every tag.
 */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "categoria",
  record: CategoriaSchema,
  // Adds no condition of its own, so no category is held back here, not even those hidden from the
  // online shop.
  where: () => ({}),
  fields: [
    { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "tags[*].value",
      label: "Tags",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      lookupUrl: "/tags/PRODUTO",
      pin: true,
    },
    {
      fieldName: "ecommerceAvailable",
      label: "Mostrar na loja virtual",
      fieldType: "BOOLEAN",
      operator: "EQUALS",
      pin: true,
    },
    {
      fieldName: "tributacaoId",
      label: "Tributação",
      fieldType: "LOOKUP",
      lookupComponent: "Tributacao",
      lookupFieldName: "nome",
    },
    { fieldName: "ncm", label: "NCM", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "grupoProducao", label: "Grupo de produção", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE_TIME" },
  ],
};
export default catalog;
