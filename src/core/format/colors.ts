import { luminance, rgbOf } from "@/core/brand/accent";

const WHITE = "#ffffff";
const DARK = "#111827";

/** From 1, the same, to 21, black on white. People can read small letters from 4.5 on. */
export function contrast(one: string, other: string): number {
  const [dark = 0, light = 0] = [one, other]
    .map((color) => luminance(rgbOf(color) ?? [0, 0, 0]))
    .toSorted((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

/** Letters that can be read on a colour: white ones where these are enough, as most colours are chosen for them. */
export const lettersOn = (color: string): string =>
  contrast(color, WHITE) >= 4.5 || contrast(color, WHITE) > contrast(color, DARK) ? WHITE : DARK;
