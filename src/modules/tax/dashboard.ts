/** Months, tooltips and figures of the DF-e dashboard. */
import { formataDinheiro } from "@/core/format";
import { escapeHtml } from "@/core/format/html";

/** First and last day of a month. */
export function monthRange(month: string): { inicio: string; fim: string } {
  const [year, number] = month.split("-").map(Number);
  const last = new Date(year, number, 0).getDate();
  return { inicio: `${month}-01`, fim: `${month}-${last}` };
}

export interface CountSeries<Point> {
  name: string;
  color: string;
  count: keyof Point & string;
  value: keyof Point & string;
}

const line = (name: string, color: string, text: string) =>
  `<div style="display:flex;justify-content:space-between;gap:16px"><b${color ? ` style="color:${color}"` : ""}>${escapeHtml(name)}</b><span>${text}</span></div>`;
const header = (text: string) => `<div>${escapeHtml(text)}</div>`;
const money = (value: unknown) => `<b>${escapeHtml(formataDinheiro(Number(value ?? 0)))}</b>`;

/** For a chart of counts and values: the series that count something, and the sum of all. Nothing: no tooltip. */
export function countTooltip<Point extends object>(
  title: string,
  series: readonly CountSeries<Point>[],
  point?: Point,
): string | undefined {
  if (!point) return undefined;
  const read = (member: keyof Point) => Number(point[member] ?? 0);
  const lines = series
    .filter(({ count }) => read(count) > 0)
    .map(({ name, color, count, value }) =>
      line(name, color, `${read(count).toLocaleString("pt-BR")} · ${money(read(value))}`),
    );
  if (!lines.length) return undefined;
  const total = series.reduce((sum, { value }) => sum + read(value), 0);
  return [header(title), ...lines, line("Total", "", money(total))].join("");
}

/** For a chart of values: the points above 0. */
export function valueTooltip(title: string, points: readonly { name: string; value?: number }[]): string | undefined {
  if (!points.length) return undefined;
  return [
    header(title),
    ...points.filter(({ value = 0 }) => value > 0).map(({ name, value }) => line(name, "", money(value))),
  ].join("");
}
