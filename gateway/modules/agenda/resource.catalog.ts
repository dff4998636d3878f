/*
 * Default-exports a plain Catalog value that ties the key "agenda.resource" to ResourceSchema and
 * picks three entries of the shared resourceFields, pinning only `type`.
 */
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { resourceFields } from "../../../src/modules/agenda/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "agenda.resource",
  record: ResourceSchema,
  fields: filterFields(resourceFields, { type: { pin: true }, scheduleName: {}, inactive: {} }),
};
export default catalog;
