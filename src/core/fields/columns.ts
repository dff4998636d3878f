import type { GridColumn } from "@/core/services/BaseService";
import { type Chosen, chosenFields, type FieldTable, showField, valueAt } from "./fields";

/** Columns of a list: `gridColumns(tagFields, { name: { width: "*" }, type: { width: 200 } })`. */
export const gridColumns = <Table extends FieldTable>(
  fields: Table,
  chosen: Chosen<Table, Partial<GridColumn>>,
): GridColumn[] =>
  chosenFields(fields, chosen).map(([path, field, own]) => {
    const { caption, type, decimals } = field;
    const isCoded = field.options || field.show || path.includes("[*]");
    return {
      // The grid knows a list inside the record by the list's name.
      name: path.replace(/\[\*\].*/, ""),
      caption,
      ...(type && { type }),
      ...(decimals !== undefined && { decimals }),
      ...(isCoded && { calculateCellValue: (row: object) => showField(field, valueAt(row, path)) }),
      ...own,
    };
  });
