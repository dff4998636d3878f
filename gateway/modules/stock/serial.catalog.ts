/*
 * Describes the register of serial numbers to the shared catalog: product and location are lookups
 * resolved by name, the person is matched by part of the name, and `where` adds no condition
 * beyond what the user filters.
 */
import { SerialSchema } from "#schema/serial/serial_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "serial",
  record: SerialSchema,
  where: () => ({}),
  fields: [
    {
      fieldName: "productId",
      label: "Produto",
      fieldType: "LOOKUP",
      lookupComponent: "Produto",
      lookupFieldName: "nome",
      pin: true,
    },
    {
      fieldName: "stockId",
      label: "Local de estoque",
      fieldType: "LOOKUP",
      lookupComponent: "Estoque",
      lookupFieldName: "nome",
    },
    { fieldName: "personName", label: "Com quem", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "movedAt", label: "Último movimento", fieldType: "DATE_TIME" },
  ],
};
export default catalog;
