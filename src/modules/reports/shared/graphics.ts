/** Bar codes, QR codes and charts as pictures of lines, for page and PDF alike. */
import { escapeXml } from "./escape.ts";
import type { Chart } from "../document.ts";
import { findFormat } from "./values.ts";

export interface Drawing {
  svg: string;
  /** Width by height. */
  ratio: number;
}

const svg = (width: number, height: number, body: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${body}</svg>`;

export async function drawQrcode(value: string): Promise<Drawing> {
  const { default: qrcode } = await import("qrcode");
  const { modules } = qrcode.create(value, { errorCorrectionLevel: "M" });
  // Two empty modules on every side set the code off from what surrounds it; all coordinates in
  // the path are shifted by them.
  const rest = 2;
  const size = modules.size + 2 * rest;
  let path = "";
  for (let row = 0; row < modules.size; row++) {
    for (let column = 0; column < modules.size; column++) {
      const start = column;
      // Advances the outer loop's own counter past the dark run: with columns 3 to 5 dark it stops
      // at 6 and the bar is 3 wide. The outer `column++` then skips column 6, already known to be
      // light or past the edge.
      while (column < modules.size && modules.get(row, column)) column++;
      // What stands side by side is one bar: paper with many codes is drawn in a third of the time.
      if (column > start) path += `M${start + rest} ${row + rest}h${column - start}v1h-${column - start}z`;
    }
  }
  return { svg: svg(size, size, `<path d="${path}" fill="#000" shape-rendering="crispEdges"/>`), ratio: 1 };
}

interface Encoding {
  encodings?: { data: string }[];
}

/** Guides for taxes and fees begin with 8; no access key of 44 digits does. */
const GUIDE = /^8\d{43}$/;

/** EAN-13 where the digits are one, the bars of banks for guides and what begins with "ITF:", else Code 128. */
export async function drawBarcode(text: string): Promise<Drawing> {
  // A removed prefix makes `value` differ from `text`, which is what asks for ITF below.
  const value = text.replace(/^ITF:/, "");
  const { default: jsBarcode } = await import("jsbarcode");
  const encode = (format: string): string | undefined => {
    // Given a plain object instead of an element, jsbarcode stores the encoded bits there and
    // draws nothing.
    const found: Encoding = {};
    try {
      jsBarcode(found, value, { format, flat: true });
    } catch {
      // The value cannot be written in this format.
    }
    return found.encodings?.map(({ data }) => data).join("");
  };
  // A format that fails yields undefined and the next one is tried: 13 digits with a wrong check
  // digit end as Code 128. If none fits, `bits` is empty and no bars are drawn.
  const bits =
    (/^\d{13}$/.test(value) && encode("EAN13")) ||
    ((GUIDE.test(value) || value !== text) && encode("ITF")) ||
    encode("CODE128") ||
    "";
  const height = 40;
  // Each run of ones becomes one rectangle, moved by the 5 empty units at the left. Bits 1101 give
  // a bar at 5, 2 wide, and one at 8, 1 wide, in a picture of 14.
  const bars = [...bits.matchAll(/1+/g)].map(
    ({ index, 0: run }) => `M${index + 5} 0h${run.length}v${height}h-${run.length}z`,
  );
  const width = bits.length + 10;
  return {
    svg: svg(width, height, `<path d="${bars.join("")}" fill="#000" shape-rendering="crispEdges"/>`),
    ratio: width / height,
  };
}

const COLORS = [
  "#2563eb",
  "#059669",
  "#d97706",
  "#7c3aed",
  "#dc2626",
  "#0891b2",
  "#65a30d",
  "#db2777",
  "#475569",
  "#ca8a04",
  "#4f46e5",
  "#0d9488",
];
const WIDTH = 480;

const text = (x: number, y: number, content: string, more = "") =>
  `<text x="${x}" y="${y}" font-family="Roboto, Arial, sans-serif" font-size="12" fill="#334155"${more}>${escapeXml(content)}</text>`;

/**
 * The ellipsis counts towards the limit: with 10, a longer label keeps 9 characters.
 */
const short = (content: string, most: number) => (content.length > most ? `${content.slice(0, most - 1)}…` : content);

const amount = (value: number, format = "quantidade") =>
  (findFormat(format) ?? findFormat("quantidade")!).write(Math.round(value * 100) / 100);

function drawBars({ entries, format }: Chart): [number, string] {
  // A largest value of zero becomes 1, which avoids a division by zero. With 200 as the largest,
  // 50 gets 62.5 of the 250 units; a negative value gets no length but keeps its figure.
  const most = Math.max(...entries.map(({ value }) => value), 0) || 1;
  const rows = entries.map(({ label, value }, index) => {
    const y = index * 26;
    const length = Math.max((value / most) * 250, 0);
    return (
      text(0, y + 16, short(label, 20)) +
      `<rect x="135" y="${y + 3}" width="${length.toFixed(1)}" height="18" rx="2" fill="${COLORS[0]}"/>` +
      text(141 + length, y + 16, amount(value, format))
    );
  });
  return [Math.max(entries.length * 26, 26), rows.join("")];
}

function drawLine({ entries, format }: Chart): [number, string] {
  const height = 200;
  const most = Math.max(...entries.map(({ value }) => value), 0) || 1;
  const least = Math.min(...entries.map(({ value }) => value), 0);
  const x = (index: number) => 20 + (index * (WIDTH - 40)) / Math.max(entries.length - 1, 1);
  // Zero is part of the scale, so its axis stays in the picture. With values from -10 to 10 it
  // lies at 20 + 10 / 20 * 140 = 90.
  const y = (value: number) => 20 + ((most - value) / (most - least)) * 140;
  const points = entries.map(({ value }, index) => `${x(index).toFixed(1)},${y(value).toFixed(1)}`);
  // As many captions as fit side by side.
  const every = Math.ceil(entries.length / 8);
  const captions = entries.map(({ label, value }, index) =>
    index % every
      ? ""
      : text(x(index), 185, short(label, 10), ' text-anchor="middle"') +
        text(x(index), y(value) - 8, amount(value, format), ' text-anchor="middle"'),
  );
  const line = `<polyline points="${points.join(" ")}" fill="none" stroke="${COLORS[0]}" stroke-width="2"/>`;
  return [height, `<path d="M20 ${y(0).toFixed(1)}H${WIDTH - 20}" stroke="#cbd5e1"/>${line}${captions.join("")}`];
}

function drawPie({ entries, format }: Chart): [number, string] {
  // A slice cannot show zero or less; such entries also stay out of the sum behind the
  // percentages.
  const shown = entries.filter(({ value }) => value > 0);
  const sum = shown.reduce((whole, { value }) => whole + value, 0);
  const height = Math.max(200, shown.length * 20 + 10);
  let from = 0;
  const parts = shown.map(({ label, value }, index) => {
    const color = COLORS[index % COLORS.length]!;
    const to = from + value / sum;
    // Shares run clockwise from the top: 0.25 is the point 190, 100.
    const point = (share: number) =>
      `${(100 + 90 * Math.sin(share * 2 * Math.PI)).toFixed(2)} ${(100 - 90 * Math.cos(share * 2 * Math.PI)).toFixed(2)}`;
    // An arc from a point to itself draws nothing in SVG, so a single entry needs a circle. Above
    // half the sum the flag picks the longer arc.
    const slice =
      shown.length === 1
        ? `<circle cx="100" cy="100" r="90" fill="${color}"/>`
        : `<path d="M100 100L${point(from)}A90 90 0 ${to - from > 0.5 ? 1 : 0} 1 ${point(to)}Z" fill="${color}" stroke="#fff"/>`;
    from = to;
    const y = 20 + index * 20;
    const percent = Math.round((value / sum) * 100);
    return `${slice}<rect x="215" y="${y - 10}" width="11" height="11" fill="${color}"/>${text(232, y, `${short(label, 22)}: ${amount(value, format)} (${percent}%)`)}`;
  });
  return [height, parts.join("")];
}

export function drawChart(chart: Chart): Drawing {
  const [height, body] = chart.entries.length
    ? { bar: drawBars, line: drawLine, pie: drawPie }[chart.type](chart)
    : [30, text(0, 18, "Sem dados.")];
  return { svg: svg(WIDTH, height, body), ratio: WIDTH / height };
}
