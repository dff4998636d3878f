/** A length as screens give it: a number or a text of digits is pixels, everything else is CSS; empty: none. */
export function cssLength(length: string | number | null | undefined): string | undefined {
  if (length == null || length === "") return undefined;
  return /^\d+(\.\d+)?$/.test(String(length)) ? `${length}px` : String(length);
}
