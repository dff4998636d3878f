/*
 * Declares the catalogue of pumps, tying the module name to its record schema and to its filter
 * fields, with the number pinned.
 */
import { BombaSchema } from "#schema/bomba/bomba_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { pumpFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "bomba",
  record: BombaSchema,
  fields: filterFields(pumpFields, { numero: { pin: true }, modelo: {}, fabricante: {} }),
  where: () => ({}),
};
export default catalog;
