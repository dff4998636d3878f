export { readNumber } from "@/core/format/numbers";

/** How a number is written: decimals, grouping, and the texts around it. */
export interface NumberStyle {
  minDecimals: number;
  maxDecimals: number;
  grouping: boolean;
  prefix: string;
  suffix: string;
}

/** A named format, a pattern such as "R$ #,##0.00", or an object with the number of decimals. */
export type NumberFormat = string | { type?: string; precision?: number };

const plain: NumberStyle = { minDecimals: 0, maxDecimals: 10, grouping: true, prefix: "", suffix: "" };
const fixed = (decimals: number): NumberStyle => ({ ...plain, minDecimals: decimals, maxDecimals: decimals });

export function numberStyle(format?: NumberFormat): NumberStyle {
  if (!format) return plain;
  const { type, precision } = typeof format === "string" ? { type: format, precision: undefined } : format;
  if (type === "decimal") return { ...plain, grouping: false };
  if (type === "currency") return { ...fixed(precision ?? 2), prefix: "R$ " };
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

export const writeNumber = (value: number, { minDecimals, maxDecimals, grouping }: NumberStyle): string =>
  value.toLocaleString("pt-BR", {
    minimumFractionDigits: minDecimals,
    maximumFractionDigits: maxDecimals,
    useGrouping: grouping,
  });

/** The keypad's point means the decimal comma, whatever the keyboard's layout. True when it was that key. */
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
