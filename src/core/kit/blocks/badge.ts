type Count = number | string | null | undefined;

/** What a counter shows; empty: no badge. A `value` of 0 leaves the word to `modelValue`. */
export function badgeText(value: Count, modelValue: Count, max?: number): string {
  const count = value || modelValue;
  if (count == null || count === "") return "";
  return max !== undefined && Number(count) > max ? `${max}+` : String(count);
}
