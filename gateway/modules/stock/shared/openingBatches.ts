/** Batches that are entered or counted; the stock changes by the difference. */
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { activeVariations } from "../../../../src/modules/products/shared/variations.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { freeBatchNumber, settled, withoutBatch } from "./batches.ts";
import { stockLocation } from "./locations.ts";
import { moveIntoBatch } from "./moveStock.ts";
import { bookCounted } from "./openCounts.ts";

/**
 * Renames the user's fields to those a batch record stores, so that the result can be spread into
 * a new batch.
 */
export const ownerOf = ({ id: userId, name: userName }: Context["user"]) => ({ userId, userName });

/**
 * Compares only when both dates are given, and equal dates pass. A date that can't be parsed
 * becomes NaN, for which the comparison is false, so it isn't refused here.
 */
export function checkDays({ manufacturingDate, expirationDate }: BatchJson): void {
  if (manufacturingDate && expirationDate && Date.parse(manufacturingDate) > Date.parse(expirationDate)) {
    throw invalid("O vencimento é anterior à fabricação.", "batch.expirationDate");
  }
}

/** Sets a batch to the counted quantity, and books the difference in stock. */
export function countBatch(
  context: Context,
  { id, batchNumber, productId = "", stockId, quantity = 0 }: BatchJson,
  counted: number,
): void {
  // An unchanged quantity ends here, before `bookCounted` demands its permission and books a
  // movement.
  if (counted === quantity) return;
  if (counted < 0) throw invalid("A quantidade do lote não pode ser negativa.", "batch.quantity");
  const document = {
    origem: "AJUSTE" as const,
    origemId: newId(),
    referencia: `Lote ${batchNumber}`,
    motivo: "Quantidade informada no lote",
  };
  // The line carries the signed difference, not the count: a batch of 10 counted as 7 books -3,
  // counted as 12 it books +2.
  bookCounted(context, document, `lote ${batchNumber}`, [
    {
      lineId: "1",
      produtoId: productId,
      estoqueId: stockId,
      quantidade: counted - quantity,
      batch: { id, batchNumber },
    },
  ]);
}

/** Creates a batch of existing goods. */
export function openBatch(context: Context, product: ProdutoJson, batch: BatchJson): BatchJson {
  if (!product.hasBatchControl) throw invalid(`${product.nome} não controla lote.`, "batch.productId");
  if (activeVariations(product).length)
    throw invalid(`Escolha a variação de ${product.nome}: o lote é de cada uma delas.`, "batch.productId");
  checkDays(batch);
  const location = stockLocation(context, batch.stockId);
  const batches = context.records(BatchSchema);
  // Starts at 0 whatever quantity was asked for, since the two steps below bring the goods in. The
  // fields after the spread override what the caller sent.
  const made = batches.create(
    settled({
      ...batch,
      batchNumber: batch.batchNumber?.trim() || freeBatchNumber(context),
      productId: product.id,
      productName: product.nome,
      stockId: location.id,
      stockName: location.nome,
      quantity: 0,
      ...ownerOf(context.user),
    }),
  );
  // Use goods without a batch first; only the rest increases the stock.
  const wanted = batch.quantity ?? 0;
  // With 10 wanted and 4 in stock without a batch, 4 are moved in here, and `countBatch` books the
  // other 6.
  moveIntoBatch(context, made, Math.min(wanted, withoutBatch(context, product, location.id!)));
  // Read again because `countBatch` subtracts the quantity of the batch it is given, and `made`
  // dates from before the move.
  countBatch(context, batches.get(made.id!), wanted);
  return batches.get(made.id!);
}
