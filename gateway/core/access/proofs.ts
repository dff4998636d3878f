/** Single-use proofs: tokens in links, and codes that people type. Only digests are stored. */
import { randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { demandPatience, forgetAttempts, noteFailure } from "./attempts.ts";
import { Refusal } from "../errors.ts";
import type { JsonObject } from "../protoJson.ts";
import { whileRunning } from "../starting.ts";
import type { Store } from "../store.ts";
import { digest } from "../digest.ts";

const TOKEN = "gateway.Token";
const CODE = "gateway.Code";
const MINUTE = 60_000;
/** Wrong attempts after which a code is void. */
const ATTEMPTS = 5;

/** Purpose of the tokens that open a session by themselves. */
export const SIGN_IN = "sign-in";

interface Kept extends JsonObject {
  purpose: string;
  subject: string;
  until: number;
}

/** The subject of a token, such as a user's id, with further data. */
interface TokenFacts {
  subject: string;
  data: JsonObject;
}

/** Deletes expired proofs, and earlier ones for the same subject. */
function tidy(store: Store, kind: string, purpose: string, subject?: string): void {
  for (const { id, data } of store.list(kind, "")) {
    const kept = data as Kept;
    if (kept.until < Date.now() || (kept.purpose === purpose && kept.subject === subject)) store.remove(kind, "", id);
  }
}

/** A token for a link, such as makeToken(store, "password", userId, 60). It replaces the subject's earlier one. */
export function makeToken(
  store: Store,
  purpose: string,
  subject: string,
  minutes: number,
  data: JsonObject = {},
  /** The token; given only where people type it, and then the caller limits the attempts. */
  token = randomBytes(32).toString("base64url"),
): string {
  store.transaction(() => {
    tidy(store, TOKEN, purpose, subject);
    const kept: Kept = { purpose, subject, until: Date.now() + minutes * MINUTE, data };
    store.put(TOKEN, "", { id: digest(token), data: kept });
  });
  return token;
}

/** Reads a valid token without using it up. */
export function readToken(store: Store, purpose: string, token: string): TokenFacts | undefined {
  const kept = store.get(TOKEN, "", digest(token))?.data as Kept | undefined;
  if (!kept || kept.purpose !== purpose || kept.until < Date.now()) return undefined;
  return { subject: kept.subject, data: kept.data as JsonObject };
}

export const hasToken = (store: Store, purpose: string, subject: string): boolean =>
  (store.live(TOKEN, "") as Kept[]).some(
    (kept) => kept.purpose === purpose && kept.subject === subject && kept.until >= Date.now(),
  );

const deadLink = "Este link já foi usado ou venceu. Peça um novo.";

export function spendToken(store: Store, purpose: string, token: string, complaint = deadLink): TokenFacts {
  const facts = readToken(store, purpose, token);
  if (!facts) throw new Refusal(400, "INVALID_TOKEN", complaint);
  store.remove(TOKEN, "", digest(token));
  return facts;
}

export const dropTokens = (store: Store, purpose: string, subject: string): void =>
  tidy(store, TOKEN, purpose, subject);

const codeKey = (purpose: string, subject: string) => `${purpose} ${subject}`;

/** Six digits to type. A new code replaces the subject's earlier one. */
export function makeCode(store: Store, purpose: string, subject: string, minutes: number): string {
  const code = String(randomInt(1_000_000)).padStart(6, "0");
  const salt = randomBytes(16).toString("hex");
  store.transaction(() => {
    tidy(store, CODE, purpose, subject);
    const kept: Kept = {
      purpose,
      subject,
      until: Date.now() + minutes * MINUTE,
      salt,
      hash: digest(salt + code),
      attempts: 0,
    };
    store.put(CODE, "", { id: codeKey(purpose, subject), data: kept });
  });
  return code;
}

type KeptCode = Kept & { salt: string; hash: string; attempts: number };

/** Wrong attempts by a code's salt: a refused call may take back what it has stored, and they count all the same. */
const missed = whileRunning(new Map<string, number>());
const attemptsAt = ({ salt, attempts }: KeptCode): number => Math.max(attempts, missed.get(salt) ?? 0);

const findCode = (store: Store, purpose: string, subject: string) => {
  const kept = store.get(CODE, "", codeKey(purpose, subject))?.data as KeptCode | undefined;
  return kept && kept.until >= Date.now() && attemptsAt(kept) < ATTEMPTS ? kept : undefined;
};

export const hasCode = (store: Store, purpose: string, subject: string): boolean =>
  Boolean(findCode(store, purpose, subject));

interface CodeCheck {
  /** Another check than comparing the code, within the same time and number of attempts. */
  isRight?: () => boolean;
  /** Whose wrong attempts are counted together, where one person can have several codes. */
  person?: string;
}

export function spendCode(
  store: Store,
  purpose: string,
  subject: string,
  typed: string,
  { isRight, person = subject }: CodeCheck = {},
): void {
  const id = codeKey(purpose, subject);
  const kept = findCode(store, purpose, subject);
  if (!kept) throw new Refusal(400, "CODE_EXPIRED", "Este código já não vale. Peça um novo.");
  // Count wrong attempts by person, not by code: otherwise each new code would give new attempts.
  const mistakes = codeKey(purpose, person);
  demandPatience(mistakes);
  const isSame = () => timingSafeEqual(Buffer.from(digest(kept.salt + onlyNumber(typed))), Buffer.from(kept.hash));
  if (!(isRight ?? isSame)()) {
    const attempts = attemptsAt(kept) + 1;
    missed.set(kept.salt, attempts);
    if (missed.size > 10_000) missed.delete(missed.keys().next().value!);
    store.put(CODE, "", { id, data: { ...kept, attempts } });
    noteFailure(mistakes);
    throw new Refusal(400, "INVALID_CODE", "Código incorreto. Confira os números e tente de novo.");
  }
  forgetAttempts(mistakes);
  store.remove(CODE, "", id);
}
