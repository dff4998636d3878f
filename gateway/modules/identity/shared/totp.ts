/** Codes of an authenticator app: six digits that change every 30 seconds (RFC 6238). */
import { createHmac, randomBytes } from "node:crypto";
import type { UserJson } from "#schema/user/user_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import { Refusal } from "../../../core/errors.ts";
import type { Store } from "../../../core/store.ts";
import { seal, unseal } from "../../../core/vault.ts";

const TOTP = "gateway.Totp";
const STEP_SECONDS = 30;
const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

/** Encodes a key as base32, as authenticator apps expect it. */
function toBase32(bytes: Uint8Array): string {
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, "0")).join("");
  return bits
    .match(/.{5}/g)!
    .map((group) => ALPHABET[parseInt(group, 2)])
    .join("");
}

function fromBase32(text: string): Buffer {
  const bits = [...text].map((letter) => ALPHABET.indexOf(letter).toString(2).padStart(5, "0")).join("");
  return Buffer.from(bits.match(/.{8}/g)!.map((byte) => parseInt(byte, 2)));
}

/** The code for a time step of 30 seconds. */
export function totpCode(secret: string, step: number): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(step));
  const mac = createHmac("sha1", fromBase32(secret)).update(counter).digest();
  const value = mac.readUInt32BE(mac.at(-1)! & 15) & 0x7fffffff;
  return String(value % 1_000_000).padStart(6, "0");
}

export const currentStep = (): number => Math.floor(Date.now() / 1000 / STEP_SECONDS);

interface Enrolment {
  secret: string;
  /** The app was confirmed by a valid code. */
  confirmed: boolean;
  /** The last time step whose code was used, since no code can be used twice. */
  lastStep: number;
}

function find(store: Store, userId: string): Enrolment | undefined {
  const kept = store.get(TOTP, "", userId)?.data as Enrolment | undefined;
  return kept && { ...kept, secret: unseal(store, "second factor", kept.secret) };
}

const save = (store: Store, userId: string, enrolment: Enrolment) =>
  store.put(TOTP, "", { id: userId, data: { ...enrolment, secret: seal(store, "second factor", enrolment.secret) } });

export const hasTotp = (store: Store, userId: string): boolean => find(store, userId)?.confirmed === true;

/** Whether new devices need a second factor: a code of the app, or one by e-mail. */
export const hasSecondFactor = (store: Store, user: UserJson): boolean =>
  user.securitySettings?.twoFactorAuthEnabled === true || hasTotp(store, user.id!);

/** Makes a key for the user's app, which shows it under the issuer's name. `confirmTotp` activates it by a first code. */
export function startTotp(store: Store, user: UserJson, issuer = "Orbiva"): { secret: string; url: string } {
  if (hasTotp(store, user.id!)) {
    throw new Refusal(409, "TOTP_ACTIVE", "O aplicativo autenticador já está ativo. Desative-o antes de trocar.");
  }
  const secret = toBase32(randomBytes(20));
  save(store, user.id!, { secret, confirmed: false, lastStep: 0 });
  const [name, email] = [issuer.replaceAll(":", " "), user.email ?? ""].map(encodeURIComponent);
  return {
    secret,
    url: `otpauth://totp/${name}:${email}?secret=${secret}&issuer=${name}&algorithm=SHA1&digits=6&period=${STEP_SECONDS}`,
  };
}

/** Uses a code up, if it is valid. The app's clock may differ by one step. */
function take(store: Store, userId: string, enrolment: Enrolment | undefined, typed: string): boolean {
  const code = onlyNumber(typed);
  const now = currentStep();
  const step = [now, now - 1, now + 1].find((candidate) => enrolment && totpCode(enrolment.secret, candidate) === code);
  if (!enrolment || !step || step <= enrolment.lastStep) return false;
  save(store, userId, { ...enrolment, confirmed: true, lastStep: step });
  return true;
}

export function confirmTotp(store: Store, userId: string, typed: string): void {
  if (take(store, userId, find(store, userId), typed)) return;
  throw new Refusal(400, "INVALID_CODE", "Código incorreto. Use o que o aplicativo mostra agora.");
}

export const isTotpCode = (store: Store, userId: string, typed: string): boolean =>
  hasTotp(store, userId) && take(store, userId, find(store, userId), typed);

export function dropTotp(store: Store, userId: string): void {
  if (find(store, userId)) store.remove(TOTP, "", userId);
}
