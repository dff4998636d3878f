/*
 * Describes the attendant records for the catalog machinery: filters come from the shared
 * attendant fields, `inativo` is pinned, and `where` adds no condition.
 */
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { attendantFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "frentista",
  record: FrentistaSchema,
  fields: filterFields(attendantFields, { inativo: { pin: true }, codigo: {} }),
  where: () => ({}),
};
export default catalog;
