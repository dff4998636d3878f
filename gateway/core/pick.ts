/** These members of a record, also those that it lacks: written into another one, they empty them there. */
export const pick = <Source extends object>(source: Source, names: readonly (keyof Source)[]): Partial<Source> =>
  Object.fromEntries(names.map((name) => [name, source[name]])) as Partial<Source>;
