/*
 * Describes stock movements for the gateway's catalogs: their record schema, and the fields to
 * filter by, some of them pinned or given a label.
 */
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { movementFields } from "../../../src/modules/stock/shared/documentFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "stockmovement",
  record: StockMovementSchema,
  fields: filterFields(movementFields, {
    situacao: { pin: true },
    createdAt: { label: "Criado", fieldType: "DATE", pin: true },
    "pessoa.id": {},
    "produtos[*].produtoId": {},
  }),
  // Adds no condition of its own.
  where: () => ({}),
};
export default catalog;
