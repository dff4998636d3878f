/** What notes do to stock. Goods that have moved with their order stay where they are. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Context } from "../../../core/context.ts";
import { moveStock as move, reverseStock, type StockDocument, type StockLine } from "../../stock/shared/moveStock.ts";
import { labelOf } from "./notes.ts";

const documentOf = (note: NfeJson): StockDocument => ({
  origem: note.tipo === "nfeentrada" ? "NFE_ENTRADA" : "NFE",
  origemId: note.id!,
  origemNumero: String(note.numero ?? ""),
  referencia: note.chave || labelOf(note),
  pessoaId: note.pessoa?.id,
  pessoaNome: note.pessoa?.nome,
});

/** A correction of values moves nothing, nor does a note that replaces consumer notes. */
const isOnPaperOnly = ({ finalidadeEmissao = "nor", tipoNotaDebito, reimpressao, estoquePeloPedido }: NfeJson): boolean =>
  Boolean(reimpressao || estoquePeloPedido) || !(["nor", "dev"].includes(finalidadeEmissao) || tipoNotaDebito === "07");

/** In the product's own unit. */
export const stockQuantity = ({ quantidade, conversaoFator }: NfeProdutoJson): number => Number(quantidade ?? 0) * (Number(conversaoFator) || 1);

export function moveStock(context: Context, note: NfeJson): void {
  if (isOnPaperOnly(note)) return;
  const sign = note.tipoOperacao === "e" ? 1 : -1;
  const lines = (note.produtos ?? []).flatMap((item): StockLine[] => {
    if (!item.produtoId || item.skipStockDecrease) return [];
    // A returned item that was counted in the stock unit already brings its factor for the note alone.
    const quantity = note.finalidadeEmissao === "dev" ? Number(item.quantidade) : stockQuantity(item);
    return [{ lineId: item.id!, produtoId: item.produtoId, variationProductId: item.variationProductId || undefined, quantidade: sign * quantity, valorUnitario: Number(item.valorUnitario ?? 0) }];
  });
  move(context, documentOf(note), lines);
}

/** Gives back what the note itself has moved. */
export const returnStock = (context: Context, note: NfeJson): void => void reverseStock(context, documentOf(note));

/** What an accepted note brings in. */
export const receiveStock = (context: Context, note: NfeJson, lines: StockLine[]): void => void move(context, documentOf(note), lines);
