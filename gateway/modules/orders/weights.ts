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

interface Weighing {
  name: string;
  hour: string;
  kilos: number;
}

const meanOf = (all: readonly number[]): number => all.reduce((sum, one) => sum + one, 0) / all.length;
const kilosOf = (all: readonly Weighing[]): number[] => all.map(({ kilos }) => kilos);

/** Who eats much comes at certain hours, and has his colleague there: each weighing counts against the others of its hour. */
function comparable(all: readonly Weighing[]): [name: string, kilos: number[]][] {
  const usual = meanOf(kilosOf(all));
  const shared = [...Map.groupBy(all, ({ hour }) => hour).values()].filter(
    (same) => new Set(same.map(({ name }) => name)).size > 1,
  );
  const even = shared.flatMap((same) => {
    const mean = meanOf(kilosOf(same));
    return same.map((one) => ({ ...one, kilos: (one.kilos * usual) / mean }));
  });
  return Array.from(
    Map.groupBy(even, ({ name }) => name),
    ([name, own]) => [name, kilosOf(own)],
  );
}

function weighedBy([name, kilos]: [string, number[]]): Weighed {
  const mean = meanOf(kilos);
  return { name, mean, doubt: kilos.reduce((sum, one) => sum + (one - mean) ** 2, 0) / kilos.length ** 2 };
}

export class Weights {
  private readonly products = new Map<string, Weighing[]>();

  add(name: string, { un = "", quantidade, ...line }: PedidoProdutoJson, moment: string): void {
    const [id, kilos] = [productIdOf(line), Number(quantidade ?? 0)];
    if (!name || !id || kilos <= 0 || !/^kg$/i.test(un)) return;
    const known = this.products.get(id) ?? [];
    known.push({ name, hour: moment.slice(0, 13), kilos });
    this.products.set(id, known);
  }

  /** The product of which most is missing. */
  lines(context: Context): string[] {
    const found = [...this.products].flatMap(([id, weighings]) => {
      const colleagues = comparable(weighings).filter(([, { length }]) => length >= MANY);
      const all = colleagues.map(weighedBy).toSorted((a, b) => a.mean - b.mean);
      const [least, next] = all;
      if (!next || least!.mean > LESS * next.mean) return [];
      const less = next.mean - least!.mean;
      if (less < BY_CHANCE * Math.sqrt(least!.doubt + next.doubt)) return [];
      const means = someOf(all.map(({ name, mean }) => `${name} ${quantityText(mean)} kg`));
      const product = context.records(ProdutoSchema).find(id)?.nome ?? "um produto";
      const times = weighings.filter(({ name }) => name === least!.name).length;
      return [{ missing: less * times, line: `Peso médio de ${product} nas mesmas horas: ${means}` }];
    });
    return found
      .toSorted((a, b) => b.missing - a.missing)
      .slice(0, 1)
      .map(({ line }) => line);
  }
}
