import { DEFAULT_TAG_COLOR, isColor } from "./entries";

/** A soft tint of the tag's colour, readable on light and dark pages. */
export function chipStyle(color?: string) {
  const own = isColor(color) ? color : DEFAULT_TAG_COLOR;
  return {
    background: `color-mix(in srgb, ${own} 18%, var(--surface))`,
    color: `color-mix(in srgb, ${own} 45%, var(--text))`,
  };
}
