/** Filters for custom fields. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import type { OperatorJson } from "#schema/metadata/filter_pb.js";
import { hasOptions } from "../../../../src/core/format/ownFields.ts";
import type { Context } from "../../../core/context.ts";
import { customFieldsOf } from "./customFields.ts";

export const customFilterFields = (context: Context, entityType: string): FilterFieldJson[] =>
  customFieldsOf(context, entityType).map((field) => {
    const { key, label, type, options = [] } = field;
    const operator: OperatorJson = type === "STRING" ? "CONTAINS" : type === "MULTI_SELECT" ? "IN" : "EQUALS";
    return {
      fieldName: `customFields.${key}`,
      label,
      fieldType: type,
      operator,
      ...(hasOptions(field) && { values: options.map((option) => ({ value: option, label: option })) }),
    };
  });
