/**
 * Secrets that the gateway must be able to read again, such as the password of a certificate. They stand sealed in the
 * data file and open only with the key beside it: a copy of the data file alone gives none of them away.
 */
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from "node:crypto";
import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { makeOnce } from "./keptFiles.ts";
import type { Store } from "./store.ts";

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

function keyOf({ folder, readOnly }: Store): Buffer {
  const file = join(folder, "secrets.key");
  const known = existsSync(file) ? readFileSync(file) : undefined;
  if (known?.length === KEY_BYTES) return known;
  // A power cut has left one that opens nothing: what it had sealed is lost, and all else goes on.
  if (known && !readOnly) {
    console.warn(
      `The key ${file} is damaged. A new one takes its place; passwords of outside services must be typed again.`,
    );
    renameSync(file, `${file}.damaged`);
  }
  makeOnce(file, randomBytes(KEY_BYTES));
  return readFileSync(file);
}

/**
 * `purpose` says what the text is for, and it opens for nothing else. The key is one for the whole installation: without
 * purposes, whoever gets to see a text of his own sealed, such as a password that he typed, could hand it in as the address
 * of somebody's file.
 */
export function seal(store: Store, purpose: string, text: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv("aes-256-gcm", keyOf(store), nonce).setAAD(Buffer.from(purpose));
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString("base64");
}

/** Throws when the text was changed, sealed for something else, or when the key is another. */
export function unseal(store: Store, purpose: string, sealed: string): string {
  const bytes = Buffer.from(sealed, "base64");
  const decipher = createDecipheriv("aes-256-gcm", keyOf(store), bytes.subarray(0, NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAAD(Buffer.from(purpose));
  decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString("utf8");
}

/** A text that nobody else can work out, and that is always the same for the same words. */
export const secretFor = (store: Store, words: string[]): string =>
  createHmac("sha256", keyOf(store)).update(JSON.stringify(words)).digest().subarray(0, 24).toString("base64url");
