/** Goods that a supplier has taken back by a note of his own, such as those refused at the door: their purchase has brought them into stock. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import { itemSemEstoque, SUPPLIER_ENTRY } from "../../../../src/modules/nfe/shared/codes.ts";
import { piecesIn } from "../../../../src/modules/nfe/shared/unitCost.ts";
import type { Context } from "../../../core/context.ts";
import { leftOf } from "./returns.ts";
import { postLines } from "./stock.ts";
import { supplierPapersOf } from "./supplierCredits.ts";

const sameAs = (items: readonly NfeProdutoJson[], { codigo, un }: NfeProdutoJson): NfeProdutoJson[] =>
  items.filter((item) => codigo && item.codigo === codigo && item.un === un);

const quantityOf = (items: readonly NfeProdutoJson[]): number =>
  items.reduce((sum, { quantidade }) => sum + Number(quantidade ?? 0), 0);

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
      // Goods may stand in several lines of the purchase: what the first ones don't have left comes off the next.
      const twins = sameAs(stocked, source);
      const leftIn = (items: readonly NfeProdutoJson[]) => items.reduce((sum, { id }) => sum + left.get(id!)!, 0);
      const covered = quantityOf(twins) - leftIn(twins) + leftIn(twins.slice(0, twins.indexOf(source)));
      const goneWith = (count: number) => {
        const taken = sameAs(
          entries.slice(0, count).flatMap(({ produtos = [] }) => produtos),
          source,
        );
        return Math.max(0, Math.min(quantityOf(taken) - covered, left.get(source.id!)!));
      };
      return { source, gone: round(goneWith(index + 1) - goneWith(index), 4) };
    });
    postLines(
      context,
      entry,
      lines.map(({ source, gone }) => ({
        lineId: source.id!,
        produtoId: source.produtoId!,
        variationProductId: source.variationProductId || undefined,
        quantidade: -round(gone * piecesIn(source), 6),
      })),
    );
    return lines.flatMap(({ source, gone }) =>
      gone > 0 && [entry.id, purchase.id].includes(accepted.id)
        ? `Saiu do estoque o que o fornecedor levou de volta: ${quantityText(gone)} ${source.un} de ${source.produtoNomeNfe}.`
        : [],
    );
  });
}
