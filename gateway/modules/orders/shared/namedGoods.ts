/** What somebody has named in free words: whoever packs the goods or does the work goes by them. */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../../core/context.ts";
import { fold, unpunctuated } from "../../../core/filter.ts";

/** So much of a sale's texts is read for names, each of which has at most so many words. */
const [MOST_TEXT, MOST_WORDS, LONGEST_NAME] = [5000, 300, 10];

/** Every run of words in which a name can stand. */
function runsIn(all: string): string[] {
  const text = all.slice(0, MOST_TEXT);
  const words = [...text.matchAll(/[\p{L}\d]+/gu)].slice(0, MOST_WORDS);
  return words.flatMap(({ index }, from) =>
    words.slice(from, from + LONGEST_NAME).map((last) => text.slice(index, last.index + last[0].length)),
  );
}

/** Whether names stand in a text as whole words, with or without a sign between these. */
function standsIn(text: string): (name: string) => boolean {
  const words = fold(text.slice(0, MOST_TEXT)).match(/[a-z\d]+/g) ?? [];
  const ends = new Set([0]);
  let length = 0;
  for (const word of words) ends.add((length += word.length));
  const joined = words.join("");
  return (name) => {
    for (let at = joined.indexOf(name); at >= 0; at = joined.indexOf(name, at + 1))
      if (ends.has(at) && ends.has(at + name.length)) return true;
    return false;
  };
}

/** Answers for each of the texts what the dearest item costs whose name stands in it; 0 if none does. */
export function pricesNamedIn(
  context: Context,
  texts: readonly string[],
  withServices = false,
): (text: string) => number {
  const nome = [...new Set(runsIn(texts.filter(Boolean).join("; ")))];
  if (!nome.length) return () => 0;
  const named = [
    ...context.records(ProdutoSchema).list({ match: { situacao: "ATIVO", nome } }),
    ...(withServices ? context.records(ServicoSchema).list() : []),
  ].flatMap((item) => {
    const name = unpunctuated(item.nome);
    return name ? [{ name, price: Number(item.valorUnitario) }] : [];
  });
  return (text) => {
    const isNamed = standsIn(named.length ? text : "");
    return Math.max(0, ...named.flatMap(({ name, price }) => (isNamed(name) ? price : [])));
  };
}

/** Where or when something is done, and what is a part of others: "Entregar na mesa da recepção", "Enviar foto do portão". */
const PLACE = String.raw`(?:n[ao]s?|numa?|(?:cima|lado|frente|perto|dentro|atrás|baixo|fotos?) d[ao]s?)`;
const ELSEWHERE = new RegExp(
  String.raw`(?<!\p{L})(?:${PLACE} (?:(?:dia|hora|porta) d[ao]s? )?(?!entreg)\p{L}+|\p{L}+ velh[ao]s?)`,
  "giu",
);
/** Without goods that nobody is to get by it. */
export const withoutPlaces = (text: string): string => text.replace(ELSEWHERE, "…");

/** What is said beside goods that somebody is to get: "Entregar também 1 moedor elétrico", "+ moedor", "moedor vai junto". */
const GIVES = /^(tambem|mais|junt\w*|brinde|entreg\w*|lev(ar?|e)|mand(ar?|e)|envi\w*|inclu\w*|separ\w*)$/;
/** Larger numbers are days and houses. */
const [COUNTS, SOON] = [/^(1?\dx?|uma?|un)$/, 3];
/** So many words around it may be the name, also cut short. */
const WINDOW = 6;
const SHORTEST_WORD = 4;
const MOST_WANTED = 100;

const wordsOf = (text = ""): string[] => fold(text.replaceAll("+", " mais ")).match(/[a-z\d]+/g) ?? [];

/**
 * What the dearest goods cost that a text says to hand over, as people call them: by the first word of their name, and some of the
 * others. If several are called so, the cheapest is meant.
 */
export function priceToHandOver(context: Context, text: string): number {
  const words = wordsOf(text);
  const near = new Set<number>();
  words.forEach((word, place) => {
    if (GIVES.test(word)) for (let at = place - WINDOW; at <= place + WINDOW; at++) near.add(at);
    else if (COUNTS.test(word)) for (let at = place + 1; at <= place + SOON; at++) near.add(at);
  });
  const said = [...new Set(words.filter((word, place) => near.has(place) && !GIVES.test(word)))];
  const wanted = said.filter((word) => word.length >= SHORTEST_WORD).slice(0, MOST_WANTED);
  if (!wanted.length) return 0;
  const orConditions = wanted.map((value) => ({ fieldName: "nome", operator: "CONTAINS" as const, value }));
  const found = new Map<string, { same: number; price: number }>();
  for (const { nome, valorUnitario } of context
    .records(ProdutoSchema)
    .parts(["nome", "valorUnitario"], { match: { situacao: "ATIVO" }, orConditions })) {
    const [first = "", ...others] = wordsOf(nome);
    const name = wanted.find((word) => first.startsWith(word));
    if (!name) continue;
    const same = others.filter((other) => said.some((word) => word.length > 1 && other.startsWith(word))).length;
    const [known, price] = [found.get(name), Number(valorUnitario ?? 0)];
    if (!known || same > known.same || (same === known.same && price < known.price)) found.set(name, { same, price });
  }
  return Math.max(0, ...[...found.values()].map(({ price }) => price));
}
