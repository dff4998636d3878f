/** What of a sold quote stands in none of its sales. Whoever takes a part of it now may come for the rest later, at the same prices. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addCents, type Cents, fromCents, proportion, round, toCents } from "../../../src/core/money/money.ts";
import { sellersDiscount, settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { withDiscounts, withoutShares } from "./shared/discounts.ts";
import { orders } from "./shared/orders.ts";

type Line = PedidoProdutoJson & PedidoServicoJson;

/** The sales that were made of a quote and go on, the first one first. */
export const salesOf = (context: Context, { id, pedidosVinculados = [] }: PedidoJson): PedidoJson[] =>
  pedidosVinculados.flatMap(({ pedidoId = "" }) => {
    const sale = orders(context).find(pedidoId);
    return sale && sale.origemId === id && sale.situacao !== "CANCELADO" ? [sale] : [];
  });

const isSameItem = (one: Line, other: Line): boolean =>
  (productIdOf(one) || one.servicoId || one.nome || one.servicoNome) ===
  (productIdOf(other) || other.servicoId || other.nome || other.servicoNome);

/** One item may stand in several lines, in other sizes or for nothing. */
const isAlike = (one: Line, other: Line): boolean =>
  isSameItem(one, other) &&
  (["valorUnitario", "comprimento", "largura"] as const).every(
    (member) => Number(one[member] ?? 0) === Number(other[member] ?? 0),
  );

/** What the goods and services of a sale cost in its quote, whatever was taken off their prices since. Others count as what they cost now. */
export function quotedCents(quote: PedidoJson, sale: PedidoJson): Cents {
  const linesOf = ({ produtos = [], servicos = [] }: PedidoJson): Line[] => [...produtos, ...servicos];
  const quoted = linesOf(quote);
  const costs = linesOf(settleOrder(sale)).map((line) => {
    const priced = quoted.find((one) => isAlike(one, line)) ?? quoted.find((one) => isSameItem(one, line)) ?? line;
    const cents = toCents(priced.valorTotal ?? priced.total);
    return cents && proportion(cents, Number(line.quantidade), Number(priced.quantidade));
  });
  return addCents(costs);
}

/** So much of a line, with its share of what was taken off it. */
function partOf(line: Line, quantidade: number): Line {
  const whole = Number(line.quantidade);
  if (quantidade === whole) return line;
  const share = (amount: Line["descontoValor"]) => fromCents(proportion(toCents(amount), quantidade, whole));
  const pecas = Math.floor(round((Number(line.pecas || 1) * quantidade) / whole, 4));
  return {
    ...line,
    quantidade,
    descontoValor: share(line.descontoValor),
    acrescimoValor: share(line.acrescimoValor),
    ...(line.comprimento && (pecas ? { pecas } : { comprimento: undefined, largura: undefined, pecas: undefined })),
  };
}

/** What was taken off a line, or put on it: whoever had all of it with the first part gets it no second time. */
const extras = ["descontoValor", "acrescimoValor"] as const;

function restOfLines(lines: readonly Line[] = [], sold: readonly Line[]): Line[] {
  const taken = sold.map((line) => ({ line, quantity: Number(line.quantidade) }));
  const rest = lines.map((line) => ({ line, quantity: Number(line.quantidade), parts: [] as Line[] }));
  for (const isSold of [isAlike, isSameItem])
    for (const one of rest)
      for (const other of taken) {
        if (!isSold(one.line, other.line)) continue;
        const quantity = Math.min(one.quantity, other.quantity);
        if (quantity > 0) one.parts.push(partOf(other.line, quantity));
        one.quantity = round(one.quantity - quantity, 6);
        other.quantity = round(other.quantity - quantity, 6);
      }
  return rest.flatMap(({ line, quantity, parts }) => {
    if (quantity <= 0) return [];
    const part = partOf(line, quantity);
    const left = (name: (typeof extras)[number]) =>
      Math.max(0, toCents(line[name]) - addCents(parts.map((one) => toCents(one[name]))));
    const own = extras.map((name) => [name, fromCents(Math.min(toCents(part[name]), left(name)))]);
    return [{ ...part, ...(parts.length && Object.fromEntries(own)) }];
  });
}

/** The quote as if it had been about the rest alone: without the amounts that its sales have already. */
export function restOf(context: Context, quote: PedidoJson): PedidoJson {
  const sales = salesOf(context, quote);
  const sold = sales.map(withoutShares);
  const { produtos, servicos } = withoutShares(quote);
  const left = (amount: (order: PedidoJson) => Cents) =>
    fromCents(Math.max(0, amount(quote) - addCents(sales.map(amount))));
  const rest = {
    ...quote,
    produtos: restOfLines(
      produtos,
      sold.flatMap((sale) => sale.produtos ?? []),
    ),
    servicos: restOfLines(
      servicos,
      sold.flatMap((sale) => sale.servicos ?? []),
    ),
    descontoValor: left(sellersDiscount),
    acrescimoValor: left(({ acrescimoValor }) => toCents(acrescimoValor)),
    valorFrete: left(({ valorFrete }) => toCents(valorFrete)),
  };
  return withDiscounts(context, rest, quote);
}
