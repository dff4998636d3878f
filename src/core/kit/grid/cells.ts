import type { ICellRendererComp, ICellRendererParams } from "ag-grid-community";
import { setCellHtml } from "@/core/format/html";
import { iconClass } from "../icons";
import { readNumber, typeDecimalComma } from "../fields/typedNumber";
import { columnFormat, formatValue } from "./columns";
import type { CellInfo, GridColumn, GridRowAction } from "./types";

export const ROW_ACTIONS = "__row_actions__";

/** What a cell asks of the grid it stands in. */
export interface CellHost {
  /** The screen's own look of a cell: markup, a style, or nothing. */
  styleCell(field: string, row: object): unknown;
  /** Id behind the record link of this cell; empty: the cell is no link. */
  linkId(field: string, row: object): string;
  isEditable(column: GridColumn): boolean;
  rowActions(): readonly GridRowAction[];
  edited(info: CellInfo, value: unknown): void;
  filtered(field: string, text: string): void;
  /** Draws a slot of the grid into the element, until the returned function is called. */
  drawSlot(name: string, element: HTMLElement, info: CellInfo): () => void;
}

type Params = ICellRendererParams & { column: GridColumn; host: CellHost };

const isFilled = (value: unknown): value is string => typeof value === "string" && value !== "";

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = ""): HTMLElementTagNameMap[Tag] {
  const created = document.createElement(tag);
  created.className = className;
  created.textContent = text;
  return created;
}

/** Up and down lead to the same column of the next row, as in a spreadsheet. */
function goToNeighbour(event: KeyboardEvent) {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  const cell = (event.target as HTMLElement).closest("[col-id]");
  const row = cell?.closest("[row-index]");
  if (!step || !row) return;
  event.preventDefault();
  let index = Number(row.getAttribute("row-index"));
  let next: Element | null | undefined;
  // Lines of groups have no fields.
  do next = row.parentElement?.querySelector(`[row-index="${(index += step)}"]`);
  while (next?.matches(".ag-full-width-row"));
  next?.querySelector<HTMLElement>(`[col-id="${CSS.escape(cell!.getAttribute("col-id")!)}"] input`)?.focus();
}

