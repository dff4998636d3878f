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
