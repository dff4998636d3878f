/** Converts a length to CSS: numbers and texts of digits are pixels; empty: none. */
export function cssLength(length: string | number | null | undefined): string | undefined {
  if (length == null || length === "") return undefined;
  return /^\d+(\.\d+)?$/.test(String(length)) ? `${length}px` : String(length);
}
