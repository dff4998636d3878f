/** Older versions of a record, stored as the difference from the next newer one. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

/** First byte of a difference in some places, which is kept as it is. Compressed ones begin otherwise. */
const PATCH = 0;
/** Most signs of the older text in such a difference. Compressing takes longer than all else that a new balance of goods needs. */
const SHORT = 1000;

/**
 * The places in which the older text differs, one after the other: where each begins, how much of the newer text it replaces,
 * and by what. Nothing if that is long.
 */
function patchOf(older: string, newer: string): (number | string)[] | undefined {
  const places: (number | string)[] = [];
  let [at, own, length] = [0, "", 0];
  for (let start = 0, end = 0; start < older.length; start = end) {
    end = older.indexOf(",", start) + 1 || older.length;
    const part = older.slice(start, end);
    // What lies further on counts as new.
    const skipped = newer.startsWith(part, at) ? 0 : newer.slice(at, at + SHORT).indexOf(part);
    if (skipped < 0) {
      own += part;
      length += part.length;
      if (length > SHORT) return undefined;
      continue;
    }
    if (own || skipped) places.push(at, skipped, own);
    at += skipped + part.length;
    own = "";
  }
  return own || at < newer.length ? [...places, at, newer.length - at, own] : places;
}

/** The difference that leads from the newer text back to the older one; nothing if they are equal. */
export function olderState(older: string, newer: string): Uint8Array | null {
  if (older === newer) return null;
  const places = patchOf(older, newer);
  const patch = places && `${String.fromCharCode(PATCH)}${JSON.stringify(places)}`;
  return patch && patch.length <= 2 * SHORT
    ? Buffer.from(patch)
    : zstdCompressSync(older, { dictionary: Buffer.from(newer) });
}

export function readState(state: Uint8Array | null, newer: string): string {
  if (!state) return newer;
  if (state[0] !== PATCH) return zstdDecompressSync(state, { dictionary: Buffer.from(newer) }).toString("utf8");
  const places = JSON.parse(Buffer.from(state.subarray(1)).toString("utf8")) as (number | string)[];
  let [older, at] = ["", 0];
  for (let place = 0; place < places.length; place += 3) {
    const [start, count, text] = places.slice(place, place + 3) as [number, number, string];
    older += newer.slice(at, start) + text;
    at = start + count;
  }
  return older + newer.slice(at);
}
