import type { GridColumn } from "@/core/services/BaseService";
import { type Chosen, chosenFields, type Field, type FieldTable, showField, valueAt } from "./fields";

/** How a list reads and writes the field's value. */
function cellOf(path: string, field: Field): Partial<GridColumn> {
  const { type, decimals } = field;
  const isCoded = field.options || field.show || path.includes("[*]");
  return {
    ...(type && { type }),
    ...(decimals !== undefined && { decimals }),
    ...(isCoded && { calculateCellValue: (row: object) => showField(field, valueAt(row, path)) }),
  };
}

/**
 * Columns of a list: `gridColumns(tagFields, { name: { width: "*" }, type: { width: 200 } })`. A column that shows another member than its field
 * is still sorted by the field: `gridColumns(costFields, { value: { name: "valorLabel" } })`.
 */
export const gridColumns = <Table extends FieldTable>(
  fields: Table,
  chosen: Chosen<Table, Partial<GridColumn> & { sortBy?: keyof Table & string }>,
): GridColumn[] =>
  chosenFields(fields, chosen).map(([path, field, own]) => {
    // The column of a nested list is named after the list alone.
    const name = own.name ?? path.replace(/\[\*\].*/, "");
    return {
      name,
      caption: field.caption,
      ...(name !== path && { sortBy: path }),
      ...(!own.name && cellOf(path, field)),
      ...own,
    };
  });
