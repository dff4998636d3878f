/** Slows down guessing: after some failures each further attempt waits twice as long. They fade with time. */
import { Refusal } from "../errors.ts";
import { whileRunning } from "../starting.ts";

const QUICK_ATTEMPTS = 5;
const LONGEST_SECONDS = 300;
/** So long it takes until one failure is forgotten. */
const FADING_SECONDS = LONGEST_SECONDS;
const failures = whileRunning(new Map<string, { level: number; at: number; until: number }>());

function levelOf(name: string): number {
  const { level, at } = failures.get(name) ?? { level: 0, at: 0 };
  return Math.max(0, level - (Date.now() - at) / 1000 / FADING_SECONDS);
}

export const failuresOf = (name: string): number => Math.round(levelOf(name));

export const isHeldUp = (name: string): boolean => (failures.get(name)?.until ?? 0) > Date.now();

export function demandPatience(name: string): void {
  const wait = Math.ceil(((failures.get(name)?.until ?? 0) - Date.now()) / 1000);
  if (wait > 0) {
    throw new Refusal(429, "TOO_MANY_ATTEMPTS", `Muitas tentativas seguidas. Aguarde ${wait} s e tente de novo.`);
  }
}

export function noteFailure(name: string): void {
  const level = levelOf(name) + 1;
  const count = Math.round(level);
  const seconds = count < QUICK_ATTEMPTS ? 0 : Math.min(2 ** (count - QUICK_ATTEMPTS), LONGEST_SECONDS);
  const at = Date.now();
  failures.set(name, { level, at, until: at + seconds * 1000 });
  if (failures.size > 10_000) failures.delete(failures.keys().next().value!);
}

/** After the right answer to the one question that `name` counts. Where any of many codes is right, one of them says nothing of the others. */
export const forgetAttempts = (name: string): void => void failures.delete(name);

const MINUTE = 60_000;
const lately = whileRunning(new Map<string, number[]>());
/** Rate limit: counts one more call of this name, unless there were `most` within these minutes. */
export function isWithinPace(name: string, most: number, { minutes = 1 } = {}): boolean {
  const times = (lately.get(name) ?? []).filter((time) => time > Date.now() - minutes * MINUTE);
  if (times.length >= most) return false;
  lately.set(name, [...times, Date.now()]);
  if (lately.size > 10_000) lately.delete(lately.keys().next().value!);
  return true;
}

/** Anybody can ask for mails to an address: after a few, the last one still holds. */
export const mayMail = (purpose: string, to = ""): boolean => isWithinPace(`${purpose} ${to}`, 3, { minutes: 15 });

/** After a call that has turned out to be what it claimed. */
export const forgetPace = (name: string): void => void lately.delete(name);

/** Rate limit for public pages, so that strangers cannot fill the company's records. */
export function demandPace(
  name: string,
  most: number,
  { minutes = 1, text = "Muitas mensagens seguidas. Espere um minuto e tente de novo." } = {},
): void {
  if (!isWithinPace(name, most, { minutes })) throw new Refusal(429, "TOO_MANY_ATTEMPTS", text);
}
