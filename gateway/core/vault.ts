/**
 * Encrypts secrets that the gateway must be able to read again, such as the password of a certificate. The key lies beside
 * the data file, so that a copy of that file alone reveals none.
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
  // The key was damaged by a power cut: replace it. What it had encrypted is lost, all else goes on.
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
 * Encrypts a text for one purpose; it can be decrypted for no other. Otherwise somebody who sees a text of his own
 * encrypted, such as a password that he typed, could pass it off as the address of another user's file.
 */
export function seal(store: Store, purpose: string, text: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv("aes-256-gcm", keyOf(store), nonce).setAAD(Buffer.from(purpose));
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString("base64");
}

/** Decrypts a text; throws if it was changed, or encrypted for another purpose or with another key. */
export function unseal(store: Store, purpose: string, sealed: string): string {
  const bytes = Buffer.from(sealed, "base64");
  const decipher = createDecipheriv("aes-256-gcm", keyOf(store), bytes.subarray(0, NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAAD(Buffer.from(purpose));
  decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString("utf8");
}

/** A secret derived from the words (HMAC): always the same for the same words, and impossible to guess. */
export const secretFor = (store: Store, words: string[]): string =>
  createHmac("sha256", keyOf(store)).update(JSON.stringify(words)).digest().subarray(0, 24).toString("base64url");
