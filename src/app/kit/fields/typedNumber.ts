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

/**
 * The number that a person wrote: "1.234,56", "1234,56", "12.5", and "1,234.56" pasted from a foreign sheet. A single
 * point before exactly three digits parts thousands, as it does on paper here. Null without a digit.
 */
export function readNumber(text: string, maxDecimals = 10): number | null {
  if (!/\d/.test(text)) return null;
  const negative = /^[^\d]*-/.test(text);
  const body = text.replace(/[^\d.,]/g, "");
  const decimalAt = decimalPosition(body);
  const whole = body.slice(0, decimalAt).replace(/\D/g, "") || "0";
  const fraction = body.slice(decimalAt + 1).replace(/\D/g, "");
  const amount = roundTo(`${whole}.${fraction || "0"}`, maxDecimals);
  return negative && amount !== 0 ? -amount : amount;
}

function decimalPosition(body: string): number {
  const comma = body.lastIndexOf(",");
  const point = body.lastIndexOf(".");
  const last = Math.max(comma, point);
  if (last < 0 || (comma >= 0 && point >= 0)) return last < 0 ? body.length : last;
  const isRepeated = body.indexOf(body[last]!) !== last;
  const isThousands = isRepeated || (point >= 0 && /^[1-9]\d{0,2}\.\d{3}$/.test(body));
  return isThousands ? body.length : last;
}

/** Rounds the written decimal, so that 1,005 becomes 1,01 and not what its binary neighbour gives. */
const roundTo = (decimal: string, decimals: number) => Number(`${Math.round(Number(`${decimal}e${decimals}`))}e-${decimals}`);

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
