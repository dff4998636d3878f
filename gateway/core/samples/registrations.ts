import { isValidStateRegistration, registrationLength } from "../../../src/core/brazil/stateRegistration.ts";

/** Fixed first digits of the registrations of some states. */
const beginnings: Record<string, string> = {
  AC: "01",
  AL: "24",
  AP: "03",
  DF: "07",
  GO: "10",
  MA: "12",
  MS: "28",
  PA: "15",
  RN: "20",
  RR: "24",
};

/** Step between attempts: São Paulo has a check digit in the middle, which steps of one would seldom match. */
const STEP = 997;

/** A state registration that passes the checks of its state, not far from the drawn digits. */
export function sampleRegistration(uf: string, draw: (length: number) => string): string {
  const length = registrationLength(uf);
  const start = beginnings[uf] ?? "";
  const free = length - start.length;
  let number = Number(draw(length).slice(start.length));
  const written = () => start + String(number % 10 ** free).padStart(free, "0");
  while (!isValidStateRegistration(uf, written())) number += STEP;
  return written();
}
