import type { Column, GridApi, IRowNode } from "ag-grid-community";
import type { CellHost } from "./cells";
import { ROW_ACTIONS } from "./columns";
import type { GridColumn } from "./types";

/** What the keys of editable lists need from the grid's owner. */
interface Owner<Row> {
  api(): GridApi<Row> | undefined;
  frame(): HTMLElement | null;
  /** Asks for a new last row; false if the list allows none. */
  add(): boolean;
  /** Asks to delete the row; false if it must stay. */
  remove(row: Row): boolean;
}

const FIELDS = "input, textarea, select";
const PAGE = 10;

const isOpen = (element: HTMLElement) => !element.matches(":disabled, [readonly]") && element.tabIndex >= 0;

/** Cells that may hold a field: editable ones, and slots with controls of their own. */
function mayHoldField(column: Column): boolean {
  const { column: described, host } = (column.getColDef().cellRendererParams ?? {}) as {
    column?: GridColumn;
    host?: CellHost;
  };
  if (!described || !host || column.getColId() === ROW_ACTIONS) return false;
  return host.isEditable(described) || typeof (described.cellTemplate ?? described.template) === "string";
}

/**
 * Keyboard navigation for editable lists: Enter and Tab go from field to field across rows, Up and Down stay in the column, Left and Right change
 * it while the whole text is selected. Enter and Down after the last row add one, Up removes it while it is blank, Ctrl+Delete deletes any row.
 */
