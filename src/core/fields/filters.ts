import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { type Chosen, chosenFields, type Field, type FieldTable } from "./fields.ts";

function kindOf({ type, decimals, options, lookup }: Field): Partial<FilterFieldJson> {
  if (lookup) {
    const { screen, name, filter } = lookup;
    return {
      fieldType: "LOOKUP",
      lookupComponent: screen,
      lookupFieldName: name,
      ...(filter && { lookupFilter: filter }),
    };
  }
  if (options)
    return { fieldType: "MULTI_SELECT", operator: "IN", values: options.map(({ value, label }) => ({ value, label })) };
  switch (type) {
    case "boolean":
      return { fieldType: "BOOLEAN" };
    case "date":
      return { fieldType: "DATE" };
    case "datetime":
      return { fieldType: "DATE_TIME" };
    case "number":
      return { fieldType: decimals ? "FLOAT" : "INT" };
    case "currency":
    case "unit-price":
    case "%":
      return { fieldType: "FLOAT" };
    default:
      return { fieldType: "STRING", operator: "CONTAINS" };
  }
}

/** Filter fields of a catalog: `filterFields(tagFields, { name: {}, type: { pin: true } })`. */
export const filterFields = <Table extends FieldTable>(
  fields: Table,
  chosen: Chosen<Table, Partial<FilterFieldJson>>,
): FilterFieldJson[] =>
  chosenFields(fields, chosen).map(([path, field, own]) => ({
    fieldName: path,
    label: field.caption,
    ...kindOf(field),
    ...own,
  }));
