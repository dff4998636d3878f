import { readNumber } from "@/core/format/numbers";

export { readNumber };

/** How a number is written: decimals, grouping, and the texts around it. */
interface NumberStyle {
  minDecimals: number;
  maxDecimals: number;
  grouping: boolean;
  prefix: string;
  suffix: string;
  /** Always shows the sign, "+0,75", where a number could be meant either way. */
  signed?: boolean;
}

/** A named format, a pattern such as "R$ #,##0.00", or an object with the number of decimals. */
export type NumberFormat = string | { type?: string; precision?: number; signed?: boolean };

const plain: NumberStyle = { minDecimals: 0, maxDecimals: 10, grouping: true, prefix: "", suffix: "" };
const fixed = (decimals: number): NumberStyle => ({ ...plain, minDecimals: decimals, maxDecimals: decimals });

export function numberStyle(format?: NumberFormat): NumberStyle {
  if (!format) return plain;
  if (typeof format === "object" && format.signed) return { ...fixed(format.precision ?? 2), signed: true };
  const { type, precision } = typeof format === "string" ? { type: format, precision: undefined } : format;
  if (type === "decimal") return { ...plain, grouping: false };
  if (type === "currency") return { ...fixed(precision ?? 2), prefix: "R$ " };
  // A price of one unit may have fractions of a cent.
  if (type === "unit-price") return { ...plain, minDecimals: 2, maxDecimals: 4, prefix: "R$ " };
  if (type === "percent") return { ...fixed(precision ?? 2), suffix: "%" };
  const pattern = /^([^#0]*)([#0][#0.,]*)(.*)$/.exec(type ?? "");
  if (!pattern) return precision === undefined && type !== "fixedPoint" ? plain : fixed(precision ?? 2);
  const [, prefix, core, suffix] = pattern as unknown as [string, string, string, string];
  const decimals = core.split(".")[1] ?? "";
  return {
    minDecimals: decimals.replace(/#/g, "").length,
    maxDecimals: decimals.length,
    grouping: core.includes(","),
    prefix: prefix.replace(/['"]/g, ""),
    suffix: suffix.replace(/['"]/g, ""),
  };
}

export const writeNumber = (value: number, { minDecimals, maxDecimals, grouping, signed }: NumberStyle): string =>
  value.toLocaleString("pt-BR", {
    minimumFractionDigits: minDecimals,
    maximumFractionDigits: maxDecimals,
    useGrouping: grouping,
    signDisplay: signed ? "exceptZero" : "auto",
  });

/** The text that was inserted between two states of a field. */
function inserted(before: string, after: string): string {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return after.slice(start, after.length - end);
}

/**
 * Parses the text of a field at each change. Points that the user did not type are thousands separators, even after a digit was deleted: "1.234"
 * without its last digit is 123.
 */
export class NumberReader {
  private before = "";
  private hasTypedPoint = false;
  /** The text has more decimals than allowed. */
  isCut = false;
  private isReplaced = false;

  /** Whether the field accepts an input. Pasting over the whole text counts as a new text, even if both begin alike. */
  admits(event: InputEvent): boolean {
    const { value, selectionStart, selectionEnd } = event.target as HTMLInputElement;
    this.isReplaced = selectionStart === 0 && selectionEnd === value.length;
    return fitsNumber(event);
  }

  /** Sets the text before the first change. */
  start(text: string) {
    this.before = text;
    this.hasTypedPoint = false;
  }

  read(text: string, maxDecimals?: number): number | null {
    const typed = this.isReplaced ? text : inserted(this.before, text);
    this.isReplaced = false;
    this.hasTypedPoint = text.includes(".") && (this.hasTypedPoint || typed.includes("."));
    this.before = text;
    const isPasted = typed.length > 1 && typed === text;
    const [point, comma] = [text.lastIndexOf("."), text.lastIndexOf(",")];
    // A single typed point may be a decimal one: separators of thousands appear by themselves.
    const isDecimal = this.hasTypedPoint && point > comma && point === text.indexOf(".");
    const written = isPasted || isDecimal ? text : text.replaceAll(".", "");
    const number = readNumber(written, maxDecimals);
    this.isCut = number !== readNumber(written);
    return number;
  }
}

/** Whether a text is the mere beginning of a number, such as "-". */
export const isBegunNumber = (text: string): boolean => /^[-+]?[.,]?$/.test(text);

/** Whether an input could become part of a number. Pasted text, also from a phone's keyboard, is checked as a whole. */
function fitsNumber({ inputType, data, target }: InputEvent): boolean {
  if (inputType !== "insertText" || !data || data.length > 1) return true;
  const { value, selectionStart, selectionEnd } = target as HTMLInputElement;
  const text = value.slice(0, selectionStart ?? 0) + data + value.slice(selectionEnd ?? 0);
  if (!/^[\d.,+-]+$/.test(data) || (data === "," && text.split(",").length > 2)) return false;
  return isBegunNumber(text) || readNumber(text.replaceAll(".", "")) !== null;
}

/** Turns the numeric keypad's point into a decimal comma, whatever the keyboard layout. True if it was that key. */
export function typeDecimalComma(event: KeyboardEvent): boolean {
  if (event.code !== "NumpadDecimal" || event.key === ",") return false;
  event.preventDefault();
  const input = event.target as HTMLInputElement;
  const [start, end] = [input.selectionStart ?? 0, input.selectionEnd ?? 0];
  const rest = input.value.slice(0, start) + input.value.slice(end);
  if (!rest.includes(",")) {
    input.setRangeText(",", start, end, "end");
    input.dispatchEvent(new Event("input", { bubbles: true }));
  }
  return true;
}
