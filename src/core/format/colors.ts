const WHITE = "#ffffff";
const DARK = "#111827";

/** How light a colour is to the eye, from 0 to 1. */
function lightness(color: string): number {
  const [red = 0, green = 0, blue = 0] = (/^#?(..)(..)(..)$/.exec(color) ?? []).slice(1).map((part) => {
    const share = Number.parseInt(part, 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return red * 0.2126 + green * 0.7152 + blue * 0.0722;
}

/** From 1, the same, to 21, black on white. People can read small letters from 4.5 on. */
export function contrast(one: string, other: string): number {
  const [dark = 0, light = 0] = [lightness(one), lightness(other)].toSorted((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

/** Letters that can be read on a colour: white ones where these are enough, as most colours are chosen for them. */
export const lettersOn = (color: string): string =>
  contrast(color, WHITE) >= 4.5 || contrast(color, WHITE) > contrast(color, DARK) ? WHITE : DARK;
