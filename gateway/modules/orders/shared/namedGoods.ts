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

/** What is said before goods that somebody is to get: "Entregar também 1 moedor elétrico". */
const GIVES = /^(\d{1,2}|uma?|un|tambem|mais|entreg\w*|lev(ar?|e)|mand(ar?|e)|envi\w*|inclu\w*|separ\w*)$/;
/** So many words after it may be the name. */
const WINDOW = 6;
const SHORTEST_WORD = 4;
const MOST_WANTED = 100;

/**
 * What the dearest goods cost that a text says to hand over, as people call them: by the first word of their name, and some of the
 * others. If several are called so, the cheapest is meant.
 */
export function priceToHandOver(context: Context, text: string): number {
  const words = fold(text).match(/[a-z\d]+/g) ?? [];
  const wanted = new Map<string, Set<string>>();
  words.forEach((word, place) => {
    if (!GIVES.test(word)) return;
    for (let at = place + 1; at <= place + WINDOW && at < words.length; at++)
      if (words[at]!.length >= SHORTEST_WORD && !GIVES.test(words[at]!))
        wanted.set(words[at]!, new Set([...(wanted.get(words[at]!) ?? []), ...words.slice(at + 1, at + WINDOW)]));
  });
  if (!wanted.size) return 0;
  const found = new Map<string, { same: number; price: number }>();
  const orConditions = [...wanted.keys()]
    .slice(0, MOST_WANTED)
    .map((value) => ({ fieldName: "nome", operator: "CONTAINS" as const, value }));
  for (const { nome, valorUnitario } of context
    .records(ProdutoSchema)
    .list({ match: { situacao: "ATIVO" }, orConditions })) {
    const [first = "", ...others] = fold(nome ?? "").match(/[a-z\d]+/g) ?? [];
    const beside = wanted.get(first);
    if (!beside) continue;
    const same = others.filter((other) => [...beside].some((word) => word.length > 1 && other.startsWith(word))).length;
    const [known, price] = [found.get(first), Number(valorUnitario ?? 0)];
    if (!known || same > known.same || (same === known.same && price < known.price)) found.set(first, { same, price });
  }
  return Math.max(0, ...[...found.values()].map(({ price }) => price));
}
