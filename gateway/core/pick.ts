/** Copies the named members of a record. Missing ones are copied as undefined, and so clear those of another record. */
export const pick = <Source extends object, Name extends keyof Source>(
  source: Source,
  names: readonly Name[],
): Pick<Source, Name> => Object.fromEntries(names.map((name) => [name, source[name]])) as Pick<Source, Name>;

/** The records, each of them once. */
export const eachOnce = <Item extends { id?: string }>(records: readonly Item[]): Item[] => [
  ...new Map(records.map((record) => [record.id, record])).values(),
];
