/** Understands customers' replies to questions of the system. For client and gateway. */
import { fold } from "../../../core/format/text.ts";

export const wordsIn = (text: string): string[] => fold(text).match(/[\p{L}\p{N}]+/gu) ?? [];

const stem = (word: string) => (word.length > 5 ? word.slice(0, -2) : word);
/** Compares words by their stem: "boleto" and "boletos" count as one. */
export const isSameWord = (said: string, wanted: string): boolean =>
  said === wanted || (wanted.length > 3 && said.startsWith(stem(wanted)));

const THANKS =
  /^(obrigad[oa]s?|obg|brigad[oa]|otim[oa]s?|excelente|perfeit[oa]s?|maravilhos[oa]s?|atencios[oa]s?|educad[oa]s?|simpatic[oa]s?|gentil|gentis|gostei|adorei|amei|parabens|valeu|abracos?|show|top|super|demais|ok)$/;
const GREETING =
  /^(muito|bem|bom|boa|dia|tarde|noite|atendimento|rapid[oa]s?|equipe|voces?|pel[oa]|[oae]|por|favor|foi|sao|de|oi|ola)$/;
/** Thanks, greetings and praise: nobody has to read them. */
export const isCourtesy = (word: string): boolean => [THANKS, GREETING].some((words) => words.test(fold(word)));

/** Whether the text only thanks or agrees, such as "Não, obrigada!" or "👍". A greeting by itself begins something. */
export function isThanks(text: string): boolean {
  if (text.includes("?")) return false;
  const said = wordsIn(text);
  if (!said.length)
    return /^[👍🙏👏👌🤝🙌❤💙💚💛💜🧡😊😍🥰🌹\s.!\p{Emoji_Modifier}\uFE0F]+$/u.test(text) && /\p{So}/u.test(text);
  const isPolite = (word: string, place: number) =>
    isCourtesy(word) || (word === "nao" && said[place + 1]?.startsWith("obrigad"));
  return said.every(isPolite) && said.some((word) => THANKS.test(word));
}

const DENIAL = /^(nao|nem|nunca|sem)$/;

/**
 * Whether the reply says one of the phrases: its words stand one after the other, and no "não" before them. `isAll`
 * tells that it says nothing else.
 */
export function respostaDiz(text: string, phrases: readonly string[]): { isAll: boolean } | undefined {
  const said = wordsIn(text);
  const covered = new Set<number>();
  for (const wanted of phrases.map(wordsIn).filter(({ length }) => length))
    for (let start = 0; start + wanted.length <= said.length; start++) {
      const fits = wanted.every((word, place) => isSameWord(said[start + place]!, word));
      if (fits && !DENIAL.test(said[start - 1] ?? "")) wanted.forEach((_, place) => covered.add(start + place));
    }
  if (!covered.size) return undefined;
  return { isAll: said.every((word, place) => covered.has(place) || isCourtesy(word)) };
}
