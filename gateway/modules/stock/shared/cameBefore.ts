/** Goods that lay in stock before their supplier's note was accepted, and enter it no second time, whoever had entered them. */
import { isDeepStrictEqual } from "node:util";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema, type BatchInfoJson } from "#schema/produto/produto_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { round } from "../../../../src/core/money/money.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { productsNow, type StockDocument, type StockLine } from "./moveStock.ts";

/** Quantities by product, from which others are subtracted. */
export class Amounts extends Map<string, number> {
  add(id: string, quantity: number): void {
    this.set(id, round((this.get(id) ?? 0) + quantity, 6));
  }

  /** Subtracts up to the available quantity; answers how much it was. */
  take(id: string, quantity: number): number {
    const taken = Math.max(0, Math.min(this.get(id) ?? 0, quantity));
    this.add(id, -taken);
    return taken;
  }
}

export function amountsOf(lines: readonly StockLine[]): Amounts {
  const amounts = new Amounts();
  for (const line of lines) amounts.add(productIdOf(line), line.quantidade);
  return amounts;
}

const parentIdOf = (context: Context, id: string) => context.records(ProdutoSchema).find(id)?.variation?.parentId;

/**
 * Takes goods from other variations of the product: people count sizes and colours, while many suppliers write one line for all. Answers which, and
 * how much of each.
 */
export function takeVariations(context: Context, amounts: Amounts, id: string, quantity: number): [string, number][] {
  const parentId = quantity > 0 && parentIdOf(context, id);
  if (!parentId) return [];
  let left = quantity;
  return [...amounts.keys()].flatMap((other): [string, number][] => {
    const taken = parentIdOf(context, other) === parentId ? amounts.take(other, left) : 0;
    left = round(left - taken, 6);
    return taken ? [[other, taken]] : [];
  });
}

/** What goods are called in a note: a line that is the only one of its product stands for all variations. */
export function namedIn(context: Context, lines: readonly StockLine[]): (id: string) => string {
  const named = Map.groupBy(new Set(lines.map(productIdOf)), (id) => parentIdOf(context, id));
  return (id) => {
    const parentId = parentIdOf(context, id);
    return (parentId && named.get(parentId)?.length === 1 && parentId) || id;
  };
}

export interface Came {
  productId: string;
  quantity: number;
  batch?: BatchInfoJson;
  /** Whether another note has brought a part of them. The rest is meant only by one that brings no more. */
  isRest?: boolean;
}

/**
 * What a line has brought, as a note calls it: goods that were entered as a wrong product, and put right since, come with the note of the right one.
 */
export function asNoted<One extends Came>(
  context: Context,
  lines: readonly StockLine[],
  came: One,
  document: Pick<StockDocument, "origem" | "origemId">,
  lineId: string,
): One[] {
  const wanted = amountsOf(lines);
  let { quantity } = came;
  const others = [...productsNow(context, document, lineId)].flatMap(([productId, moved]) => {
    const part = Math.min(moved, quantity);
    if (productId === came.productId || part <= 0 || !wanted.get(productId)) return [];
    quantity = round(quantity - part, 6);
    return { ...came, productId, quantity: part };
  });
  return [{ ...came, quantity }, ...others];
}

export interface Delivery {
  createdAt?: string;
  goods: readonly Came[];
}

/** What goods have cost that came with these notes, each of which may have a price of its own. */
export function costWith(notes: readonly { quantity?: number; cost?: number }[]): number | undefined {
  const known = notes.filter(({ cost }) => cost);
  const quantity = known.reduce((total, one) => total + one.quantity!, 0);
  return quantity ? round(known.reduce((total, one) => total + one.quantity! * one.cost!, 0) / quantity, 6) : undefined;
}

/** How many days after its goods a note is still expected: those of a month may be issued in the first days of the next one. */
const DAYS_BACK = 40;
export const whenExpected = (): string => startOf(addDays(today(), -DAYS_BACK));

/** Whether a document names the note's supplier. */
export const isFrom = ({ id, cpfCnpj }: NfePessoaJson, other: Pick<NfePessoaJson, "id" | "cpfCnpj"> = {}): boolean =>
  Boolean((id && id === other.id) || (onlyCpfCnpj(cpfCnpj) && onlyCpfCnpj(cpfCnpj) === onlyCpfCnpj(other.cpfCnpj)));

