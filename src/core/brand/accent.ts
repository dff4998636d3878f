export type Rgb = [number, number, number];

/** Red, green and blue of a "#rrggbb" colour. */
export function rgbOf(color = ""): Rgb | undefined {
  const [, digits] = /^#?([\da-f]{6})$/i.exec(color.trim()) ?? [];
  return digits ? ([0, 2, 4].map((at) => parseInt(digits.slice(at, at + 2), 16)) as Rgb) : undefined;
}

/** How bright a colour looks, from 0 to 1. */
export function luminance(color: Rgb): number {
  const [red, green, blue] = color.map((part) => {
    const value = part / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The brand's colour, darkened until white text on it and itself on white can be read (4.5 : 1). */
export function readableAccent(color?: string): string | undefined {
  let shade = rgbOf(color);
  if (!shade) return undefined;
  while (1.05 / (luminance(shade) + 0.05) < 4.5) shade = shade.map((part) => Math.floor(part * 0.95)) as Rgb;
  return `rgb(${shade.join(" ")})`;
}

/** Gives the whole page a brand's colour, or its own back. The theme derives the other shades (theme.css). */
export function applyAccent(color?: string): void {
  const accent = readableAccent(color);
  const root = document.documentElement;
  root.classList.toggle("branded", Boolean(accent));
  if (accent) root.style.setProperty("--brand", accent);
  else root.style.removeProperty("--brand");
}
