/**
 * Shares of discount rules and coupons in the lines. They are recalculated whenever items, customer or prices change; a line's own discount is
 * the rest.
 */
import type { DescontoItemAplicadoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { stepsOf } from "./joining.ts";
import { ENTERED } from "./orders.ts";

type Line = PedidoProdutoJson | PedidoServicoJson;
type AppliedDiscounts = Pick<
  PedidoJson,
  "descontoAplicado" | "cupomAplicado" | "cupomCodigo" | "descontoAplicadosCaption" | "descontosAplicadosCaption"
>;

/** The line without the share of rules. One below zero, which a caller may send, is none: it would make a discount from nothing. */
export function withoutShare<L extends Line>(line: L): L {
  if (!line.descontoRegras) return line;
  const { descontoRegras, ...rest } = line;
  const share = Math.max(0, toCents(descontoRegras));
  return { ...rest, descontoValor: fromCents(Math.max(0, toCents(line.descontoValor) - share)) } as L;
}

/** Whether an offer has given the line away, such as what comes free with purchases of a certain amount. */
export const isPresent = ({ descontoRegras, valorTotal }: PedidoProdutoJson): boolean =>
  toCents(descontoRegras) > 0 && !toCents(valorTotal);

export function withoutShares(order: PedidoJson): PedidoJson {
  const hasShares = [...(order.produtos ?? []), ...(order.servicos ?? [])].some(({ descontoRegras }) => descontoRegras);
  return hasShares
    ? { ...order, produtos: order.produtos?.map(withoutShare), servicos: order.servicos?.map(withoutShare) }
    : order;
}

/** Recalculates the discounts by today's rules. `before` is the stored document, if there is one. */
export const withDiscounts = (context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson =>
  stepsOf("discount", order).reduce((result, apply) => apply(context, result, before), withoutShares(order));

/**
 * A discount typed into a line replaces that of rules: one that cannot be combined with others skips the line, and its former share counts as the
 * seller's.
 */
export function asTyped<L extends Line>(
  lines: readonly L[] | undefined,
  before: readonly L[] | undefined,
  id: string,
  sent: Line,
): L[] | undefined {
  const typed = toCents(sent.descontoValor);
  const known = before?.find((line) => line.id === id);
  if (!sent.descontoRegras || typed <= toCents(sent.descontoRegras) || typed === toCents(known?.descontoValor))
    return lines as L[] | undefined;
  return lines?.map((line) =>
    line.id === id && !line.descontoRegras ? { ...line, descontoValor: fromCents(typed) } : line,
  );
}

/** Joins the discounts of merged documents; `withDiscounts` then recalculates them for the whole. */
export function joinedDiscounts(sources: readonly PedidoJson[]): AppliedDiscounts {
  const joined = <
    Given extends { valor?: number | "NaN" | "Infinity" | "-Infinity"; itens?: DescontoItemAplicadoJson[] },
  >(
    given: Given[],
  ): Given | undefined =>
    given[0] && {
      ...given[0],
      valor: fromCents(given.reduce((sum, { valor }) => sum + toCents(valor), 0)),
      itens: given.flatMap(({ itens = [] }) => itens),
    };
  const coupons = sources.flatMap(({ cupomAplicado }) => cupomAplicado ?? []);
  const other = coupons.find(({ cupomId }) => cupomId !== coupons[0]!.cupomId);
  if (other)
    throw invalid(
      `Um documento leva um cupom só, e os escolhidos têm ${coupons[0]!.codigo} e ${other.codigo}. Retire um dos cupons, ou receba os documentos separados.`,
    );
  const given = sources.flatMap(({ descontoAplicado }) => descontoAplicado ?? []);
  const regras = [...new Set(given.flatMap(({ id, regras: own = [] }) => [...own, id!]))];
  const caption = [
    ...new Set(sources.map(({ descontosAplicadosCaption = "" }) => descontosAplicadosCaption).filter(Boolean)),
  ].join(" · ");
  return {
    cupomCodigo: sources.find(({ cupomCodigo }) => cupomCodigo)?.cupomCodigo,
    cupomAplicado: joined(coupons),
    descontoAplicado: given.length ? { ...joined(given), regras } : undefined,
    descontoAplicadosCaption: caption,
    descontosAplicadosCaption: caption,
  };
}

/**
 * Copies the discounts, and the dates on which lines were agreed, to a document made from another. `to` has the same lines in the same order,
 * with new ids.
 */
export function keptDiscounts(from: PedidoJson, to: PedidoJson): AppliedDiscounts & Pick<PedidoJson, "alteracoes"> {
  const ids = new Map<string, string>();
  for (const member of ["produtos", "servicos"] as const)
    from[member]?.forEach((line, index) => ids.set(line.id!, to[member]?.[index]?.id ?? ""));
  const moved = <T extends { itens?: { itemId?: string }[] }>(given: T | undefined): T | undefined =>
    given && { ...given, itens: given.itens?.map((share) => ({ ...share, itemId: ids.get(share.itemId!) })) };
  const { cupomCodigo, descontoAplicadosCaption, descontosAplicadosCaption } = from;
  const descontoAplicado = moved(from.descontoAplicado);
  const entered = new Map(
    from.alteracoes?.flatMap((one) => (one.tipo === ENTERED ? [[ids.get(one.id!), one] as const] : [])),
  );
  // A cart's prices are those of the day of payment, so its discounts are dated then.
  const reduced = new Set(descontoAplicado?.itens?.map(({ itemId }) => itemId));
  const alteracoes = to.alteracoes?.map((one) =>
    from.tipo !== "cart"
      ? { ...one, ...entered.get(one.id), id: one.id }
      : reduced.has(one.id)
        ? { ...one, createdAt: descontoAplicado!.aplicadoEm ?? one.createdAt }
        : one,
  );
  return {
    cupomCodigo,
    descontoAplicadosCaption,
    descontosAplicadosCaption,
    descontoAplicado,
    cupomAplicado: moved(from.cupomAplicado),
    alteracoes,
  };
}
