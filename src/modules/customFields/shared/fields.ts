/*
 * Captions for two members of a custom field, checked against the schema's JSON type.
 */
import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const customFieldFields = {
  [OF]: "customfields.CustomField",
  label: { caption: "Nome do campo" },
  defaultValue: { caption: "Valor inicial" },
} satisfies Fields<CustomFieldJson>;
