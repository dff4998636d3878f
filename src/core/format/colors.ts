import { luminance, rgbOf } from "@/core/brand/accent";

const WHITE = "#ffffff";
const DARK = "#111827";

/** Contrast of two colours, from 1 (equal) to 21 (black on white). Small text needs at least 4.5. */
export function contrast(one: string, other: string): number {
  const [dark = 0, light = 0] = [one, other]
    .map((color) => luminance(rgbOf(color) ?? [0, 0, 0]))
    .toSorted((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

/** Text colour for a background: white if its contrast suffices, since most colours are chosen for it, else the better one. */
export const lettersOn = (color: string): string =>
  contrast(color, WHITE) >= 4.5 || contrast(color, WHITE) > contrast(color, DARK) ? WHITE : DARK;
