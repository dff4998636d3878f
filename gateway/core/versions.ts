/** Older versions of a record, stored as the difference from the next newer one. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

/** The difference that leads from the newer text back to the older one; nothing if they are equal. */
export const olderState = (older: string, newer: string): Uint8Array | null =>
  older === newer ? null : zstdCompressSync(older, { dictionary: Buffer.from(newer) });

export const readState = (state: Uint8Array | null, newer: string): string =>
  state ? zstdDecompressSync(state, { dictionary: Buffer.from(newer) }).toString("utf8") : newer;
