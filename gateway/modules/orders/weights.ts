/** The same goods weigh about the same, whoever puts them on the scale: no count misses what somebody types less. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { someOf } from "../../core/dayNotices.ts";

/** From so many weighings on, so much less than colleagues is told, if it is so many times what chance would do. */
const [MANY, LESS, BY_CHANCE] = [20, 0.8, 4];

interface Weighed {
  name: string;
  mean: number;
  /** The square of how far the mean may be off by chance. */
  doubt: number;
}

function weighedBy([name, kilos]: [string, number[]]): Weighed {
  const mean = kilos.reduce((sum, one) => sum + one, 0) / kilos.length;
  return { name, mean, doubt: kilos.reduce((sum, one) => sum + (one - mean) ** 2, 0) / kilos.length ** 2 };
}

export class Weights {
  private readonly products = new Map<string, Map<string, number[]>>();

  add(name: string, { nome = "", un = "", quantidade }: PedidoProdutoJson): void {
    if (!name || !/^kg$/i.test(un)) return;
    const colleagues = this.products.get(nome) ?? new Map<string, number[]>();
    const kilos = colleagues.get(name) ?? [];
    kilos.push(Number(quantidade ?? 0));
    this.products.set(nome, colleagues.set(name, kilos));
  }

  lines(): string[] {
    return [...this.products].flatMap(([product, colleagues]) => {
      const all = [...colleagues].filter(([, { length }]) => length >= MANY).map(weighedBy);
      const [least, next] = all.toSorted((a, b) => a.mean - b.mean);
      if (!next || least!.mean > LESS * next.mean) return [];
      if (next.mean - least!.mean < BY_CHANCE * Math.sqrt(least!.doubt + next.doubt)) return [];
      return `Peso médio de ${product}: ${someOf(all.map(({ name, mean }) => `${name} ${quantityText(mean)} kg`))}`;
    });
  }
}
