/** Older versions of a record, stored as the difference from the next newer one. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

/** First byte of a difference in one place, which is kept as it is. Compressed ones begin otherwise. */
const PATCH = 0;
/** Most signs of such a difference. Compressing takes longer than all else that a new balance of goods needs. */
const SHORT = 1000;

/** The place in which the older text differs: where it begins, how much of the newer one it replaces, and by what. */
function patchOf(older: string, newer: string): [start: number, count: number, text: string] {
  const shorter = Math.min(older.length, newer.length);
  let start = 0;
  while (start < shorter && older.charCodeAt(start) === newer.charCodeAt(start)) start++;
  let end = 0;
  while (end < shorter - start && older.charCodeAt(older.length - 1 - end) === newer.charCodeAt(newer.length - 1 - end))
    end++;
  return [start, newer.length - end - start, older.slice(start, older.length - end)];
}

/** The difference that leads from the newer text back to the older one; nothing if they are equal. */
export function olderState(older: string, newer: string): Uint8Array | null {
  if (older === newer) return null;
  const patch = patchOf(older, newer);
  return patch[2].length > SHORT
    ? zstdCompressSync(older, { dictionary: Buffer.from(newer) })
    : Buffer.from(`${String.fromCharCode(PATCH)}${JSON.stringify(patch)}`);
}

export function readState(state: Uint8Array | null, newer: string): string {
  if (!state) return newer;
  if (state[0] !== PATCH) return zstdDecompressSync(state, { dictionary: Buffer.from(newer) }).toString("utf8");
  const [start, count, text] = JSON.parse(Buffer.from(state.subarray(1)).toString("utf8")) as ReturnType<
    typeof patchOf
  >;
  return newer.slice(0, start) + text + newer.slice(start + count);
}
