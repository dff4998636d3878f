/*
 * Describes how lists of tags can be filtered: by name, type and inactive, taken from the shared
 * tag fields with type pinned, and through two presets that ask for opposite values of inactive,
 * written as text.
 */
import { TagSchema } from "#schema/tag/tag_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { tagFields } from "../../../src/core/tags/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "tag",
  record: TagSchema,
  fields: filterFields(tagFields, { name: {}, type: { pin: true }, inactive: {} }),
  presets: [
    {
      id: "ativas",
      name: "Ativas",
      description: "Tags oferecidas nos cadastros",
      conditions: [{ fieldName: "inactive", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" }],
    },
    {
      id: "inativas",
      name: "Inativas",
      conditions: [{ fieldName: "inactive", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" }],
    },
  ],
};
export default catalog;