/** Keys in a field are its own. What is typed on the cell around it goes into the field too. */
export function belongsToField({ target, key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  const element = target as HTMLElement;
  if (element.matches("input")) return true;
  const field = (key === "Enter" || key.length === 1) && !ctrlKey && !altKey && !metaKey && element.querySelector<HTMLElement>(".f-cell__field");
  if (field) field.focus();
  return Boolean(field);
}

/** Draws every cell of the grid: plain text, the screen's markup, slots, record links, fields and buttons. */
export class GridCell implements ICellRendererComp {
  private readonly gui = element("span", "f-cell");
  private styled: string[] = [];
  private leaveSlot?: () => void;

  init(params: Params) {
    this.draw(params);
  }

  getGui() {
    return this.gui;
  }

  refresh(params: Params) {
    this.draw(params);
    return true;
  }

  destroy() {
    this.leaveSlot?.();
  }

  private draw(params: Params) {
    const { column, host, data, node, eGridCell, value } = params;
    const field = column.field || column.name || "";
    for (const name of this.styled.splice(0)) eGridCell.style.removeProperty(name);
    if (node.rowPinned === "top") return this.drawFilter(field, params);
    this.leaveSlot?.();
    this.leaveSlot = undefined;
    if (node.rowPinned || !data) {
      this.gui.textContent = data ? String((data as Record<string, unknown>)[field] ?? "") : "";
      return;
    }
    if (field === ROW_ACTIONS) return this.drawActions(data, host);

    const text = params.valueFormatted ?? (value == null ? "" : String(value));
    const info: CellInfo = { data, value, text, rowIndex: node.rowIndex ?? 0, column };
    const template = column.cellTemplate ?? column.template;
    if (typeof template === "string" && template) {
      const link = this.recordLink(field, data, host);
      this.gui.replaceChildren(...(link ? [link] : []));
      this.leaveSlot = host.drawSlot(template, link ?? this.gui, info);
      return;
    }
    if (host.isEditable(column)) return this.drawField(info, host);

    this.gui.replaceChildren();
    if (typeof template === "function") {
      const markup = template(this.gui, info);
      if (isFilled(markup)) setCellHtml(this.gui, markup);
    } else {
      this.drawValue(field, info, host, eGridCell);
    }
    this.link(field, data, host);
  }

  private drawValue(field: string, { data, value, text, column }: CellInfo, host: CellHost, cell: HTMLElement) {
    const look = field ? host.styleCell(field, data) : undefined;
    if (isFilled(look)) return setCellHtml(this.gui, look);
    if (look && typeof look === "object") this.applyStyle(cell, look as Record<string, unknown>);
    if (column.type !== "boolean") {
      this.gui.textContent = text;
    } else if (value === true || value === "true") {
      const mark = element("i", iconClass("check"));
      mark.role = "img";
      mark.ariaLabel = "Sim";
      this.gui.append(mark);
    }
  }

  private applyStyle(cell: HTMLElement, style: Record<string, unknown>) {
    for (const [key, value] of Object.entries(style)) {
      if (value == null || value === "") continue;
      const name = key.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
      cell.style.setProperty(name, String(value));
      this.styled.push(name);
    }
  }

  private recordLink(field: string, row: object, host: CellHost): HTMLElement | undefined {
    const id = host.linkId(field, row);
    if (!id) return undefined;
    const link = element("a", "open-record-link");
    link.dataset.action = "open-record-link";
    link.dataset.id = id;
    link.role = "link";
    return link;
  }

  /** Markup that brings a link of its own keeps it. */
  private link(field: string, row: object, host: CellHost) {
    const link = this.gui.hasChildNodes() && !this.gui.querySelector("a") ? this.recordLink(field, row, host) : undefined;
    if (!link) return;
    link.append(...this.gui.childNodes);
    this.gui.append(link);
  }

  private drawActions(row: object, host: CellHost) {
    this.gui.replaceChildren(
      ...host
        .rowActions()
        .filter((action) => action.visible?.(row) ?? true)
        .map((action) => {
          const button = element("button", "f-cell__action");
          button.type = "button";
          button.title = button.ariaLabel = action.text ?? action.id;
          button.disabled = action.disabled?.(row) ?? false;
          button.dataset.rowAction = action.id;
          button.append(element("i", iconClass(action.icon ?? action.id)));
          return button;
        }),
    );
  }

  private drawField(info: CellInfo, host: CellHost) {
    const { column } = info;
    const isBoolean = column.type === "boolean";
    const { edit, isNumber, display } = columnFormat(column);
    let { value } = info;
    let input = this.gui.querySelector("input");
    if (!input) {
      input = element("input", isBoolean ? "f-cell__check" : "f-cell__field");
      input.type = isBoolean ? "checkbox" : "text";
      input.inputMode = isNumber ? "decimal" : "text";
      input.ariaLabel = column.title ?? column.caption ?? "";
      input.addEventListener("keydown", goToNeighbour);
      if (isNumber) input.addEventListener("keydown", typeDecimalComma);
      this.gui.replaceChildren(input);
    }
    const rest = () => {
      input.value = formatValue(value, display);
    };
    input.checked = isBoolean && Boolean(value);
    // What is being typed is not overwritten by a redraw.
    if (!isBoolean && input !== document.activeElement) rest();
    input.onfocus = () => {
      if (isBoolean) return;
      input.value = formatValue(value, edit ?? display);
      input.select();
    };
    input.onblur = rest;
    input.onchange = () => {
      value = isBoolean ? input.checked : isNumber ? readNumber(input.value) : input.value;
      host.edited(info, value);
    };
  }

  private drawFilter(field: string, { column, host }: Params) {
    if (!field || field === ROW_ACTIONS || column.allowFiltering === false || this.gui.hasChildNodes()) return;
    const input = element("input", "f-cell__field is-filter");
    input.type = "search";
    input.ariaLabel = `Filtrar ${column.title ?? column.caption ?? field}`;
    input.oninput = () => host.filtered(field, input.value);
    this.gui.append(input);
  }
}
