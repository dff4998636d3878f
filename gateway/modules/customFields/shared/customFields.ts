import { CustomFieldSchema, type CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import type { Context } from "../../../core/context.ts";

/** The active fields of a kind of record, in their order. */
export const customFieldsOf = (context: Context, entityType: string): CustomFieldJson[] =>
  context.records(CustomFieldSchema).list({
    conditions: [
      { fieldName: "entityType", value: entityType },
      { fieldName: "active", value: "true" },
    ],
    orderBy: [{ fieldName: "position" }],
  });
