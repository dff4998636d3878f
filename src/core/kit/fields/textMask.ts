import { onlyNumber } from "../../format/text.ts";

/** Lays the digits of a text into a mask ("#####-###"). Stops after the last digit, so that Backspace works. */
export function applyMask(text: string, mask: string): string {
  let rest = onlyNumber(text);
  let result = "";
  for (const sign of mask) {
    if (!rest) break;
    if (sign === "#") {
      result += rest[0];
      rest = rest.slice(1);
    } else result += sign;
  }
  return result;
}

/** Position of the caret after `typed`, with the caret at `caret`, was reformatted as `written`. */
export function caretAfter(typed: string, caret: number, written: string, mask?: string): number {
  if (!mask) return Math.min(caret, written.length);
  const before = onlyNumber(typed.slice(0, caret)).length;
  let position = 0;
  for (let seen = 0; position < written.length && seen < before; position++) {
    if (/\d/.test(written[position]!)) seen++;
  }
  return position;
}
