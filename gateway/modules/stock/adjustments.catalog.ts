/*
 * Describes stock adjustments for the catalogue: the fields by which they can be filtered, with
 * the status pinned and the creation time typed as a date, and no standing condition.
 */
import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { adjustmentFields } from "../../../src/modules/stock/shared/documentFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "ajusteestoque",
  record: AjusteEstoqueSchema,
  fields: filterFields(adjustmentFields, {
    situacao: { pin: true },
    createdAt: { fieldType: "DATE" },
    estoqueId: {},
    "produtos[*].produtoId": {},
  }),
  where: () => ({}),
};
export default catalog;
