import { createHash } from "node:crypto";

/** The SHA-256 of a text or file, in hexadecimal digits: it recognises a secret without keeping it. */
export const digest = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex");