export function useFieldMoves<Row extends object>({ api, frame, add, remove }: Owner<Row>) {
  /** Moves the focus after the owner has changed the rows. */
  let awaited: ((grid: GridApi<Row>) => boolean) | undefined;
  /** The row last added by keyboard, with its initial content: while it is blank, no second one is added. */
  let added: { row?: Row; text: string } | undefined;

  interface Place {
    grid: GridApi<Row>;
    field: HTMLInputElement;
    column: Column;
    index: number;
  }

  function enter(grid: GridApi<Row>, index: number, column: Column): boolean {
    if (index < 0 || index >= grid.getDisplayedRowCount()) return false;
    grid.ensureIndexVisible(index);
    grid.ensureColumnVisible(column);
    const cell = `[row-index="${index}"] [col-id="${CSS.escape(column.getColId())}"]`;
    const field = [...(frame()?.querySelectorAll<HTMLElement>(cell) ?? [])]
      .flatMap((element) => [...element.querySelectorAll<HTMLElement>(FIELDS)])
      .find(isOpen);
    if (!field) return false;
    // Otherwise the grid would focus the last clicked cell after a row is deleted.
    grid.clearFocusedCell();
    field.focus();
    if (field instanceof HTMLInputElement) field.select();
    return true;
  }

  const columnsOf = (grid: GridApi<Row>) => grid.getAllDisplayedColumns().filter(mayHoldField);

  /** Focuses the next field from this place on, row by row. */
  function seek(grid: GridApi<Row>, index: number, at: number, step: 1 | -1): boolean {
    const columns = columnsOf(grid);
    if (!columns.length) return false;
    for (let row = index; row >= 0 && row < grid.getDisplayedRowCount(); row += step) {
      for (; at >= 0 && at < columns.length; at += step) if (enter(grid, row, columns[at]!)) return true;
      at = step > 0 ? 0 : columns.length - 1;
    }
    return false;
  }

  /** Focuses the same column in another row, skipping group headers. */
  function goDown(grid: GridApi<Row>, index: number, column: Column, step: number): boolean {
    const last = grid.getDisplayedRowCount() - 1;
    const way = Math.sign(step);
    let row = Math.max(0, Math.min(last, index + step));
    if (row === index) return false;
    while (row >= 0 && row <= last && !enter(grid, row, column)) row += way;
    return row >= 0 && row <= last;
  }

  function addRow(grid: GridApi<Row>): boolean {
    const known = new Set<IRowNode<Row>>();
    grid.forEachNode((node) => known.add(node));
    if (!add()) return false;
    awaited = () => {
      let fresh: IRowNode<Row> | undefined;
      grid.forEachNode((node) => void (known.has(node) || (fresh = node)));
      if (fresh?.rowIndex == null) return false;
      added = { row: fresh.data, text: JSON.stringify(fresh.data) };
      return seek(grid, fresh.rowIndex, 0, 1);
    };
    return true;
  }

  const isBlank = (row?: Row) => row !== undefined && row === added?.row && JSON.stringify(row) === added.text;

  function removeRow(grid: GridApi<Row>, index: number, column: Column): boolean {
    const row = grid.getDisplayedRowAtIndex(index)?.data;
    const count = grid.getDisplayedRowCount();
    if (!row || !remove(row)) return false;
    awaited = () => {
      const left = grid.getDisplayedRowCount();
      return left < count && (left === 0 || enter(grid, Math.min(index, left - 1), column));
    };
    return true;
  }

  /** Lets the Tab key leave the list from its edge, not through its remaining rows. */
  function leave(backwards: boolean): false {
    const edge = document.createElement("span");
    edge.tabIndex = -1;
    frame()?.[backwards ? "before" : "after"](edge);
    edge.focus({ preventScroll: true });
    setTimeout(() => edge.remove());
    return false;
  }

  /** Handles a key; true if the focus has moved. */
  function go({ key, ctrlKey, shiftKey }: KeyboardEvent, { grid, field, column, index }: Place): boolean {
    if (ctrlKey) return key === "Delete" && removeRow(grid, index, column);
    const at = columnsOf(grid).indexOf(column);
    const onward = (step: 1 | -1) => seek(grid, index, at + step, step);
    const isLast = index === grid.getDisplayedRowCount() - 1;
    const isNew = isLast && isBlank(grid.getDisplayedRowAtIndex(index)?.data);
    const isWhole =
      field.type === "checkbox" || (field.selectionStart === 0 && field.selectionEnd === field.value.length);
    switch (key) {
      case "Tab":
        return onward(shiftKey ? -1 : 1) || leave(shiftKey);
      case "Enter":
        return shiftKey ? onward(-1) : onward(1) || (!isNew && addRow(grid));
      case "ArrowDown":
        return isLast ? isNew || addRow(grid) : goDown(grid, index, column, 1);
      case "ArrowUp":
        return (isNew && removeRow(grid, index, column)) || goDown(grid, index, column, -1);
      case "PageDown":
        return goDown(grid, index, column, PAGE);
      case "PageUp":
        return goDown(grid, index, column, -PAGE);
      case "ArrowLeft":
        return isWhole && !shiftKey && onward(-1);
      case "ArrowRight":
        return isWhole && !shiftKey && onward(1);
      default:
        return false;
    }
  }

  function placeOf({ target }: KeyboardEvent): Place | undefined {
    const grid = api();
    const field = target as HTMLInputElement;
    const cell = field.closest("[col-id]");
    const row = cell?.closest("[row-index]");
    const index = Number(row?.getAttribute("row-index"));
    const column = grid?.getColumn(cell?.getAttribute("col-id") ?? "");
    // Pinned rows have no numeric index.
    return grid && column && row && !Number.isNaN(index) ? { grid, field, column, index } : undefined;
  }

  /** Makes Tab go from a read-only cell to the next field; the grid itself would leave the list. */
  function onCellTab(event: KeyboardEvent) {
    const place = event.key === "Tab" && (event.target as HTMLElement).matches(".ag-cell") && placeOf(event);
    if (!place) return;
    const { grid, index, column } = place;
    const columns = grid.getAllDisplayedColumns();
    const at = columnsOf(grid).filter((field) => columns.indexOf(field) < columns.indexOf(column)).length;
    if (!seek(grid, index, event.shiftKey ? at - 1 : at, event.shiftKey ? -1 : 1)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function onKeydown(event: KeyboardEvent) {
    const place = placeOf(event);
    const field = event.target as HTMLInputElement;
    if (!place || !field.matches(FIELDS)) return;
    if (event.defaultPrevented || event.altKey || event.metaKey) return;
    if (event.key === "Tab" ? event.ctrlKey : field.matches("textarea, select") || field.ariaExpanded === "true")
      return;

    if (!go(event, place)) return;
    event.preventDefault();
    // Stop the event: the dialog around the list would take this for its last field.
    event.stopPropagation();
  }

  return {
    onKeydown,
    onCellTab,
    /** Focuses the first field, or the last one; false if there is none. */
    enterList(fromBottom = false, index = 0): boolean {
      const grid = api();
      if (!grid) return false;
      return fromBottom
        ? seek(grid, grid.getDisplayedRowCount() - 1, columnsOf(grid).length - 1, -1)
        : seek(grid, index, 0, 1);
    },
    /** Called when changed rows have been drawn. */
    onRows() {
      const [grid, go] = [api(), awaited];
      if (grid && go?.(grid)) awaited = undefined;
    },
  };
}
