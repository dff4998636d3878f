/** A few drawn pictures, which stand in for a bank of photos: the picker can be tried without an account anywhere. */
import { crc32, deflateSync } from "node:zlib";

type Color = readonly [red: number, green: number, blue: number];
type Painter = (x: number, y: number) => Color;

const [WIDTH, HEIGHT] = [640, 420];

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const [size, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  size.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([size, body, check]);
}

function writePng(paint: Painter): Buffer {
  const rows = Buffer.alloc(HEIGHT * (WIDTH * 3 + 1));
  for (let y = 0, at = 0; y < HEIGHT; y++) {
    at++;
    for (let x = 0; x < WIDTH; x++) for (const part of paint(x / WIDTH, y / HEIGHT)) rows[at++] = part;
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(WIDTH, 0);
  head.writeUInt32BE(HEIGHT, 4);
  // Eight bits for each of red, green and blue.
  head.set([8, 2, 0, 0, 0], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([signature, chunk("IHDR", head), chunk("IDAT", deflateSync(rows)), chunk("IEND", Buffer.alloc(0))]);
}

const mix = (a: Color, b: Color, share: number): Color => [0, 1, 2].map((i) => Math.round(a[i]! + (b[i]! - a[i]!) * share)) as unknown as Color;
const within = (x: number, y: number, [cx, cy, rx, ry]: readonly number[]) => ((x - cx!) / rx!) ** 2 + ((y - cy!) / ry!) ** 2 < 1;

interface Scene {
  id: string;
  title: string;
  words: string;
  paint: Painter;
}

/** Round shapes before a background that changes from top to bottom; the last shape that fits wins. */
const shapes = (top: Color, bottom: Color, ...parts: [Color, ...number[]][]): Painter => (x, y) => {
  const part = parts.findLast(([, ...place]) => within(x, y, place));
  return part ? part[0] : mix(top, bottom, y);
};

const scenes: Scene[] = [
  { id: "cafe", title: "Xícara de café", words: "café bebida padaria mesa", paint: shapes([245, 232, 214], [214, 186, 150], [[255, 255, 255], 0.5, 0.72, 0.34, 0.14], [[250, 250, 250], 0.5, 0.5, 0.2, 0.26], [[84, 52, 32], 0.5, 0.38, 0.16, 0.08]) },
  { id: "pao", title: "Pão na tábua", words: "pão padaria comida café da manhã", paint: shapes([236, 222, 200], [176, 132, 88], [[140, 92, 52], 0.5, 0.72, 0.42, 0.12], [[206, 150, 84], 0.5, 0.52, 0.32, 0.22], [[232, 188, 124], 0.42, 0.46, 0.1, 0.05], [[232, 188, 124], 0.6, 0.46, 0.1, 0.05]) },
  { id: "praia", title: "Praia ao amanhecer", words: "praia mar sol verão férias", paint: (x, y) => (within(x, y, [0.7, 0.42, 0.08, 0.12]) && y < 0.5 ? [255, 214, 120] : y < 0.5 ? mix([120, 180, 230], [255, 196, 150], y * 2) : y < 0.74 ? [52, 128, 168] : [236, 212, 168]) },
  { id: "flores", title: "Flores", words: "flores jardim presente primavera", paint: shapes([214, 236, 214], [120, 176, 120], ...[0.25, 0.5, 0.75].flatMap((x): [Color, ...number[]][] => [[[222, 88, 130], x, 0.45, 0.1, 0.15], [[250, 214, 90], x, 0.45, 0.035, 0.05]])) },
  { id: "montanha", title: "Montanhas de Minas", words: "montanha paisagem minas natureza verde", paint: (x, y) => (y > 0.62 + 0.1 * Math.sin(x * 7) ? [58, 110, 72] : y > 0.48 + 0.12 * Math.sin(x * 5 + 1) ? [92, 140, 104] : mix([150, 196, 236], [236, 236, 226], y * 1.6)) },
  { id: "frutas", title: "Frutas", words: "frutas comida feira saúde mercado", paint: shapes([250, 246, 232], [226, 206, 166], [[214, 62, 50], 0.3, 0.55, 0.13, 0.2], [[240, 150, 40], 0.53, 0.6, 0.13, 0.2], [[120, 170, 60], 0.74, 0.55, 0.12, 0.18]) },
];

const fold = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

/** The pictures in whose words all typed ones are found; unknown words find nothing. */
export const searchPictures = (query: string): Scene[] =>
  scenes.filter(({ title, words }) => fold(query).split(/\s+/).filter(Boolean).every((word) => fold(`${title} ${words}`).includes(word)));

export const findPicture = (id: string): Scene | undefined => scenes.find((scene) => scene.id === id);

const drawn = new Map<string, Buffer>();

export function drawPicture({ id, paint }: Scene): Buffer {
  const known = drawn.get(id) ?? writePng(paint);
  drawn.set(id, known);
  return known;
}
