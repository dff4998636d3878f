import type { GridApi } from "ag-grid-community";

/** What a cell hook, a cell template and a cell slot learn about their cell. */
export interface CellInfo<Row extends object = object> {
  data: Row;
  value: unknown;
  /** The value as the grid would show it. */
  text: string;
  rowIndex: number;
  column: GridColumn<Row>;
}

type CellTemplate<Row extends object = object> = (cell: HTMLElement, info: CellInfo<Row>) => unknown;

/** A column as screens and services describe it. */
export interface GridColumn<Row extends object = object> {
  /** Record member, also a path ("pessoa.nome"); `name` serves where it is missing. */
  field?: string;
  name?: string;
  title?: string;
  /** Second name of `title`. */
  caption?: string;
  /**
   * "date", "datetime", "currency" ("money"), "currency-no-symbol", "unit-price" (up to four decimals), "%", "number"
   * ("float"), "boolean", else text.
   */
  type?: string;
  decimals?: number;
  /** Pattern such as "dd/MM/yyyy HH:mm" or "#,##0.000", or a function of the value. */
  format?: string | ((value: unknown) => string);
  visible?: boolean;
  /** Pixels; "*" takes the rest. */
  width?: number | string;
  /** The user chose the width; otherwise a column is as wide as its caption at least. */
  isSized?: boolean;
  minWidth?: number;
  alignment?: "left" | "center" | "right";
  cssClass?: string;
  /** Groups the rows by this column, 0 outermost; it is then no column of its own. */
  groupIndex?: number;
  /** Name of a slot ("custom-column-status"), or a function that writes the cell or returns its markup. */
  cellTemplate?: string | CellTemplate<Row>;
  template?: string | CellTemplate<Row>;
  calculateCellValue?: (row: Row) => unknown;
  customizeText?: (cell: { value: unknown; valueText: string }) => string;
  allowSorting?: boolean;
  /** Record member by which it is sorted, also a path, where it is not the one shown. */
  sortBy?: string;
  allowFiltering?: boolean;
  allowReordering?: boolean;
  allowGrouping?: boolean;
  editable?: boolean;
  /** What may be typed into a cell of numbers. Another value stays in the field, is marked and is not handed on. */
  min?: number;
  max?: number;
  /** Pattern in which a date typed into the cell is stored, such as "YYYY-MM-DD"; missing: as the value before. */
  valueFormat?: string;
  /** Explanation on the caption. */
  helpMessage?: string;
}

export interface GridSort {
  field: string;
  direction: "ASC" | "DESC";
}

/** A button at the end of each row. "edit" reports `rowActionEdit`, all others `rowActionItem`. */
export interface GridRowAction<Row extends object = object> {
  id: string;
  text?: string;
  icon?: string;
  visible?: (row: Row) => boolean;
  disabled?: (row: Row) => boolean;
}

/** A column as the user has arranged it. */
export interface ColumnSetting {
  field: string;
  title: string;
  visible: boolean;
  position: number;
  width?: number;
}

/** A click or a key on a row or a cell. */
export interface RowEvent<Row extends object = object> {
  data: Row;
  key: string;
  event: Event;
}

export interface CellEvent<Row extends object = object> extends RowEvent<Row> {
  field: string;
  value: unknown;
}

/** A value typed into a cell. The row has it already. */
export interface CellChange<Row extends object = object> {
  data: Row;
  field: string;
  value: unknown;
  oldValue: unknown;
}

/** Click on an element of a cell that carries `data-action`, and its `data-id`. */
export interface CellAction<Row extends object = object> extends RowEvent<Row> {
  action: string;
  id: string;
}

/** What a template reference to `f-grid` offers. */
export interface GridHandle<Row extends object = object> {
  /** The grid itself; empty until it is drawn. */
  readonly dataGrid: GridApi<Row> | undefined;
  getSelectedRowsData(): Row[];
  /** Selects the shown rows with these keys, and no others. */
  selectRowsByKeys(keys: readonly unknown[]): void;
  clearSelection(): void;
  /** Puts the cursor into the list, on its first selected or first row. */
  focus(): void;
  /** Draws the cells again, after a change that their rows don't show. */
  refresh(): void;
  getColumns(): ColumnSetting[];
  applyColumns(settings: readonly Partial<ColumnSetting>[]): void;
  /** Back to the columns as described. */
  resetColumns(): void;
  scrollToTop(): void;
}
