/** Figures of marketing as people read them. */

/** "12,5 %"; nothing where there is nothing to compare with. */
export const shareText = (part = 0, whole = 0): string => (whole ? percentText(part / whole) : "");

/** A share of one. */
export const percentText = (share = 0): string =>
  `${(share * 100).toLocaleString("pt-BR", { maximumFractionDigits: 1 })} %`;

/** "3 min", "2 h 5 min" */
export function durationText(seconds: number): string {
  if (seconds < 60) return `${Math.round(seconds)} s`;
  const minutes = Math.round(seconds / 60);
  const [days, hours, rest] = [Math.floor(minutes / 1440), Math.floor(minutes / 60) % 24, minutes % 60];
  return [days && `${days} d`, hours && `${hours} h`, !days && rest && `${rest} min`].filter(Boolean).join(" ");
}
