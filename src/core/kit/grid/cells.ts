import type { ICellRendererComp, ICellRendererParams } from "ag-grid-community";
import { setCellHtml } from "@/core/format/html";
import { iconClass } from "../icons";
import { splitEnd } from "./alike";
import { CellField } from "./cellField";
import { ROW_ACTIONS } from "./columns";
import type { CellInfo, GridColumn, GridRowAction } from "./types";

/** A slot drawn in a cell. */
interface DrawnSlot {
  /** Updates the slot for a changed row, without losing what is being typed in it. */
  update(info: CellInfo): void;
  leave(): void;
}

/** What a cell needs from its grid. */
export interface CellHost {
  /** The screen's style or markup for a cell, or nothing. */
  styleCell(field: string, row: object): unknown;
  /** Id of the record that the cell links to; empty: no link. */
  linkId(field: string, row: object): string;
  /** Whether another text of the column has the same beginning. */
  isAlike(column: GridColumn, text: string): boolean;
  isEditable(column: GridColumn): boolean;
  rowActions(): readonly GridRowAction[];
  edited(info: CellInfo, value: unknown): void;
  filtered(field: string, text: string): void;
  drawSlot(name: string, element: HTMLElement, info: CellInfo): DrawnSlot;
}

type Params = ICellRendererParams & { column: GridColumn; host: CellHost };

const isFilled = (value: unknown): value is string => typeof value === "string" && value !== "";

function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  text = "",
): HTMLElementTagNameMap[Tag] {
  const created = document.createElement(tag);
  created.className = className;
  created.textContent = text;
  return created;
}

/** Whether a key belongs to a field in the cell; keys typed on the cell itself go into its field too. */
export function belongsToField({ target, key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  const element = target as HTMLElement;
  if (element.matches("input, textarea, select")) return true;
  const field =
    (key === "Enter" || key.length === 1) &&
    !ctrlKey &&
    !altKey &&
    !metaKey &&
    element.querySelector<HTMLElement>(".f-cell__field");
  if (field) field.focus();
  return Boolean(field);
}

/** Draws every cell of the grid: plain text, the screen's markup, slots, record links, fields and buttons. */
export class GridCell implements ICellRendererComp {
  private readonly gui = element("span", "f-cell");
  private styled: string[] = [];
  private slot?: DrawnSlot;
  private field?: CellField;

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
    this.slot?.leave();
    // Commit typed text before the row scrolls out of view.
    this.field?.take();
  }

  private draw(params: Params) {
    const { column, host, data, node, eGridCell, value } = params;
    const field = column.field || column.name || "";
    for (const name of this.styled.splice(0)) eGridCell.style.removeProperty(name);
    if (node.rowPinned === "top") return this.drawFilter(field, params);
    if (node.rowPinned || !data) {
      this.gui.textContent = data ? String((data as Record<string, unknown>)[field] ?? "") : "";
      return;
    }
    if (field === ROW_ACTIONS) return this.drawActions(data, host);

    const text = params.valueFormatted ?? (value == null ? "" : String(value));
    const info: CellInfo = { data, value, text, rowIndex: node.rowIndex ?? 0, column };
    const template = column.cellTemplate ?? column.template;
    if (this.slot && this.gui.contains(document.activeElement)) return this.slot.update(info);
    this.slot?.leave();
    this.slot = undefined;
    if (typeof template === "string" && template) {
      const link = this.recordLink(field, data, host);
      this.gui.replaceChildren(...(link ? [link] : []));
      this.slot = host.drawSlot(template, link ?? this.gui, info);
      return;
    }
    if (host.isEditable(column)) return this.drawField(info, host);

    this.field = undefined;
    if (typeof template === "function") {
      this.gui.replaceChildren();
      const markup = template(this.gui, info);
      if (isFilled(markup)) setCellHtml(this.gui, markup);
    } else {
      this.drawValue(field, info, host, eGridCell);
    }
    this.keepEnd(column, host);
    this.link(field, data, host);
  }

  private drawValue(field: string, { data, value, text, column }: CellInfo, host: CellHost, cell: HTMLElement) {
    const look = field ? host.styleCell(field, data) : undefined;
    if (isFilled(look)) return setCellHtml(this.gui, look);
    if (look && typeof look === "object") this.applyStyle(cell, look as Record<string, unknown>);
    if (column.type !== "boolean") {
      // Update only what has changed: each typed value redraws all visible rows.
      if (this.gui.firstElementChild || this.gui.textContent !== text) this.gui.textContent = text;
      return;
    }
    this.gui.replaceChildren();
    if (value === true || value === "true") {
      const mark = element("i", iconClass("check"));
      mark.role = "img";
      mark.ariaLabel = "Sim";
      this.gui.append(mark);
    }
  }

  /** Truncates the text in its middle, for texts that begin like others. */
  private keepEnd(column: GridColumn, host: CellHost) {
    const text = this.gui.firstElementChild ? "" : (this.gui.textContent ?? "");
    if (!text || !host.isAlike(column, text)) return;
    const [start, end] = splitEnd(text);
    const whole = element("span", "f-ends");
    whole.title = text;
    const beginning = element("span", "f-ends__start", start);
    // The beginning is truncated first, but keeps some letters.
    beginning.style.minWidth = `${Math.min(start.trimEnd().length, 4) * 0.8}ch`;
    whole.append(beginning, element("span", "f-ends__end", end));
    this.gui.replaceChildren(whole);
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

  /** Makes the cell a link to its record, unless its markup has a link already. */
  private link(field: string, row: object, host: CellHost) {
    const link =
      this.gui.hasChildNodes() && !this.gui.querySelector("a") ? this.recordLink(field, row, host) : undefined;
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
    if (!this.field) {
      this.field = new CellField(info, host.edited);
      this.gui.replaceChildren(this.field.input);
    }
    this.field.show(info);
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
