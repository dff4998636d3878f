/** Weekly orders are copies of copies: what replaced broken goods once would be given away for ever, and a Sunday's surcharge asked each week. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { asPercent, toCents } from "../../../src/core/money/money.ts";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines } from "../../../src/modules/orders/shared/limits.ts";
import type { Context } from "../../core/context.ts";
import { isPresent, withoutShare } from "./shared/discounts.ts";
import { ownDiscount } from "./shared/documents.ts";
import { numbered } from "./shared/lines.ts";
import { orders } from "./shared/orders.ts";
import { changeSale } from "./shared/sale.ts";

/** What somebody gave away or added by hand. */
interface Extra {
  /** The place where it stands. */
  at: string;
  /** Which goods were free; one kind for all discounts, and one for surcharges. */
  what: string;
  /** Of discounts. */
  percent?: number;
}

/** Discounts are rounded by hand: a customer's 5% are a little more or less each time. */
const ROUNDING = 1;

const discount = (at: string, off: number | undefined, whole: number | undefined): Extra[] => {
  const percent = asPercent(toCents(off), toCents(whole));
  return percent ? [{ at, what: "descontoValor", percent }] : [];
};

const extrasIn = (order: PedidoJson): Extra[] => [
  ...discount("descontoValor", ownDiscount(order), order.valorSubtotal),
  ...(order.acrescimoValor ? [{ at: "acrescimoValor", what: "acrescimoValor" }] : []),
  ...soldLines(order).flatMap((line) => {
    const { id = "", produtoId = "", valorUnitario, valorUnitarioOriginal, valorSubtotal, comodato } = line;
    if (valorUnitario) return discount(id, withoutShare(line).descontoValor, valorSubtotal);
    return valorUnitarioOriginal && !comodato ? [{ at: id, what: produtoId }] : [];
  }),
];

/**
 * What a copied sale had and its customer's purchase before it had not. What he gets or pays each time is agreed, and so is as large a discount on
 * whatever he buys.
 */
export function givenOnce(context: Context, original: PedidoJson, copy: PedidoJson): string[] {
  const { tipo, createdAt = "", pessoa } = original;
  const extras = pessoa?.id && !documentType(tipo).isOffer ? extrasIn(copy) : [];
  if (!extras.length) return [];
  const [before] = orders(context).list({
    match: { tipo, "pessoa.id": pessoa!.id, situacao: ["PENDENTE", "FECHADO"] },
    conditions: [{ fieldName: "createdAt", operator: "LT", value: createdAt }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 1,
  });
  const usual = extrasIn(before ?? {});
  const isUsual = ({ what, percent = 0 }: Extra) =>
    usual.some((one) => one.what === what && percent <= (one.percent ?? 0) + ROUNDING);
  return extras.filter((extra) => !isUsual(extra)).map(({ at }) => at);
}

/** Leaves out of a copy what an offer gave away with the copied sale, and no longer does: nobody has asked to buy it. `sent`: as it was copied. */
export function withoutLostPresents(context: Context, sent: PedidoJson, copy: PedidoJson): PedidoJson {
  const presents = new Set(sent.produtos?.filter(isPresent).map(({ id }) => id));
  const isLost = ({ id, valorTotal }: PedidoProdutoJson) => presents.has(id) && toCents(valorTotal) > 0;
  if (!copy.produtos?.some(isLost) || copy.produtos.every(isLost)) return copy;
  const kept = (order: PedidoJson) => numbered((order.produtos ?? []).filter((line) => !isLost(line)));
  return changeSale(context, copy.id!, (order) => ({ ...order, produtos: kept(order) }), undefined, null);
}
