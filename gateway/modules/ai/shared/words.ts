/** Text functions of the built-in model: sentences, lists of words, and the lines of a document. */
import { readNumber } from "../../../../src/core/format/numbers.ts";
import { fold } from "../../../core/filter.ts";

export const sentence = (text: string): string => {
  const bare = text.trim().replace(/\s+/g, " ");
  return bare ? `${bare[0].toUpperCase()}${bare.slice(1)}${/[.!?…]$/.test(bare) ? "" : "."}` : "";
};

export const listOfWords = (words: string[]): string => new Intl.ListFormat("pt-BR").format(words);

/** Most characters of a line that is read as an item. */
const LONGEST_LINE = 500;

/** Collapses runs of blanks and cuts very long lines, on which the regular expressions here would take very long. */
export const tidyText = (text: string): string =>
  text
    .replace(/\s+/g, (run) => (run.includes("\n") ? "\n" : run.includes("\t") ? "\t" : " "))
    .split("\n")
    .map((line) => line.slice(0, LONGEST_LINE))
    .join("\n");

export interface DocumentLine {
  quantidade: number;
  nome: string;
  /** Price of one unit. */
  valor: number;
}

const numberOf = (text = ""): number => readNumber(text) ?? 0;

/** Reads lines such as "3 x café 32,90", "2 un Arroz 5kg R$ 28,00" or "café;3;32,90". */
export function readLines(text: string): DocumentLine[] {
  return tidyText(text)
    .split("\n")
    .flatMap((line) => {
      const bare = line.trim().replace(/^[-*•]\s*/, "");
      const table = bare
        .split(/[;\t|]/)
        .map((cell) => cell.trim())
        .filter(Boolean);
      if (table.length >= 3) {
        const numbers = table
          .filter((cell) => /^(R\$\s*)?[\d.]+(,\d+)?$/.test(cell))
          .map((cell) => numberOf(cell.replace(/^R\$\s*/, "")));
        const name = table.find((cell) => /\p{L}{2}/u.test(cell) && !/^R\$/.test(cell));
        return name && numbers.length >= 2 ? [{ nome: name, quantidade: numbers[0], valor: numbers[1] }] : [];
      }
      const [, quantity, name, price] =
        /^(\d+(?:[.,]\d+)?)\s*(?:x|un\.?|cx\.?|kg|pc\.?|pç\.?)?\s+(.*?)(?:\s+(?:a|por|=|@|R\$|-)?\s*(?:R\$\s*)?(\d[\d.]*,\d{2}))?$/i.exec(
          bare,
        ) ?? [];
      return name && /\p{L}{2}/u.test(name)
        ? [
            {
              quantidade: numberOf(quantity),
              nome: name.replace(/\s+(a|por|R\$|-|=|@)$/i, "").trim(),
              valor: numberOf(price),
            },
          ]
        : [];
    });
}

/** The singular of a word: "rede" for "redes", "limao" for "limões". Rare plurals keep the beginning of the singular. */
export const singular = (word: string): string =>
  word.length < 4
    ? word
    : fold(word)
        .replace(/(oes|aes|aos)$/, "ao")
        .replace(/([aeou])is$/, "$1l")
        .replace(/ns$/, "m")
        .replace(/([rz])es$/, "$1")
        .replace(/s$/, "");

/** The words of a text without articles, prepositions and the like. */
const wordsOf = (text: string): string[] =>
  (
    fold(text)
      .replace(/(\d)\s+(kg|g|ml|l|m|cm|mm|un)\b/g, "$1$2")
      .match(/[a-z\d]{2,}/g) ?? []
  )
    .filter((word) => !/^(de|do|da|dos|das|com|para|em|no|na|e)$/.test(word))
    .map((word) => singular(word).replace(/e$/, "").slice(0, 5));

/** Whether the name has each word of the text: "Mata Verde" may be "Mata Verde Hotelaria Ltda". */
export function hasWords(name: string, text: string): boolean {
  const words = new Set(wordsOf(name));
  return wordsOf(text).every((word) => words.has(word));
}

/**
 * Whether two names mean the same goods: their main word is the same, and no other word differs. A "caneca lua" is neither
 * an "almofada lua" nor a "caneca sol".
 */
export const isSameThing = (one: string, other: string): boolean =>
  wordsOf(one)[0] !== undefined &&
  wordsOf(one)[0] === wordsOf(other)[0] &&
  (hasWords(one, other) || hasWords(other, one));

/** The candidate that shares most words with the text, or nothing where none does. */
export function closest<Item>(text: string, items: Iterable<Item>, nameOf: (item: Item) => string): Item | undefined {
  const wanted = new Set(wordsOf(text));
  let best: Item | undefined;
  let most = 0;
  for (const item of items) {
    const words = new Set(wordsOf(nameOf(item)));
    const [head = ""] = words;
    const common = [...words].filter((word) => wanted.has(word)).length;
    // Prefer names that begin with the wanted word: "café torrado" is coffee, a "cesta de café" is not.
    const score = common && common / Math.sqrt(words.size * wanted.size) + (wanted.has(head) ? 0.25 : 0);
    if (score > most) [best, most] = [item, score];
  }
  return most >= 0.35 ? best : undefined;
}

/** Every program numbers its goods from 1 on: whether what has the code here may be what the other one calls so. */
export const mayBe = (nome: string | undefined, bearer: { nome?: string }): boolean =>
  !nome || closest(nome, [bearer], (one) => one.nome ?? "") !== undefined;

/** Cuts a text to a length, between two words. */
export const cutText = (text: string, most: number): string =>
  text.length > most ? `${text.slice(0, most - 1).replace(/\s+\S*$/, "")}…` : text;