/** The deliveries of a note's supplier without what went back to him by hand-written exits. Those next to its issue come first. */
export function stillThere<One extends Delivery>(
  context: Context,
  { pessoa: supplier = {}, dataHoraEmissao }: NfeJson,
  deliveries: readonly One[],
): One[] {
  if (!deliveries.length) return [];
  const ordered = deliveries
    .map((delivery) => ({ ...delivery, goods: delivery.goods.map((one) => ({ ...one })) }))
    .toSorted((a, b) => b.createdAt!.localeCompare(a.createdAt!));
  const exits = context.records(StockMovementSchema).list({
    match: { situacao: "FINALIZADA", type: "OUTPUT" },
    conditions: [{ fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: whenExpected() }],
    orderBy: [{ fieldName: "createdAt" }],
    limit: 0,
  });
  for (const { createdAt = "", produtos = [] } of exits.filter(({ pessoa }) => isFrom(supplier, pessoa))) {
    const back = new Amounts();
    for (const item of produtos) back.add(productIdOf(item), item.quantidade!);
    for (const one of ordered.filter((delivery) => delivery.createdAt! < createdAt).flatMap(({ goods }) => goods))
      one.quantity = round(one.quantity - back.take(one.productId, one.quantity), 6);
  }
  const issued = dataHoraEmissao ? Date.parse(dataHoraEmissao) : Date.now();
  const distance = ({ createdAt }: One) => Math.abs(Date.parse(createdAt!) - issued);
  return ordered.toSorted((a, b) => distance(a) - distance(b));
}

/**
 * Chooses the deliveries that a note means, of which the likeliest are handed in first. Those with its very goods and quantities are preferred.
 * Some of their goods may have gone back before it was issued. `names` are for the question: also of others that brought the same.
 */
export function meantBy<One extends Delivery & { name: string }>(
  context: Context,
  lines: readonly StockLine[],
  deliveries: readonly One[],
): { meant: One[]; names: string; areMany: boolean } {
  const nameOf = namedIn(context, lines);
  const listed = new Set(lines.map(productIdOf));
  const open = new Amounts();
  for (const line of lines) if (line.quantidade > 0) open.add(nameOf(productIdOf(line)), line.quantidade);
  const known = deliveries.flatMap((delivery) => {
    const goods = delivery.goods.filter(({ productId, quantity, isRest }) => {
      const asked = open.get(nameOf(productId));
      return asked && quantity > 0 && (!isRest || asked <= quantity);
    });
    const own = new Amounts();
    for (const { productId, quantity } of goods) own.add(nameOf(productId), quantity);
    const isSame = goods.every(({ productId }) => listed.has(productId));
    const isWhole = [...own].every(([name, quantity]) => open.get(name) === quantity);
    // What nobody has named a note for is likelier than what another one has left.
    const isWithout = !goods.some(({ isRest }) => isRest);
    const rank = 4 * Number(isSame) + 2 * Number(isWhole) + Number(isWithout);
    return own.size ? { delivery: { ...delivery, goods }, own: [...own], rank } : [];
  });
  const meant = known
    .toSorted((a, b) => b.rank - a.rank)
    .filter(({ own }, index) => {
      const fits = own.some(([name, quantity]) => open.get(name)! >= quantity) && own.every(([name]) => open.get(name));
      if (index && !fits) return false;
      for (const [name, quantity] of own) open.take(name, quantity);
      return true;
    });
  const others = known.filter(
    (one) =>
      !meant.includes(one) &&
      meant.some(({ own, rank }) => rank === one.rank && isDeepStrictEqual(new Map(own), new Map(one.own))),
  );
  const [all, alike] = [meant, others].map((some) => [...new Set(some.map(({ delivery }) => delivery.name))]);
  const list = (type: Intl.ListFormatType, names: readonly string[]) =>
    new Intl.ListFormat("pt-BR", { type }).format(names);
  const more = alike!.filter((name) => !all!.includes(name));
  return {
    meant: meant.map(({ delivery }) => delivery),
    names: list("disjunction", [list("conjunction", all!), ...more]),
    areMany: all!.length > 1,
  };
}

/** Divides a note's stock entries into what was there, as which product, and the rest. The same batch counts first, then the same product. */
export function divide(
  context: Context,
  lines: readonly StockLine[],
  came: readonly Came[],
): { there: StockLine[]; rest: StockLine[] } {
  const arrived = new Amounts();
  /** Quantities by product and batch. */
  const inBatches = new Amounts();
  const batchKey = (id: string, batch?: BatchInfoJson) => `${id} ${batch?.batchNumber?.toLowerCase() ?? ""}`;
  for (const { productId, quantity, batch } of came) {
    arrived.add(productId, quantity);
    if (batch) inBatches.add(batchKey(productId, batch), quantity);
  }
  const ofBatch = lines.map((line) =>
    arrived.take(productIdOf(line), inBatches.take(batchKey(productIdOf(line), line.batch), line.quantidade)),
  );
  const taken = lines.map((line, index) =>
    round(ofBatch[index]! + arrived.take(productIdOf(line), line.quantidade - ofBatch[index]!), 6),
  );
  const others = lines.map((line, index) =>
    takeVariations(context, arrived, productIdOf(line), round(line.quantidade - taken[index]!, 6)),
  );
  const there = lines.map((line, index) => [
    { ...line, quantidade: taken[index]! },
    ...others[index]!.map(([variationProductId, quantidade]) => ({ ...line, variationProductId, quantidade })),
  ]);
  return {
    there: there.flat().filter(({ quantidade }) => quantidade > 0),
    rest: lines.map((line, index) => ({
      ...line,
      quantidade: round(
        there[index]!.reduce((left, one) => left - one.quantidade, line.quantidade),
        6,
      ),
    })),
  };
}
