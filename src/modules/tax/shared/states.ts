/** ICMS rates of the states, in percent: on sales within each, and from one to another. */

/** Without the addition that some states collect for their poverty fund. */
const internal: Record<string, number> = {
  AC: 19,
  AL: 19,
  AM: 20,
  AP: 18,
  BA: 20.5,
  CE: 20,
  DF: 20,
  ES: 17,
  GO: 19,
  MA: 23,
  MG: 18,
  MS: 17,
  MT: 17,
  PA: 19,
  PB: 20,
  PE: 20.5,
  PI: 22.5,
  PR: 19.5,
  RJ: 20,
  RN: 20,
  RO: 19.5,
  RR: 20,
  RS: 17,
  SC: 17,
  SE: 19,
  SP: 18,
  TO: 20,
};

export const ufs: readonly string[] = Object.keys(internal);

/** South and Southeast without Espírito Santo: what they sell to the other states is charged less there. */
const rich = new Set(["MG", "PR", "RJ", "RS", "SC", "SP"]);

/** Of foreign make, or with more than 40 % of foreign content; goods without a national like are left out. */
const imported = new Set(["1", "2", "3", "8"]);

export const isImported = (origem: string | undefined): boolean => imported.has(origem ?? "");

/** What a state charges on sales within it; 0 for a place abroad. */
export const internalRate = (uf: string): number => internal[uf] ?? 0;

/** The rate between two states, or the standard one within a single state. */
export function standardRate(from: string, to: string, origem?: string): number {
  if (from === to || !internal[to]) return internalRate(to);
  if (isImported(origem)) return 4;
  return rich.has(from) && !rich.has(to) ? 7 : 12;
}
