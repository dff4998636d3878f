/**
 * An item that leaves a colleague's lines, and what somebody then enters as his own: the commission changes hands, though no line
 * does. The document remembers what was taken off, since both may be steps apart.
 */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addCents, fromCents, lineTotal, proportion, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { staffIdsOf } from "../people/shared/sellers.ts";
import { goalsNow } from "../people/shared/goalSellers.ts";
import { earnerOf, orders, personOf } from "./shared/orders.ts";
import { isOfOthers } from "./shared/seenTotals.ts";

export type Line = PedidoProdutoJson | PedidoServicoJson;

export const linesOf = ({ produtos = [], servicos = [] }: PedidoJson): Line[] => [...produtos, ...servicos];

/** Stands for the seller of lines that have none. */
const NOBODY = "nobody";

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

/** What somebody earns from now on in place of somebody else, and with sales of how much. */
export interface Gain {
  earner: string;
  /** Empty if nobody had earned with it. */
  former: string;
  commission: Cents;
  sold: Cents;
}

/** Who earns with these lines what somebody else had earned, or nobody, with sales of so much. */
function gainsBy(
  context: Context,
  order: PedidoJson,
  lines: readonly Line[],
  { former, sold }: Pick<Gain, "former" | "sold">,
): Gain[] {
  const isForGoal = goalsNow(context);
  const others = lines.filter((line) => ![former, ""].includes(earnerOf(order, line)));
  const whole = others.reduce((sum, line) => sum + worthOf(line), 0);
  return [...Map.groupBy(others, (line) => earnerOf(order, line))].flatMap(([earner, own]) => {
    const total = (centsOf: (line: Line) => Cents) => own.reduce((sum, line) => sum + centsOf(line), 0);
    const commission = proportion(
      total(({ comissaoValor }) => toCents(comissaoValor)),
      sold,
      whole,
    );
    const part = proportion(total(worthOf), sold, whole);
    return commission > 0 || (part > 0 && isForGoal(earner)) ? [{ earner, former, commission, sold: part }] : [];
  });
}

interface Replaced {
  /** What was taken off each seller's lines so far. */
  off: Record<string, number>;
  taken: Gain[];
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

  // What he has entered for a colleague counts as well: two could do it for each other.
  const lines = (one: PedidoJson) =>
    linesOf(one).filter((line) => own.includes(earnerOf(one, line)) || line.userId === context.user.id);
  const total = (one: PedidoJson) => lines(one).reduce((sum, line) => sum + worthOf(line), 0);
  const [now, earlier] = [inPlaceOf(off, total(order)), inPlaceOf(was, total(before))];
  const taken = [...now].flatMap(([earner, amount]) =>
    gainsBy(context, order, lines(order), {
      former: earner === NOBODY ? "" : earner,
      sold: amount - (earlier.get(earner) ?? 0),
    }),
  );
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

interface Exchanged {
  /** The sale whose goods came back. */
  sale: PedidoJson;
  taken: Gain[];
}

/** What letters for returned goods have paid takes the place of the sales from which these came. */
export function exchangedIn(context: Context, order: PedidoJson): Exchanged[] {
  return (order.pagamentos ?? []).filter(isEffective).flatMap((payment) => {
    const letter = context.records(CartaCreditoSchema).find(payment.cartaCreditoId ?? "");
    const { vendaId = "", produtos = [] } = context.records(DevolucaoSchema).find(letter?.origemId ?? "") ?? {};
    const sale = orders(context).find(vendaId);
    if (!sale) return [];
    const returned = new Map(produtos.map(({ vendaItemId, total }) => [vendaItemId, toCents(total)]));
    const whole = addCents(returned.values());
    const taken = [...Map.groupBy(linesOf(sale), (line) => earnerOf(sale, line))].flatMap(([former, lines]) => {
      const part = lines.reduce((sum, { id }) => sum + (returned.get(id) ?? 0), 0);
      const sold = proportion(keptCents(order, payment), part, whole);
      return sold ? gainsBy(context, order, linesOf(order), { former, sold }) : [];
    });
    return [{ sale, taken }];
  });
}

/**
 * Who has sold the goods that came back has also sold what their letter pays, where nobody else is named: whoever exchanges a tin for another flavour
 * thinks of no seller, who would lose his commission with the return. What is bought beside it stays as it is.
 */
export function withFormerSellers(
  context: Context,
  order: PedidoJson,
  payments: readonly PedidoPagamentoJson[],
): PedidoJson {
  if (order.vendedor?.id) return order;
  return payments.reduce((result, { cartaCreditoId = "", valorPago }) => {
    const letter = cartaCreditoId ? context.records(CartaCreditoSchema).find(cartaCreditoId) : undefined;
    const { vendaId = "", produtos: returned = [] } =
      context.records(DevolucaoSchema).find(letter?.origemId ?? "") ?? {};
    const sale = orders(context).find(vendaId);
    if (!sale) return result;
    const lines = linesOf(sale).filter(({ id }) => returned.some(({ vendaItemId }) => vendaItemId === id));
    const [former, ...others] = new Set(lines.map((line) => earnerOf(sale, line)));
    const seller = others.length ? undefined : personOf(context, former);
    if (!seller) return result;
    let left = toCents(valorPago);
    const produtos = result.produtos?.map((line) => {
      const worth = toCents(line.valorTotal);
      if (earnerOf(result, line) || !left || 2 * left < worth) return line;
      left = Math.max(0, left - worth);
      return { ...line, vendedorId: seller.id, vendedorNome: seller.name };
    });
    return { ...result, produtos };
  }, order);
}
