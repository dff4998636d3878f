/** Older states of a record, kept as what differs from the next newer one. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

/** The way from the newer text back to the older one; nothing when they are alike. */
export const olderState = (older: string, newer: string): Uint8Array | null =>
  older === newer ? null : zstdCompressSync(older, { dictionary: Buffer.from(newer) });

export const readState = (state: Uint8Array | null, newer: string): string =>
  state ? zstdDecompressSync(state, { dictionary: Buffer.from(newer) }).toString("utf8") : newer;
