import { isValidIe } from "@brazilian-utils/brazilian-utils/is-valid-ie";
import { onlyNumber } from "../format/text.ts";

/** States whose whole rule is known: a number that breaks it is wrong. */
const sure = ["AM", "BA", "CE", "ES", "MG", "MT", "PB", "PI", "PR", "RJ", "RS", "SC", "SE", "SP"];
/** Of these states only the check digit is certain: they open series with new beginnings as they need them. */
const sureDigit = ["AL", "AP", "GO", "MA", "MS", "PA", "RN"];
/** These states publish no whole rule, or numbers of an earlier one are still about. */
const unsure = ["AC", "DF", "PE", "RO", "RR", "TO"];
const states = [...sure, ...sureDigit, ...unsure];

/** Number of digits, for states where it is not nine. Newer ones of Bahia have nine too. */
const lengths: Record<string, number> = {
  AC: 13,
  BA: 8,
  DF: 13,
  MG: 13,
  MT: 11,
  PR: 10,
  RJ: 8,
  RO: 14,
  RS: 10,
  SP: 12,
};
/** Number of digits of the state's registrations. */
export const registrationLength = (uf: string): number => lengths[uf] ?? 9;
/** The state whose rule is the check digit alone that most states share for nine digits. */
const PLAIN = "SC";

const stateOf = (uf: string) => uf.trim().toUpperCase();

/** Whether a state registration has the form and check digits of its state; who is exempt writes "ISENTO". */
export function isValidStateRegistration(uf: string, registration: string): boolean {
  if (/^isent[oa]$/i.test(registration.trim())) return true;
  const state = stateOf(uf) as Parameters<typeof isValidIe>[0];
  // Leading zeros are optional: spreadsheets drop them, and so do some people.
  const number = onlyNumber(registration).replace(/^0+/, "");
  const whole = number.padStart(registrationLength(state), "0");
  // Documents leave out the letter that rural producers of São Paulo write before theirs.
  return number.length > 5 && [registration, whole, `P${whole}`].some((written) => isValidIe(state, written));
}

/** Warning beside the field for an invalid number. Without a state, the number may be valid in any of them. */
export function registrationWarning(uf = "", registration = ""): string {
  const state = stateOf(uf);
  const possible = states.filter((one) => !state || one === state);
  if (!registration.trim() || !possible.length) return "";
  if (possible.some((one) => isValidStateRegistration(one, registration))) return "";
  return state ? `Não é válida em ${state}` : "Confira os números";
}

/** Why a document with this number must not be issued; false if the number may be right. `owner` is "do destinatário" and the like. */
export function registrationFault(owner: string, uf = "", registration = ""): string | false {
  const state = stateOf(uf);
  const accepting = sure.includes(state) ? [state] : sureDigit.includes(state) ? [state, PLAIN] : [];
  const isWrong =
    Boolean(registration.trim()) &&
    accepting.length > 0 &&
    !accepting.some((one) => isValidStateRegistration(one, registration));
  return (
    isWrong &&
    `A inscrição estadual ${owner} (${registration.trim()}) não é válida em ${state}. Confira os números e a UF do endereço.`
  );
}
