import { isValidStateRegistration } from "../../../src/core/brazil/stateRegistration.ts";

/** Number of digits of a state registration; nine in all other states. */
const lengths: Record<string, number> = { MG: 13, SP: 12, RJ: 8, RS: 10, PR: 10, BA: 8, MT: 11, DF: 13 };
/** Fixed first digits of the registrations of some states. */
const beginnings: Record<string, string> = { DF: "07", GO: "10", MS: "28", PA: "15", RN: "20" };

/** Step between attempts: São Paulo has a check digit in the middle, which steps of one would seldom match. */
const STEP = 997;

/** A state registration that passes the checks of its state, not far from the drawn digits. */
export function sampleRegistration(uf: string, draw: (length: number) => string): string {
  const length = lengths[uf] ?? 9;
  const start = beginnings[uf] ?? "";
  let number = Number(start + draw(length).slice(start.length));
  const written = () => String(number % 10 ** length).padStart(length, "0");
  while (!isValidStateRegistration(uf, written())) number += STEP;
  return written();
}
