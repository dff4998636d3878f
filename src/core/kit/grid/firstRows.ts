import { afterPaint } from "../afterPaint";
import { type CellHost, GridCell } from "./cells";
import { columnLayouts, columnTitle, ROW_ACTIONS } from "./columns";
import { cellValue, shownText } from "./rows";
import type { GridColumn } from "./types";

export interface FirstRowsOptions<Row extends object> {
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

/** The bar and the tabs of the page stand above every list, in pixels. */
const ABOVE = 100;

/** How much of the window was not the rows', the last time: those below the edge need not be drawn. */
function roomAround(list: string) {
  const key = `rows:${location.pathname}:${list}`;
  return {
    pixels: Number(sessionStorage.getItem(key)) || ABOVE,
    keep: (pixels: number) => sessionStorage.setItem(key, String(pixels)),
  };
}

const CHECK_BOXES = "ag-Grid-SelectionColumn";
const CONTROLS = "a, button, input, [data-action]";
const EVENTS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];

const create = (className: string, role: string, ...children: Node[]) => {
  const element = document.createElement("div");
  element.className = className;
  element.role = role;
  element.append(...children);
  return element;
};

/**
 * The rows in view as plain markup. A person reads them while the working grid is still being made; what he does to
 * them meanwhile is done to the grid's own rows as soon as they are there.
 */
export function drawFirstRows<Row extends object>(frame: HTMLElement, options: FirstRowsOptions<Row>) {
  const { host, rows } = options;
  const layouts = columnLayouts(options.columns, options.isNarrow).filter(({ column }) => column.visible !== false);

  const cells: GridCell[] = [];
  const place = (cell: HTMLElement, { name, side, width: fixed, minWidth, takesRest }: (typeof layouts)[number]) => {
    cell.dataset.col = name;
    cell.classList.add(`is-${side}`);
    cell.style.minWidth = `${minWidth}px`;
    if (takesRest) cell.classList.add("is-elastic");
    else cell.style.flex = `0 0 ${fixed}px`;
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

  // One line is made, and the others are its copies: that is quicker than to give each cell its place.
  const pattern = create("f-first__row", "row", ...(options.hasCheckBoxes ? [checkBox()] : []));
  for (const layout of layouts) {
    const cell = place(
      create(`f-first__cell ${layout.column.cssClass ?? ""}${layout.isNumber ? " is-number" : ""}`, "gridcell"),
      layout,
    );
    // So that the keys after a click come here.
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

  /** Right after the browser has laid out the rows and before they are painted: asking earlier costs another layout. */
  const measure = new ResizeObserver(() => {
    measure.disconnect();
    const room = layer.clientHeight - head.offsetHeight;
    around.keep(innerHeight - room);
    // The same list may have had less room the last time, such as in a window.
    fill(room);
    if (!options.restWidth) return;
    const taken = layouts.reduce(
      (sum, { width = 0, takesRest }) => sum + (takesRest ? 0 : width),
      options.hasCheckBoxes ? 50 : 0,
    );
    const elastic = layouts.filter(({ takesRest }) => takesRest);
    if (layer.clientWidth - taken <= elastic.length * options.restWidth) return;
    layer.style.setProperty("--enough", `0 0 ${options.restWidth}px`);
    const isCut = [...body.querySelectorAll(".is-elastic :is(.f-cell, .f-ends__start)")].some(
      (cell) => cell.scrollWidth > cell.clientWidth,
    );
    if (isCut) layer.style.removeProperty("--enough");
  });
  measure.observe(layer);

  const missed: Event[] = [];
  const repeated = new WeakSet<Event>();
  let scrolled = 0;
  let isPressed = false;
  const keep = (event: Event) => {
    if (event.type.startsWith("pointer")) isPressed = event.type === "pointerdown";
    if (event instanceof KeyboardEvent) {
      // The browser's own, such as reloading the page.
      if (event.ctrlKey || event.metaKey || event.altKey || /^(Tab|F5|F1[12])$/.test(event.key)) return;
      event.preventDefault();
    }
    missed.push(event);
    event.stopPropagation();
  };
  for (const type of EVENTS) layer.addEventListener(type, keep);

  /** Commands of the whole page, such as deleting what is selected, must not run before the click that selects it. */
  let isRepeating = false;
  const isOurs = (target: EventTarget | null) =>
    layer.contains(target as Node) || (isRepeating && (target === document.body || frame.contains(target as Node)));
  const keepKey = (event: KeyboardEvent) => void (!repeated.has(event) && isOurs(event.target) && keep(event));
  addEventListener("keydown", keepKey, true);
  layer.addEventListener("wheel", (event) => void (scrolled += event.deltaY), { passive: true });

  /** The same place in the grid's own rows. */
  function sameIn(target: HTMLElement): HTMLElement | null {
    const cell = target.closest<HTMLElement>("[data-col]");
    if (!cell) return null;
    const row = cell.parentElement!.dataset.row;
    const column = `[col-id="${CSS.escape(cell.dataset.col!)}"]`;
    const own = frame.querySelector<HTMLElement>(
      row ? `.ag-row[row-id="${CSS.escape(row)}"] ${column}` : `.ag-header-cell${column}`,
    );
    const control = target.closest(CONTROLS);
    const inside =
      control && own?.querySelectorAll<HTMLElement>(CONTROLS)[[...cell.querySelectorAll(CONTROLS)].indexOf(control)];
    return inside || own?.querySelector<HTMLElement>(".ag-header-cell-label") || own;
  }

  /** Gives way to the grid's own rows. */
  async function leave() {
    const targets = new Map(missed.map((event) => [event, sameIn(event.target as HTMLElement)]));
    for (const cell of cells) cell.destroy();
    layer.remove();
    const view = frame.querySelector<HTMLElement>(".ag-grid-viewport");
    if (scrolled > 0 && view) view.scrollTop += scrolled;
    isRepeating = true;
    for (let event = missed.shift(); event; event = missed.shift()) {
      const again = new (event.constructor as typeof Event)(event.type, event);
      repeated.add(again);
      const isKey = event instanceof KeyboardEvent;
      // A key goes on from where the one before has led, which the grid knows a moment later.
      if (isKey) await afterPaint();
      const target = isKey ? document.activeElement : targets.get(event);
      target?.dispatchEvent(again);
      // A repeated event moves no focus by itself.
      if (event.type === "mousedown") target?.closest<HTMLElement>("[tabindex]")?.focus();
    }
    isRepeating = false;
    removeEventListener("keydown", keepKey, true);
  }

  return {
    painted: afterPaint(),
    leave() {
      // A click that has begun here ends here.
      if (isPressed) addEventListener("pointerup", () => setTimeout(() => void leave()), { once: true, capture: true });
      else void leave();
    },
  };
}
