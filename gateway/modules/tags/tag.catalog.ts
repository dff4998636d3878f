import { TagSchema } from "#schema/tag/tag_pb.js";
import { tagTypes } from "../../../src/core/tags/tagTypes.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "tag",
  record: TagSchema,
  fields: [
    { fieldName: "name", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "type",
      label: "Tipo",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: tagTypes,
    },
    { fieldName: "inactive", label: "Inativa", fieldType: "BOOLEAN" },
  ],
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
