/** What a seller may do to a price before somebody else has to agree. Grids and gateway judge by the same rules. */
import type { VendasJson } from "#schema/config/sales_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { VendedorJson } from "#schema/person/person_pb.js";
import { round, toCents } from "../../../core/money/money.ts";
import { sellersDiscount } from "./totals.ts";

/** Percents; 0 is no limit. */
export interface PriceLimits {
  desconto: number;
  /** How far below and above the table a price may lie. */
  abaixo: number;
  acima: number;
}

/** The seller's own limit where he has one, else the company's. */
export function limitsOf(sales: VendasJson | undefined, seller: VendedorJson | undefined): PriceLimits {
  const own = (value: unknown, company: unknown) => (Number(value ?? 0) > 0 ? Number(value) : Number(company ?? 0));
  return {
    desconto: own(seller?.descontoMaximo, sales?.descontoMaximo),
    abaixo: sales?.variacaoPrecoExigeLiberacao ? own(seller?.limiteVariacaoPrecoMin, sales.limiteVariacaoPrecoMin) : 0,
    acima: sales?.variacaoPrecoMaxExigeLiberacao ? own(seller?.limiteVariacaoPrecoMax, sales.limiteVariacaoPrecoMax) : 0,
  };
}

/** Percent of the line that the seller gave away himself; the shares of coupons and discount rules are not his. */
export function descontoManual(line: PedidoProdutoJson, order: Pick<PedidoJson, "descontoAplicado" | "cupomAplicado">): number {
  const subtotal = toCents(line.valorSubtotal);
  if (!subtotal) return 0;
  const named = [...(order.descontoAplicado?.itens ?? []), ...(order.cupomAplicado?.itens ?? [])]
    .filter(({ itemId, servico }) => itemId === line.id && !servico)
    .reduce((sum, { valor }) => sum + toCents(valor), 0);
  // A merged document has the lines of several, and names no single rule.
  const shares = toCents(line.descontoRegras) || named;
  const own = toCents(line.descontoValor) - shares;
  // Cut, not rounded: 10% off must not count as more than 10%.
  return own <= 0 ? 0 : Math.floor((own * 10000) / subtotal) / 100;
}

/** By how many percent the price lies outside what is allowed; 0 inside. */
export function desvioDePreco(line: PedidoProdutoJson, { abaixo, acima }: PriceLimits): number {
  const { valorUnitario = 0, valorUnitarioOriginal = 0 } = line;
  if (line.comodato || line.composto || Number(valorUnitarioOriginal) <= 0 || valorUnitario === valorUnitarioOriginal) return 0;
  const deviation = round(((Number(valorUnitario) - Number(valorUnitarioOriginal)) / Number(valorUnitarioOriginal)) * 100);
  const limit = deviation > 0 ? acima : abaixo;
  return limit > 0 && Math.abs(deviation) > limit ? deviation : 0;
}

/** The largest of each that an order holds outside its limits; 0 where nothing has to be released. */
export interface Excess {
  desconto: number;
  abaixo: number;
  acima: number;
}

export function excessOf(order: PedidoJson, limits: PriceLimits): Excess {
  const excess: Excess = { desconto: 0, abaixo: 0, acima: 0 };
  const consider = (percent: number) => {
    if (limits.desconto > 0 && percent > limits.desconto) excess.desconto = Math.max(excess.desconto, percent);
  };
  for (const line of order.produtos ?? []) {
    consider(descontoManual(line, order));
    const deviation = desvioDePreco(line, limits);
    if (deviation < 0) excess.abaixo = Math.max(excess.abaixo, -deviation);
    if (deviation > 0) excess.acima = Math.max(excess.acima, deviation);
  }
  const subtotal = toCents(order.valorSubtotal);
  if (subtotal) consider(Math.floor((sellersDiscount(order) * 10000) / subtotal) / 100);
  return excess;
}

export const exceeds = ({ desconto, abaixo, acima }: Excess): boolean => desconto > 0 || abaixo > 0 || acima > 0;

/** A release covers what it was given for, and everything below. */
export const isReleased = (excess: Excess, { liberacao }: PedidoJson): boolean =>
  excess.desconto <= Number(liberacao?.descontoPercentual ?? 0) &&
  excess.abaixo <= Number(liberacao?.precoAbaixoPercentual ?? 0) &&
  excess.acima <= Number(liberacao?.precoAcimaPercentual ?? 0);

/** "desconto acima do limite e preço fora da variação permitida" */
export function fraseDosMotivos({ desconto, abaixo, acima }: Excess): string {
  const reasons = [desconto > 0 && "desconto acima do limite", (abaixo > 0 || acima > 0) && "preço fora da variação permitida"];
  return reasons.filter(Boolean).join(" e ");
}
