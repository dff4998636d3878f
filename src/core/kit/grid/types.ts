import type { GridApi } from "ag-grid-community";

/** Data for cell hooks, templates and slots. */
export interface CellInfo<Row extends object = object> {
  data: Row;
  value: unknown;
  /** The value as text, formatted by the column. */
  text: string;
  rowIndex: number;
  column: GridColumn<Row>;
}

type CellTemplate<Row extends object = object> = (cell: HTMLElement, info: CellInfo<Row>) => unknown;

/** A column as screens and services describe it. */
export interface GridColumn<Row extends object = object> {
  /** Record member or path ("pessoa.nome"); `name` when missing. */
  field?: string;
  name?: string;
  title?: string;
  /** Alias of `title`. */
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
  /** The user has set the width; otherwise a column is at least as wide as its caption. */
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
  /** Record member or path to sort by, if it is not the shown one. */
  sortBy?: string;
  allowFiltering?: boolean;
  allowReordering?: boolean;
  allowGrouping?: boolean;
  editable?: boolean;
  /** Limits for numbers typed into the cell. An invalid value stays in the field, marked as wrong, and is not committed. */
  min?: number;
  max?: number;
  /** Format for dates typed into the cell, such as "YYYY-MM-DD"; missing: that of the previous value. */
  valueFormat?: string;
  /** Help text in the header. */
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

/** A value typed into a cell, which is already written into the row. */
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
  /** The API of the grid library; undefined until the grid is created. */
  readonly dataGrid: GridApi<Row> | undefined;
  getSelectedRowsData(): Row[];
  /** Selects exactly the shown rows with these keys. */
  selectRowsByKeys(keys: readonly unknown[]): void;
  clearSelection(): void;
  /** Focuses the first selected row, else the first one. */
  focus(): void;
  /** Redraws the cells, after a change that is not in their rows. */
  refresh(): void;
  getColumns(): ColumnSetting[];
  applyColumns(settings: readonly Partial<ColumnSetting>[]): void;
  /** Restores the columns as described. */
  resetColumns(): void;
  scrollToTop(): void;
}
