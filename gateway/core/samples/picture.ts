/** Small drawn pictures, for sample data and for whatever stands in for photos. */
import { crc32, deflateSync } from "node:zlib";

export type Color = readonly [red: number, green: number, blue: number];
export type Painter = (x: number, y: number) => Color;

const USUAL = [640, 420] as const;

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const [size, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  size.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([size, body, check]);
}

export function writePng(paint: Painter, [width, height]: readonly [number, number] = USUAL): Buffer {
  const rows = Buffer.alloc(height * (width * 3 + 1));
  for (let y = 0, at = 0; y < height; y++) {
    at++;
    for (let x = 0; x < width; x++, at += 3) {
      const color = paint(x / width, y / height);
      [rows[at], rows[at + 1], rows[at + 2]] = color;
    }
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  // Eight bits for each of red, green and blue.
  head.set([8, 2, 0, 0, 0], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk("IHDR", head),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

export const mix = (a: Color, b: Color, share: number): Color => [
  Math.round(a[0] + (b[0] - a[0]) * share),
  Math.round(a[1] + (b[1] - a[1]) * share),
  Math.round(a[2] + (b[2] - a[2]) * share),
];
export const within = (x: number, y: number, [cx, cy, rx, ry]: readonly number[]) =>
  ((x - cx!) / rx!) ** 2 + ((y - cy!) / ry!) ** 2 < 1;

/** Round shapes before a background that changes from top to bottom; the last shape that fits wins. */
export const shapes =
  (top: Color, bottom: Color, ...parts: [Color, ...number[]][]): Painter =>
  (x, y) => {
    const part = parts.findLast(([, ...place]) => within(x, y, place));
    return part ? part[0] : mix(top, bottom, y);
  };
