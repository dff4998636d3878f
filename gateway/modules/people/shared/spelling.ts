/** Letters that are heard alike, or not at all: whoever takes down a name at the counter mixes them up. */
const ALIKE: readonly [RegExp, string][] = [
  [/ph/g, "f"],
  [/ck|[kq]u?(?=[ei])|[kq]/g, "c"],
  [/h/g, ""],
  [/y/g, "i"],
  [/w/g, "v"],
  [/z/g, "s"],
  [/gi(?=[aou])|g(?=[ei])/g, "j"],
  [/(?<=\p{L})c(?=t)/gu, ""],
  [/(\p{L})\1+/gu, "$1"],
];

/** What a folded name sounds like: "rejane" and "regiane" are one, as are "tiago" and "thiago". */
export const soundOf = (name: string): string =>
  ALIKE.reduce((sound, [letters, heard]) => sound.replace(letters, heard), name);
