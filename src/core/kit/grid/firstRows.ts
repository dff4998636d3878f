import { afterPaint } from "../afterPaint";
import { type CellHost, GridCell } from "./cells";
import { columnLayouts, columnTitle, ROW_ACTIONS } from "./columns";
import { holdEvents } from "./heldEvents";
import { cellValue, shownText } from "./rows";
import type { GridColumn } from "./types";
import { columnWidths, neededWidths } from "./widths";

interface FirstRowsOptions<Row extends object> {
  columns: readonly GridColumn[];
  rows: readonly Row[];
  host: CellHost;
  hasCheckBoxes: boolean;
  isNarrow: boolean;
  /** As `restWidth` of the grid. */
  restWidth?: number;
  keyOf: (row: Row) => string;
  rowHeight: (row: Row) => number;
  rowStyle?: (row: Row) => Record<string, string> | undefined;
}

/** Height of the bar and the tabs above every list, in pixels. */
const ABOVE = 100;

/** The height that the rest of the window took last time, so that rows below the edge are not drawn. */
function roomAround(list: string) {
  const key = `rows:${location.pathname}:${list}`;
  return {
    pixels: Number(sessionStorage.getItem(key)) || ABOVE,
    keep: (pixels: number) => sessionStorage.setItem(key, String(pixels)),
  };
}

const CHECK_BOXES = "ag-Grid-SelectionColumn";
/** Width of that column. */
const CHECK_BOX = 50;
const create = (className: string, role: string, ...children: Node[]) => {
  const element = document.createElement("div");
  element.className = className;
  element.role = role;
  element.append(...children);
  return element;
};

/** Draws the visible rows as static HTML while the grid is still being created. Clicks and keys are buffered, and replayed on the grid's rows. */
export function drawFirstRows<Row extends object>(frame: HTMLElement, options: FirstRowsOptions<Row>) {
  const { host, rows } = options;
  const layouts = columnLayouts(options.columns, options.isNarrow).filter(({ column }) => column.visible !== false);

  const cells: GridCell[] = [];
  let needed: Map<string, number> | undefined;
  const place = (cell: HTMLElement, layout: (typeof layouts)[number]) => {
    const { name, side, width: fixed, minWidth, takesRest } = layout;
    cell.dataset.col = name;
    cell.classList.add(`is-${side}`);
    cell.style.minWidth = `${minWidth}px`;
    cell.style.flex = `var(--column-${layouts.indexOf(layout)}, ${takesRest ? "1 1 0" : `0 0 ${fixed}px`})`;
    if (name === ROW_ACTIONS) cell.classList.add("is-pinned");
    return cell;
  };
  const checkBox = () => {
    const box = document.createElement("input");
    box.type = "checkbox";
    const cell = create("f-first__cell is-check", "gridcell", box);
    cell.dataset.col = CHECK_BOXES;
    return cell;
  };

  const head = create("f-first__head", "row", ...(options.hasCheckBoxes ? [checkBox()] : []));
  for (const layout of layouts)
    head.append(
      place(create("f-first__cell", "columnheader", document.createTextNode(columnTitle(layout.column))), layout),
    );

  // Clone one row for the others: this is quicker than building each cell.
  const pattern = create("f-first__row", "row", ...(options.hasCheckBoxes ? [checkBox()] : []));
  for (const layout of layouts) {
    const cell = place(
      create(`f-first__cell ${layout.column.cssClass ?? ""}${layout.isNumber ? " is-number" : ""}`, "gridcell"),
      layout,
    );
    // Make the cell focusable, so that keys after a click arrive here.
    cell.tabIndex = -1;
    pattern.append(cell);
  }
  const around = roomAround(layouts.map(({ name }) => name).join());
  const before = pattern.childElementCount - layouts.length;

  const body = create("f-first__body", "rowgroup");
  let height = 0;
  function draw(data: Row, rowIndex: number) {
    const line = pattern.cloneNode(true) as HTMLElement;
    line.dataset.row = options.keyOf(data);
    line.style.height = `${options.rowHeight(data)}px`;
    Object.assign(line.style, options.rowStyle?.(data));
    for (const [index, { column }] of layouts.entries()) {
      const eGridCell = line.children[before + index] as HTMLElement;
      const cell = new GridCell();
      cell.init({
        column,
        host,
        data,
        node: { rowIndex },
        eGridCell,
        value: cellValue(data, column),
        valueFormatted: shownText(data, column),
      } as never);
      cells.push(cell);
      eGridCell.append(cell.getGui());
    }
    body.append(line);
    height += options.rowHeight(data);
  }
  function fill(room: number) {
    for (let next = body.childElementCount; next < rows.length && (next === 0 || height <= room); next++)
      draw(rows[next]!, next);
  }
  fill(innerHeight - around.pixels);
  const layer = create("f-first", "grid", head, body);
  frame.parentElement!.append(layer);

  /** A ResizeObserver runs after the layout and before painting: measuring earlier would cost another layout. */
  const measure = new ResizeObserver(() => {
    measure.disconnect();
    const room = layer.clientHeight - head.offsetHeight;
    around.keep(innerHeight - room);
    // Draw more rows if the list had less room last time, for instance in a window.
    fill(room);
    if (options.isNarrow) return;
    needed = neededWidths(body, ".f-first__cell", (cell) => cell.dataset.col!);
    const beside = options.hasCheckBoxes ? CHECK_BOX : 0;
    const widths = columnWidths(layouts, { room: layer.clientWidth - beside, needed, restWidth: options.restWidth });
    for (const [index, { name }] of layouts.entries()) {
      const { width, isElastic } = widths.get(name)!;
      layer.style.setProperty(`--column-${index}`, isElastic ? `${width} 1 0` : `0 0 ${width}px`);
    }
  });
  measure.observe(layer);

  const events = holdEvents(layer, frame);
  const giveWay = () => {
    for (const cell of cells) cell.destroy();
    layer.remove();
  };
  return {
    painted: afterPaint(),
    /** What the texts of each column take, once they were measured. */
    get needed() {
      return needed;
    },
    /** Called when the grid's own rows are drawn. */
    leave: () => events.afterClick(() => void events.repeat(giveWay)),
  };
}
