/** What others have seen that a sale asks for. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { sellersDiscount } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";

/** Refuses what is no longer the amount that the customer saw. */
export function demandSeen(amount: Cents, seen?: number): void {
  if (seen === undefined || toCents(seen) === amount) return;
  const now = formataDinheiro(fromCents(amount));
  throw new Refusal(409, "VALOR_MUDOU", `O valor mudou para ${now}. Confira e confirme de novo.`);
}

/** What stands for so long was seen by whoever bought it. */
const SEEN = 10 * 60_000;

const SENT = new Set<unknown>(["PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER", "PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED"]);

/** What a sale asks for, without discounts of payment methods. */
export const askedBy = (order: PedidoJson): Cents =>
  toCents(order.valorTotal) + toCents(order.descontoValor) - sellersDiscount(order);

/** The most that others have seen it ask for. */
export function mostSeen({ totalVisto = {}, ...order }: PedidoJson, user: string): Cents {
  const { pediu, userId = order.userId ?? "", em = order.createdAt! } = totalVisto;
  const wasSent = order.events?.some(({ type, createdAt = "" }) => SENT.has(type) && createdAt >= em);
  const isSeen = userId !== user || wasSent || Date.now() - Date.parse(em) > SEEN;
  return Math.max(toCents(pediu), isSeen ? askedBy(order) : 0);
}

/** Whether somebody else has written it, or what it goes on with. */
export const isOfOthers = ({ caller }: Context, { userId = "", totalVisto }: PedidoJson): boolean =>
  Boolean(totalVisto?.deOutro) || userId !== (caller.user?.id ?? "");

const together = (parts: readonly PedidoJson[], member: "tirado" | "reducoes" | "saiu"): Record<string, number> => {
  const amounts: Record<string, number> = {};
  for (const { totalVisto } of parts)
    for (const [id, amount] of Object.entries(totalVisto?.[member] ?? {}))
      amounts[id] = sum([amounts[id] ?? 0, amount]);
  return amounts;
};

/** What a document keeps of those whose place it takes: whose they were, and what has left them. */
export const fromOthers = (context: Context, parts: readonly PedidoJson[]): PedidoJson["totalVisto"] => ({
  tirado: together(parts, "tirado"),
  deOutro: parts.some((part) => isOfOthers(context, part)),
});

/**
 * Who has lowered by how much what the sale asks for, after this change by the user. The last one comes first: whatever is added
 * makes up for what had left before, whoever adds it.
 */
export function reductionsBy(order: PedidoJson, before: PedidoJson, userId: string): Record<string, number> {
  const { reducoes = {} } = order.totalVisto ?? {};
  const { [userId]: own, ...others } = reducoes;
  const change = askedBy(before) - askedBy(order);
  if (change > 0 && userId) return { [userId]: fromCents(toCents(own) + change), ...others };
  let added = -change;
  return Object.fromEntries(
    Object.entries(reducoes).map(([id, amount]) => {
      const back = Math.max(0, Math.min(added, toCents(amount)));
      added -= back;
      return [id, fromCents(toCents(amount) - back)];
    }),
  );
}

interface Taken {
  quantity: number;
  price: number;
}

/** How much there is of each item: another one in the same line is somebody else's, too. */
function itemsOf({ produtos = [], servicos = [] }: PedidoJson): Map<string, Taken> {
  const items = new Map<string, Taken>();
  const add = (item = "", price = 0, quantity = 0) =>
    items.set(item, { price, quantity: Number(quantity) + (items.get(item)?.quantity ?? 0) });
  for (const { variationProductId, produtoId, nome, valorUnitario, quantidade } of produtos)
    add(variationProductId || produtoId || nome, Number(valorUnitario), Number(quantidade));
  for (const { servicoId, servicoNome, valorUnitario, quantidade } of servicos)
    add(servicoId || servicoNome, Number(valorUnitario), Number(quantidade));
  return items;
}

/** What the items were worth that are no longer there, or fewer. */
export function worthGone(order: PedidoJson, before: PedidoJson): Cents {
  const now = itemsOf(order);
  return [...itemsOf(before)].reduce(
    (all, [item, { quantity, price }]) =>
      all + lineTotal(price, Math.max(0, quantity - (now.get(item)?.quantity ?? 0))),
    0,
  );
}

/** What each user has taken out, with this change by one of them: the next customer's goods make up for nothing. */
export function takenOut(order: PedidoJson, before: PedidoJson, userId: string): Record<string, number> {
  const { saiu = {} } = order.totalVisto ?? {};
  const gone = worthGone(order, before);
  return gone > 0 ? { ...saiu, [userId]: sum([saiu[userId], fromCents(gone)]) } : saiu;
}

/** What each user has taken off a sale before it was paid, also where the next customer's goods have come into it. */
export function goneFrom({ totalVisto = {} }: PedidoJson): [userId: string, cents: Cents][] {
  const { saiu = {}, reducoes = {} } = totalVisto;
  const ids = new Set([...Object.keys(saiu), ...Object.keys(reducoes)]);
  return [...ids].map((id) => [id, Math.max(toCents(saiu[id]), toCents(reducoes[id]))]);
}

const firstBill = (parts: readonly PedidoJson[]): PedidoJson["totalVisto"] =>
  parts
    .flatMap(({ totalVisto: { conta, contaDe } = {} }) => (conta ? { conta, contaDe } : []))
    .toSorted((a, b) => a.conta.localeCompare(b.conta))[0];

/** The bill is with the guests from now on, unless they have it. */
export const withBill = ({ caller }: Context, totalVisto: PedidoJson["totalVisto"]): PedidoJson["totalVisto"] =>
  totalVisto?.conta ? totalVisto : { ...totalVisto, conta: new Date().toISOString(), contaDe: caller.user?.id };

/** For a document that takes the place of others: also what they have asked for together. */
export const seenTogether = (context: Context, parts: readonly PedidoJson[]): PedidoJson["totalVisto"] => ({
  pediu: fromCents(parts.reduce((total, part) => total + mostSeen(part, context.caller.user?.id ?? ""), 0)),
  reducoes: together(parts, "reducoes"),
  taxa: sum(parts.map(({ totalVisto }) => totalVisto?.taxa)),
  saiu: together(parts, "saiu"),
  ...firstBill(parts),
  ...fromOthers(context, parts),
});
