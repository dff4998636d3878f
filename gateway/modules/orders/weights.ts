/** The same goods weigh about the same, whoever puts them on the scale: no count misses what somebody types less. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";

/** From so many weighings on, so much less than colleagues is told, if it is so many times what chance would do. */
const [MANY, LESS, BY_CHANCE] = [20, 0.9, 4];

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

  add(name: string, line: PedidoProdutoJson): void {
    const [id, quantidade] = [productIdOf(line), line.quantidade];
    if (!name || !id || !/^kg$/i.test(line.un ?? "")) return;
    const colleagues = this.products.get(id) ?? new Map<string, number[]>();
    const kilos = colleagues.get(name) ?? [];
    kilos.push(Number(quantidade ?? 0));
    this.products.set(id, colleagues.set(name, kilos));
  }

  /** The product of which most is missing. */
  lines(context: Context): string[] {
    const found = [...this.products].flatMap(([id, colleagues]) => {
      const all = [...colleagues].filter(([, { length }]) => length >= MANY).map(weighedBy);
      const [least, next] = all.toSorted((a, b) => a.mean - b.mean);
      if (!next || least!.mean > LESS * next.mean) return [];
      const less = next.mean - least!.mean;
      if (less < BY_CHANCE * Math.sqrt(least!.doubt + next.doubt)) return [];
      const means = someOf(all.map(({ name, mean }) => `${name} ${quantityText(mean)} kg`));
      const product = context.records(ProdutoSchema).find(id)?.nome ?? "um produto";
      return [{ missing: less * colleagues.get(least!.name)!.length, line: `Peso médio de ${product}: ${means}` }];
    });
    return found
      .toSorted((a, b) => b.missing - a.missing)
      .slice(0, 1)
      .map(({ line }) => line);
  }
}
