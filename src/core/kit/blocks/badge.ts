type Count = number | string | null | undefined;

/** Text of a badge; empty: no badge. If `value` is 0, `modelValue` decides. */
export function badgeText(value: Count, modelValue: Count, max?: number): string {
  const count = value || modelValue;
  if (count == null || count === "") return "";
  return max !== undefined && Number(count) > max ? `${max}+` : String(count);
}
