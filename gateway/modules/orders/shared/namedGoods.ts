/** What somebody has named in free words: whoever packs the goods or does the work goes by them. */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../../core/context.ts";
import { unpunctuated } from "../../../core/filter.ts";

/** So many words of a sale are read for names, each of which has at most so many. */
const [MOST_WORDS, LONGEST_NAME] = [300, 10];

/** Every run of words in which a name can stand. */
function runsIn(text: string): string[] {
  const words = [...text.matchAll(/[\p{L}\d]+/gu)].slice(0, MOST_WORDS);
  return words.flatMap(({ index }, from) =>
    words.slice(from, from + LONGEST_NAME).map((last) => text.slice(index, last.index + last[0].length)),
  );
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
  ];
  return (text) => {
    const runs = new Set(runsIn(text).map(unpunctuated));
    return Math.max(
      0,
      ...named.flatMap((item) => (runs.has(unpunctuated(item.nome)) ? Number(item.valorUnitario) : [])),
    );
  };
}
