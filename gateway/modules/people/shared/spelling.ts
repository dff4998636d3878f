import { foldWords } from "../../../../src/core/format/text.ts";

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

const wordsOf = (name: string): string[] => foldWords(name).match(/[\p{L}\p{N}]+/gu) ?? [];

/** "Laticínio Serra" and "Laticinio Serra Ltda". */
export function isLongerOrShorter(name = "", otherName = ""): boolean {
  const [one, other] = [wordsOf(name), wordsOf(otherName)];
  return one.every((word) => other.includes(word)) || other.every((word) => one.includes(word));
}

/** The same first name, however it is spelt, or a longer or shorter form. */
export const isSameName = (name = "", otherName = ""): boolean =>
  soundOf(wordsOf(name)[0] ?? "") === soundOf(wordsOf(otherName)[0] ?? "") || isLongerOrShorter(name, otherName);
