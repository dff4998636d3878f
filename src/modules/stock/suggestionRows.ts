/** The rows of the purchase suggestion on screen. */
import type { SugestaoJson } from "#schema/sugestaocompras/sugestao_compras_pb.js";
import { fromCents, lineTotal } from "@/core/money/money";
import { itemOf } from "./SugestaoComprasService";

export type SuggestionRow = SugestaoJson & { id: string; incluir: boolean };

/** Equal products that come from different composed ones are rows of their own. */
export const rowsOf = (items: readonly SugestaoJson[]): SuggestionRow[] =>
  items.map((item, index) => ({
    ...item,
    id: item.productId ? `${item.productId}:${item.sourceProductId ?? ""}:${index}` : `row-${index}`,
    incluir: true,
  }));

export const chosenRows = (rows: readonly SuggestionRow[]): SuggestionRow[] =>
  rows.filter(({ incluir, suggestedQuantity }) => incluir && Number(suggestedQuantity) > 0);

export const priceOf = (row: SugestaoJson): number =>
  fromCents(lineTotal(itemOf(row).unitPrice, row.suggestedQuantity));

/** What each supplier would get, the largest order first. */
export function totalsByVendor(rows: readonly SuggestionRow[]): { vendor: string; items: number; total: number }[] {
  const vendors = Map.groupBy(rows, ({ vendorId }) => vendorId || "");
  return [...vendors.values()]
    .map((own) => ({
      vendor: own[0]!.vendorId ? own[0]!.vendorName || "Fornecedor" : "Sem fornecedor",
      items: own.length,
      total: fromCents(own.reduce((cents, row) => cents + lineTotal(itemOf(row).unitPrice, row.suggestedQuantity), 0)),
    }))
    .sort((a, b) => b.total - a.total);
}
