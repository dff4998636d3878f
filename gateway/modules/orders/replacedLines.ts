/**
 * An item that leaves a colleague's lines, and what somebody then enters as his own: the commission changes hands, though no line
 * does. The document remembers what was taken off, since both may be steps apart.
 */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, lineTotal, proportion, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { staffIdsOf } from "../people/shared/sellers.ts";
import { goalsNow } from "../people/shared/goalSellers.ts";
import { earnerOf } from "./shared/orders.ts";
import { isOfOthers } from "./shared/seenTotals.ts";

type Line = PedidoProdutoJson | PedidoServicoJson;

export const linesOf = ({ produtos = [], servicos = [] }: PedidoJson): Line[] => [...produtos, ...servicos];

/** Stands for the seller of lines that have none. */
export const NOBODY = "nobody";

const worthOf = (line: Line | undefined): Cents => lineTotal(line?.valorUnitario, line?.quantidade);

/** Whether somebody gains by a line: a commission, or a step towards his goal. */
export function gains(context: Context): (line: Line, earner: string) => boolean {
  const isForGoal = goalsNow(context);
  return (line, earner) => Boolean(Number(line.comissaoValor ?? 0)) || isForGoal(earner);
}

type Worths = ReadonlyMap<string, Cents>;

/** By how much the lines of each earner are worth more than the same lines before. */
function growth(context: Context, order: PedidoJson, before: PedidoJson): Worths {
  const isGain = gains(context);
  const known = new Map(linesOf(before).map((line) => [line.id, line]));
  const grown = new Map<string, Cents>();
  for (const line of linesOf(order)) {
    const more = worthOf(line) - worthOf(known.get(line.id));
    const earner = earnerOf(order, line);
    if (more > 0 && (earner ? isGain(line, earner) : isOfOthers(context, order)))
      grown.set(earner || NOBODY, (grown.get(earner || NOBODY) ?? 0) + more);
  }
  return grown;
}

interface Replaced {
  /** What was taken off each seller's lines so far. */
  off: Record<string, number>;
  /** What the user earns from now on in place of each of them, and with sales of how much. */
  taken: { earner: string; commission: Cents; sold: Cents }[];
}

/** Nothing if nobody has lost a line to the user. */
export function replacedIn(context: Context, order: PedidoJson, before: PedidoJson): Replaced | undefined {
  const was: Worths = new Map(
    Object.entries(before.totalVisto?.tirado ?? {}).map(([earner, amount]) => [earner, toCents(amount)]),
  );
  const losses = growth(context, before, order);
  if (!losses.size && !was.size) return undefined;
  const own = staffIdsOf(context, context.user);
  // Who earns nothing here takes things off because the customer wants it.
  if (!own.length) return undefined;

  const off = new Map(was);
  for (const [earner, less] of losses) if (!own.includes(earner)) off.set(earner, (off.get(earner) ?? 0) + less);
  // It is theirs again.
  for (const [earner, more] of growth(context, order, before))
    if (off.has(earner)) off.set(earner, Math.max(0, off.get(earner)! - more));

  const ownLines = (one: PedidoJson) => linesOf(one).filter((line) => own.includes(earnerOf(one, line)));
  const total = (one: PedidoJson) => ownLines(one).reduce((sum, line) => sum + worthOf(line), 0);
  const [now, earlier] = [inPlaceOf(off, total(order)), inPlaceOf(was, total(before))];
  const earned = ownLines(order).reduce((sum, { comissaoValor }) => sum + toCents(comissaoValor), 0);
  const isForGoal = goalsNow(context);
  const taken = [...now].flatMap(([earner, amount]) => {
    const sold = amount - (earlier.get(earner) ?? 0);
    const commission = proportion(earned, sold, total(order));
    return commission > 0 || (sold > 0 && own.some(isForGoal)) ? [{ earner, commission, sold }] : [];
  });
  return { off: Object.fromEntries([...off].map(([earner, amount]) => [earner, fromCents(amount)])), taken };
}

/** How much of what each one lost is made up for by so much of the user's own. */
function inPlaceOf(off: Worths, own: Cents): Worths {
  let rest = own;
  return new Map(
    [...off].map(([earner, amount]) => {
      const part = Math.min(rest, amount);
      rest -= part;
      return [earner, part];
    }),
  );
}
