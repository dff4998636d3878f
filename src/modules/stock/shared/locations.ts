/** Which place holds goods of which nobody says where they lie, for client and gateway. */

/** Name of the default location. */
export const STANDARD = "PADRAO";

/** The default location cannot be renamed, because documents and production refer to it by name. */
export const isStandard = ({ nome = "" }: { nome?: string }): boolean => nome.toUpperCase() === STANDARD;

/** The default location, else the oldest one: a place that is added later takes over nothing from it. */
export const usualLocation = <Location extends { nome?: string; createdAt?: string }>(
  locations: readonly Location[],
): Location | undefined =>
  locations.find(isStandard) ?? locations.toSorted((a, b) => (a.createdAt ?? "").localeCompare(b.createdAt ?? ""))[0];
