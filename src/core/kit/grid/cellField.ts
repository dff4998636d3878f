import { formatDatetime, toDate, toDayDate, toDayTimestamp, toTimestamp, type DateValue } from "@/core/format/dates";
import { readDate } from "@/core/format/typedDate";
import { $showMessage } from "@/core/dialogs";
import { NumberReader, numberStyle, typeDecimalComma } from "../fields/typedNumber";
import { buildValidationRules, checkRules } from "../form/validation";
import { columnFormat, formatValue } from "./columns";
import type { CellInfo, GridColumn } from "./types";

type Column = Pick<GridColumn, "type" | "decimals" | "format" | "valueFormat">;

/** Converts a typed date to the format of the previous value; a day keeps the time beside it. */
function likeBefore(date: Date, before: unknown, { type, valueFormat }: Column): unknown {
  const old = type === "date" ? toDayDate(before as DateValue) : toDate(before as DateValue);
  if (valueFormat) return formatDatetime(date, valueFormat);
  if (old && type === "date") date.setHours(old.getHours(), old.getMinutes(), old.getSeconds());
  if (before instanceof Date) return date;
  if (typeof before === "number") return date.getTime();
  const isDay = typeof before === "string" && /^\d{4}-\d{2}-\d{2}$/.test(before);
  if (isDay) return formatDatetime(date, "YYYY-MM-DD");
  return type === "date" && !date.getHours() && !date.getMinutes() ? toDayTimestamp(date) : toTimestamp(date);
}

const isDate = ({ type }: Column) => type === "date" || type === "datetime";

/** Converts a typed text to the column's value; undefined if it is invalid. */
export function readCell(text: string, column: Column, before?: unknown, reader = new NumberReader()): unknown {
  const { isNumber, edit } = columnFormat(column);
  if (!isNumber && !isDate(column)) return text;
  if (!text.trim()) return null;
  if (isNumber) return reader.read(text, numberStyle(edit).maxDecimals) ?? undefined;
  const date = readDate(text, column.type === "datetime");
  return date ? likeBefore(date, before, column) : undefined;
}

/** The input in an editable cell. A typed value is committed when the field is left; Escape restores the old one. */
export class CellField {
  readonly input = document.createElement("input");
  private readonly isBoolean: boolean;
  private info!: CellInfo;
  private value: unknown;
  /** The text of the stored value; any other text was typed. */
  private rest = "";
  private isUntouched = false;
  /** The last refused text, so that its message appears once. */
  private refused?: string;
  private readonly reader = new NumberReader();
  private readonly edited: (info: CellInfo, value: unknown) => void;

  constructor({ column }: CellInfo, edited: (info: CellInfo, value: unknown) => void) {
    const { input } = this;
    this.edited = edited;
    const { isNumber } = columnFormat(column);
    this.isBoolean = column.type === "boolean";
    input.className = this.isBoolean ? "f-cell__check" : "f-cell__field";
    input.type = this.isBoolean ? "checkbox" : "text";
    input.autocomplete = "off";
    input.inputMode = isNumber ? "decimal" : isDate(column) ? "numeric" : "text";
    input.ariaLabel = column.title ?? column.caption ?? "";
    input.onchange = () => this.take();
    input.onkeydown = (event) => this.onKey(event, isNumber);
    if (this.isBoolean) return;
    input.onfocus = () => {
      if (this.refused === undefined) this.write();
      input.select();
      this.isUntouched = true;
    };
    // Select the text on the first click, even if the field got the focus by Enter.
    input.onmousedown = (event) => {
      if (this.isUntouched && input === document.activeElement) event.preventDefault();
    };
    input.onclick = () => (this.isUntouched = false);
    input.onblur = () => {
      this.take();
      // Keep a refused text, so that the user can correct it.
      if (this.refused === undefined) this.write();
    };
    input.oninput = () => {
      this.isUntouched = false;
      if (isNumber) this.reader.read(input.value);
      // Marks a changed field, whose Escape key the screen around must ignore.
      input.toggleAttribute("data-typed", input.value !== this.rest);
    };
    if (!isNumber) return;
    input.onbeforeinput = (event) => {
      if (!this.reader.admits(event)) event.preventDefault();
    };
  }

  show(info: CellInfo) {
    this.info = info;
    this.value = info.value;
    // A redraw must not overwrite what is being typed.
    if (this.isBoolean || this.input.value === this.rest) this.write();
  }

  /** Validates the value; the field shows the message of an invalid one. */
  private isAllowed(value: unknown): boolean {
    const { input, info } = this;
    const { min, max, title, caption = title } = info.column;
    const hasBounds = min !== undefined || max !== undefined;
    const [message] = hasBounds ? checkRules(buildValidationRules([{ numeric: true, min, max }], caption), value) : [];
    if (!message) return true;
    if (this.refused !== input.value) $showMessage({ title: caption, type: "warning", message });
    this.refused = input.value;
    input.title = message;
    input.ariaInvalid = "true";
    return false;
  }

  /** Commits the typed value. False if it is refused, or is no value and was reset. */
  take(): boolean {
    const { input, info } = this;
    const isSame = this.isBoolean ? input.checked === Boolean(this.value) : input.value === this.rest;
    if (isSame) return true;
    const value = this.isBoolean ? input.checked : readCell(input.value, info.column, this.value, this.reader);
    if (value === undefined) {
      this.write();
      input.select();
      return false;
    }
    if (!this.isAllowed(value)) return false;
    this.value = value;
    this.write();
    this.edited(info, value);
    return true;
  }

  /** Restores the stored value. */
  undo() {
    this.write();
  }

  private write() {
    const { input, value } = this;
    if (this.isBoolean) {
      input.checked = Boolean(value);
      return;
    }
    const { display, edit } = columnFormat(this.info.column);
    const isFocused = input === document.activeElement;
    const text = formatValue(value, isFocused ? (edit ?? display) : display);
    if (input.value !== text) input.value = text;
    input.removeAttribute("data-typed");
    if (this.refused !== undefined) {
      this.refused = undefined;
      input.title = "";
      input.ariaInvalid = null;
    }
    this.rest = text;
    this.reader.start(text);
  }

  private onKey(event: KeyboardEvent, isNumber?: boolean) {
    const { key } = event;
    if (key === "Escape" && !this.isBoolean && this.input.value !== this.rest) {
      // This Escape only resets the field; the next one is for the dialog around the list.
      event.preventDefault();
      event.stopPropagation();
      this.undo();
      this.input.select();
    } else if (
      /^(Enter|ArrowUp|ArrowDown|F\d+)$/.test(key) ||
      ((event.ctrlKey || event.metaKey) && key.toLowerCase() === "s")
    ) {
      // Commit before shortcuts of the screen run, such as the one that saves.
      if (!this.take()) event.preventDefault();
    } else if (isNumber) typeDecimalComma(event);
  }
}
