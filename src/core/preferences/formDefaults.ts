/**
 * Describes a complete form layout and builds one from a value of unknown shape. Each field is
 * checked on its own and falls back to its default, so one bad entry does not cost the others.
 */
export interface FormDefaults {
  labelMode: "floating" | "static" | "hidden" | "outside";
  labelLocation: "top" | "left";
  colCount: number | "auto";
  minColWidth: number;
  showColonAfterLabel: boolean;
}

export const USUAL_MIN_WIDTH = 200;

const DEFAULTS: FormDefaults = {
  labelMode: "outside",
  labelLocation: "top",
  colCount: "auto",
  minColWidth: USUAL_MIN_WIDTH,
  showColonAfterLabel: false,
};

/**
 * Takes numbers and numeric text: "3" gives 3, while "auto", 0 and -1 give undefined. A column
 * count stored as "auto" thus becomes "auto" again through the caller's fallback.
 */
const positive = (value: unknown): number | undefined => {
  const number = typeof value === "string" && !value.trim() ? NaN : Number(value);
  return Number.isFinite(number) && number > 0 ? number : undefined;
};

/**
 * Compares exactly, so "Left" is not accepted as "left" and gives the fallback.
 */
const oneOf = <T extends string>(value: unknown, accepted: readonly T[], otherwise: T): T =>
  accepted.includes(value as T) ? (value as T) : otherwise;

/** Completes a stored form layout. */
export function normalizeFormDefaults(value: unknown): FormDefaults {
  const given = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  return {
    labelMode: oneOf(given.labelMode, ["floating", "static", "hidden", "outside"], DEFAULTS.labelMode),
    labelLocation: oneOf(given.labelLocation, ["top", "left"], DEFAULTS.labelLocation),
    colCount: positive(given.colCount) ?? "auto",
    minColWidth: positive(given.minColWidth) ?? DEFAULTS.minColWidth,
    showColonAfterLabel:
      typeof given.showColonAfterLabel === "boolean" ? given.showColonAfterLabel : DEFAULTS.showColonAfterLabel,
  };
}
