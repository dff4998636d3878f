import { DEFAULT_TAG_COLOR, isColor } from "./entries";

/** A calm tint of the tag's colour that reads well on light and dark pages alike, whatever colour was chosen. */
export function chipStyle(color?: string) {
  const own = isColor(color) ? color : DEFAULT_TAG_COLOR;
  return {
    background: `color-mix(in srgb, ${own} 18%, var(--surface))`,
    color: `color-mix(in srgb, ${own} 45%, var(--text))`,
  };
}
