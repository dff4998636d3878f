import { readNumber } from "../../../../src/core/format/numbers.ts";

type Value = string | number | boolean | null | Value[] | { [name: string]: Value };

/** Converts an AI's answer to the shape of an example: unknown members are dropped, missing ones are empty. */
function fit(example: unknown, value: unknown): Value | undefined {
  if (typeof example === "string")
    return typeof value === "string" || typeof value === "number" ? String(value).trim() : "";
  if (typeof example === "number") {
    const number = typeof value === "string" ? (readNumber(value) ?? 0) : Number(value ?? 0);
    return Number.isFinite(number) ? number : 0;
  }
  if (typeof example === "boolean") return value === true || value === "true";
  if (Array.isArray(example)) {
    if (!Array.isArray(value)) return [];
    return value.slice(0, 2000).flatMap((item) => {
      const fitted = fit(example[0], item);
      return fitted === undefined ? [] : [fitted];
    });
  }
  if (example && typeof example === "object") {
    if (!value || typeof value !== "object" || Array.isArray(value)) return undefined;
    const members = value as Record<string, unknown>;
    return Object.fromEntries(
      Object.entries(example).map(([name, inner]) => [name, fit(inner, members[name]) ?? (fit(inner, {}) as Value)]),
    );
  }
  return undefined;
}

/** As `fit`, for whole answers; nothing if no member of the example was answered. */
export function fitShape<Shape extends object>(example: Shape, value: unknown): Shape | undefined {
  const isKnown = value && typeof value === "object" && Object.keys(example).some((name) => name in value);
  return isKnown ? (fit(example, value) as Shape | undefined) : undefined;
}
