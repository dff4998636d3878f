/** Sentences written before, as both sides count them and the composer offers them. */
import type { PhraseJson } from "#schema/supportcenter/operator/operator_pb.js";
import { foldWords } from "../../../core/format/text.ts";

export interface PhraseMemory {
  minhas: PhraseJson[];
  equipe: PhraseJson[];
}

const LONGEST = 300;
const SHORTEST_QUERY = 3;

/** As phrases are compared: without case, accents and double blanks. */
export const phraseKey = (text: string): string => foldWords(text);

/** The list with one more use of the phrase; the most used first, and of equals the one used last. */
export function remember(phrases: PhraseJson[], sent: string): PhraseJson[] {
  const text = sent.trim();
  const chave = phraseKey(text);
  if (!chave || [...text].length > LONGEST) return phrases;
  const uses = (phrases.find((phrase) => phrase.chave === chave)?.uses ?? 0) + 1;
  const others = phrases.filter((phrase) => phrase.chave !== chave);
  const place = others.findIndex((phrase) => (phrase.uses ?? 0) <= uses);
  return others.toSpliced(place < 0 ? others.length : place, 0, { text, uses, chave });
}

export const rememberPhrase = (memory: PhraseMemory, sent: string): PhraseMemory => ({
  ...memory,
  minhas: remember(memory.minhas, sent),
});

interface PhraseSuggestion {
  chave: string;
  texto: string;
  usos: number;
  daEquipe: boolean;
}

/** How sentences go on that begin as the typed text does. */
export function suggestPhrases({ minhas, equipe }: PhraseMemory, typed: string, limit = 4): PhraseSuggestion[] {
  const begin = phraseKey(typed);
  if (begin.replaceAll(" ", "").length < SHORTEST_QUERY) return [];
  const found = new Map<string, PhraseSuggestion>();
  for (const [phrases, daEquipe] of [
    [minhas, false],
    [equipe, true],
  ] as const) {
    for (const { chave = "", text: texto = "", uses: usos = 0 } of phrases) {
      if (found.size >= limit) return [...found.values()];
      if (chave.startsWith(begin) && chave !== begin && !found.has(chave))
        found.set(chave, { chave, texto, usos, daEquipe });
    }
  }
  return [...found.values()];
}
