/** Checks drawn signatures: pictures from strangers that are put into the signed document. */
import { inflateSync } from "node:zlib";
import { MOST_HEIGHT, MOST_WIDTH } from "../../../src/modules/signatures/shared/drawing.ts";

const HEAD = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/** Required chunks of a PNG. Others may contain compressed texts that unpack to any size. */
const needed = new Set(["IHDR", "PLTE", "tRNS", "IDAT", "IEND"]);
const channels: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };

function* chunksOf(file: Buffer): Generator<{ type: string; data: Buffer; whole: Buffer }> {
  for (let at = HEAD.length; at + 12 <= file.length;) {
    const end = at + 12 + file.readUInt32BE(at);
    if (end > file.length) return;
    yield {
      type: file.toString("latin1", at + 4, at + 8),
      data: file.subarray(at + 8, end - 4),
      whole: file.subarray(at, end),
    };
    at = end;
  }
}

/** The picture; nothing if it is invalid, or too large when unpacked (a decompression bomb), which would make the signed document unreadable. */
export function readDrawing(file: Buffer): Buffer | undefined {
  if (!file.subarray(0, HEAD.length).equals(HEAD)) return undefined;
  const chunks = [...chunksOf(file)].filter(({ type }) => needed.has(type));
  const [first] = chunks;
  if (first?.type !== "IHDR" || first.data.length !== 13 || chunks.at(-1)!.type !== "IEND") return undefined;
  const [width, height] = [first.data.readUInt32BE(0), first.data.readUInt32BE(4)];
  const [depth = 0, color = 0, , , interlaced] = first.data.subarray(8);
  if (!width || !height || width > MOST_WIDTH || height > MOST_HEIGHT || depth > 8 || !channels[color] || interlaced)
    return undefined;
  const length = height * (1 + Math.ceil((width * depth * channels[color]) / 8));
  try {
    const packed = Buffer.concat(chunks.filter(({ type }) => type === "IDAT").map(({ data }) => data));
    if (inflateSync(packed, { maxOutputLength: length }).length !== length) return undefined;
  } catch {
    return undefined;
  }
  return Buffer.concat([HEAD, ...chunks.map(({ whole }) => whole)]);
}
