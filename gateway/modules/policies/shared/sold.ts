/** Sales by seller. Each line counts for whoever sold it or did its work, the rest for the sale's own seller. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { share, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { chargedOf } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { earnerOf, orders } from "../../orders/shared/orders.ts";
import { takenBack, type TakenBack } from "./returns.ts";

/**
 * An id of "" stands for no recorded seller, so such amounts share one entry instead of being
 * lost.
 */
export interface SellersPart {
  id: string;
  nome?: string;
  cents: Cents;
}

/**
 * Puts the whole total on the order's own seller, then moves each line's charge to whoever earned
 * it, so the amounts always add up to valorTotal. With a total of 100.00 and lines of 60.00 by
 * himself and 30.00 by a colleague, he ends with 7000 cents and the colleague with 3000; the 10.00
 * that no line covers stays with him.
 */
export function partsOf(order: PedidoJson): SellersPart[] {
  const { produtos = [], servicos = [], vendedor = {} } = order;
  const seller: SellersPart = {
    id: vendedor.id ?? "",
    nome: vendedor.nome,
    cents: toCents(order.valorTotal),
  };
  const parts = new Map([[seller.id, seller]]);
  // The loop pairs these with charged by position, so products followed by services must match the
  // order of chargedOf.
  const lines = [
    ...produtos.map((line) => ({ line, nome: line.vendedorNome })),
    ...servicos.map((line) => ({ line, nome: line.comissionadoId ? line.tecnicoNome : line.vendedorNome })),
  ];
  const charged = chargedOf(order);
  for (const [index, { line, nome }] of lines.entries()) {
    const id = earnerOf(order, line);
    // For the main seller's own lines this is the same object as seller, so the subtraction and
    // the addition cancel out.
    const own = parts.get(id) ?? { id, nome, cents: 0 };
    seller.cents -= charged[index]!;
    own.cents += charged[index]!;
    parts.set(id, own);
  }
  // A sole part stays even at zero, so an order without value still names its seller. Among
  // several parts, those at zero are dropped.
  return [...parts.values()].filter(({ cents }) => cents || parts.size === 1);
}

/** Splits a return between the sellers of its lines. */
export function partsBack({ cents, record: { produtos = [] }, sale = {} }: TakenBack): SellersPart[] {
  const parts = new Map<string, SellersPart>();
  const shares = share(
    cents,
    produtos.map(({ total }) => total ?? 0),
  );
  for (const [index, { vendaItemId }] of produtos.entries()) {
    // The seller comes from the sold line, then from the sale; a return without a sale ends under
    // the id "".
    const { vendedorId, vendedorNome } = sale.produtos?.find(({ id }) => id === vendaItemId) ?? {};
    const { id = "", nome } = vendedorId ? { id: vendedorId, nome: vendedorNome } : (sale.vendedor ?? {});
    const own = parts.get(id) ?? { id, nome, cents: 0 };
    parts.set(id, { ...own, cents: own.cents + shares[index]! });
  }
  return [...parts.values()];
}

export interface Sold {
  cents: Cents;
  /** Number of sales of which he is the main seller. */
  count: number;
}

interface SoldQuery {
  tipo: readonly string[];
  situacao: readonly string[];
  /** The date that counts. */
  day: "dataHoraFechamento" | "createdAt";
  from: string;
  to: string;
}

/**
 * Both ends are inclusive, so two periods that share a boundary both contain a record of that very
 * instant.
 */
export const within = (fieldName: string, { from, to }: { from: string; to: string }): FilterConditionJson[] => [
  { fieldName, operator: "GTE", value: from },
  { fieldName, operator: "LTE", value: to },
];

/** Closed sales of some types, minus returns in the same period; an exchange counts once. */
export function soldIn(
  context: Context,
  tipo: readonly string[],
  { from, to }: { from: string; to: string },
  returned: Iterable<TakenBack> = takenBack(context, from, to),
): Sold {
  const query = {
    match: { situacao: "FECHADO", tipo: [...tipo] },
    conditions: within("dataHoraFechamento", { from, to }),
  };
  const count = orders(context).count(query);
  // Without sales the sum is skipped and cents starts at 0; returns can then take it below zero,
  // while count ignores them.
  let cents = count && toCents(orders(context).sum("valorTotal", query));
  for (const back of returned) if (isBackFrom(back, tipo)) cents -= back.cents;
  return { cents, count };
}

/** Returns without a receipt count as those of orders. */
export const isBackFrom = ({ sale }: TakenBack, tipo: readonly string[]): boolean => tipo.includes(sale?.tipo ?? "ped");

/** Sales minus returns in a period, by seller. */
export function soldBySeller(context: Context, { tipo, situacao, day, from, to }: SoldQuery): Map<string, Sold> {
  const sold = new Map<string, Sold>();
  const add = (id: string, cents: Cents, count: number) => {
    const known = sold.get(id) ?? { cents: 0, count: 0 };
    sold.set(id, { cents: known.cents + cents, count: known.count + count });
  };
  // These are the members that partsOf reads itself; another one it came to need would have to be
  // listed here too.
  const found = orders(context).parts(["vendedor", "valorTotal", "produtos", "servicos"], {
    match: { situacao, tipo },
    conditions: within(day, { from, to }),
  });
  for (const order of found) {
    // Counts the sale once for its main seller, even if partsOf drops him for a zero amount.
    // Colleagues get cents but no count.
    add(order.vendedor?.id ?? "", 0, 1);
    for (const { id, cents } of partsOf(order)) add(id, cents, 0);
  }
  for (const returned of takenBack(context, from, to)) {
    // A return can bring in a seller without sales in the period, who then has a negative amount
    // and a count of 0.
    if (isBackFrom(returned, tipo)) for (const { id, cents } of partsBack(returned)) add(id, -cents, 0);
  }
  return sold;
}
