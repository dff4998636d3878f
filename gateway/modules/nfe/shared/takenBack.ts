/** Goods that a supplier has taken back by a note of his own, such as those refused at the door: their purchase has brought them into stock. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import { itemSemEstoque, SUPPLIER_ENTRY } from "../../../../src/modules/nfe/shared/codes.ts";
import type { Context } from "../../../core/context.ts";
import { leftOf } from "./returns.ts";
import { postLines } from "./stock.ts";
import { supplierPapersOf } from "./supplierCredits.ts";

const quantityIn = (entries: readonly NfeJson[], { codigo, un }: NfeProdutoJson): number =>
  entries
    .flatMap(({ produtos = [] }) => produtos)
    .filter((item) => codigo && item.codigo === codigo && item.un === un)
    .reduce((sum, { quantidade }) => sum + Number(quantidade ?? 0), 0);

/**
 * Takes out of stock what the supplier's own notes on this purchase name beyond what the company has sent back. Answers texts on those of `accepted`,
 * which is one of them or the purchase.
 */
export function takeOutTakenBack(context: Context, purchase: NfeJson, accepted: NfeJson): string[] {
  const entries = supplierPapersOf(context, purchase).filter((paper) => paper.naturezaOperacao === SUPPLIER_ENTRY);
  if (!entries.length) return [];
  const left = leftOf(context, purchase);
  const stocked = (purchase.produtos ?? []).filter(
    (item) => item.produtoId && !itemSemEstoque(item, purchase.naturezaOperacao),
  );
  return entries.flatMap((entry, index) => {
    const lines = stocked.map((source) => {
      const bought = Number(source.quantidade ?? 0);
      const sentBack = bought - left.get(source.id!)!;
      const goneWith = (count: number) =>
        Math.max(0, Math.min(quantityIn(entries.slice(0, count), source), bought) - sentBack);
      return { source, gone: round(goneWith(index + 1) - goneWith(index), 4) };
    });
    postLines(
      context,
      entry,
      lines.map(({ source, gone }) => ({
        lineId: source.id!,
        produtoId: source.produtoId!,
        variationProductId: source.variationProductId || undefined,
        quantidade: -gone * (Number(source.conversaoFator) || 1),
      })),
    );
    return lines.flatMap(({ source, gone }) =>
      gone > 0 && [entry.id, purchase.id].includes(accepted.id)
        ? `Saiu do estoque o que o fornecedor levou de volta: ${quantityText(gone)} ${source.un} de ${source.produtoNomeNfe}.`
        : [],
    );
  });
}
