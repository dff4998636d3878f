/** What goods of a supplier's note cost, for the wizard that shows it and the gateway that stores it. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { round, sum } from "../../../core/money/money.ts";
import { isMeasured } from "../../products/shared/counted.ts";
import { isUnsold, isWork } from "./codes.ts";

/** By how much of itself a number of pieces may miss a whole one because its factor was rounded. */
const ROUNDED = 0.001;

/** How much an item is in the product's own unit: 5 bags of 25 kg are 125. Steel that is bought by weight comes in whole bars. */
export function stockQuantity({ quantidade, conversaoFator, conversaoUn }: NfeProdutoJson): number {
  const factor = Number(conversaoFator) || 1;
  const quantity = Number(quantidade ?? 0) * factor;
  const pieces = Math.round(quantity);
  const isWhole = factor < 1 && Boolean(conversaoUn) && !isMeasured({ un: conversaoUn });
  return isWhole && Math.abs(quantity - pieces) <= ROUNDED * pieces ? pieces : quantity;
}

/** How many of the product's own unit one of the note's makes: of whole bars, as many as have come, and not what the rounded factor says. */
export function piecesIn(item: NfeProdutoJson): number {
  const [factor, quantity] = [Number(item.conversaoFator) || 1, Number(item.quantidade ?? 0)];
  const inStock = stockQuantity(item);
  return inStock === quantity * factor ? factor : inStock / quantity;
}

/** What an item adds to the total of its note. */
export const itemWorth = ({ impostos: { icms, ipi } = {}, ...item }: NfeProdutoJson): number =>
  sum([
    item.total,
    -Number(item.descontoRateado ?? 0),
    item.valorFrete,
    item.valorSeguro,
    item.valorOutrasDespesas,
    ipi?.valor,
    icms?.stValor,
    icms?.stFcpValor,
  ]);

/** What one unit in stock costs, with all that the buyer pays for it. */
export function unitCost(item: NfeProdutoJson): number {
  const quantity = stockQuantity(item);
  return quantity > 0 ? round(itemWorth(item) / quantity, 4) : 0;
}

/** What nobody has sold to the company, a piece with a full discount, and the work on own material are no price to go by. */
export const isPriceless = (item: NfeProdutoJson): boolean => isUnsold(item) || isWork(item) || !unitCost(item);

const prices = [
  "custo",
  "custoUnitario",
  "vendaPrecoAvista",
  "vendaPrecoAprazo",
  "vendaPrecoAtacado",
] as const satisfies (keyof NfeProdutoJson)[];

/**
 * Costs and prices belong to the unit and the product for which they were found: when one of these has changed, they are
 * worked out anew. One that was typed along with the change stays.
 */
export function withFreshCosts(item: NfeProdutoJson, before: NfeProdutoJson): NfeProdutoJson {
  const isOtherProduct =
    (item.produtoId ?? "") !== (before.produtoId ?? "") ||
    (item.variationProductId ?? "") !== (before.variationProductId ?? "");
  if (!isOtherProduct && (Number(item.conversaoFator) || 1) === (Number(before.conversaoFator) || 1)) return item;
  const names = [...prices, ...(isOtherProduct ? (["margemLucro", "vendaMargemAprazo"] as const) : [])];
  const stale = names.filter((name) => Number(item[name] ?? 0) === Number(before[name] ?? 0));
  return { ...item, ...Object.fromEntries(stale.map((name) => [name, 0])) };
}
