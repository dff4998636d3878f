/** Two people may count the same goods in two places of the system: what one of them has booked, the other does not book again. */
import { AjusteEstoqueSchema, type ProdutoJson as LineJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { isCounted, lineOfGoods, saveLines } from "../countLines.ts";
import { followTakenBack, moveStock, type StockDocument, type StockLine } from "./moveStock.ts";

/** What was booked of a line's goods: of its batch, or of what belongs to none. Units with numbers are compared one by one. */
function bookedOf(
  context: Context,
  { produtoId = "", variationProductId, batch }: LineJson,
  moved: readonly MovimentoEstoqueJson[],
): number {
  const id = variationProductId || produtoId;
  const hasBatches = context.records(ProdutoSchema).find(id)?.hasBatchControl;
  let booked = 0;
  for (const { produtoId: movedId, tipo, quantidade = 0, lotes = [], serial } of moved) {
    if (movedId !== id || serial?.ids?.length) continue;
    const inBatches = lotes.reduce(
      (sum, share) => sum + (!batch?.id || batch.id === share.id ? share.quantidade! : 0),
      0,
    );
    const own = batch?.id ? inBatches : quantidade - (hasBatches ? inBatches : 0);
    booked += tipo === "SAIDA" ? -own : own;
  }
  return booked;
}

/**
 * The lines were counted in a location, and have moved this. An open count that was made later would have found the stock
 * corrected, so it now compares with that. One that was made before knows less than what is booked, and corrects nothing.
 */
export function tellOpenCounts(
  context: Context,
  { estoqueId, label }: { estoqueId?: string; label: string },
  lines: readonly LineJson[],
  moved: readonly MovimentoEstoqueJson[],
): void {
  const adjustments = context.records(AjusteEstoqueSchema);
  for (const open of adjustments.list({ match: { situacao: "SITUACAO_PENDENTE", estoqueId } })) {
    const changed = lines.flatMap((line): LineJson[] => {
      const own = lineOfGoods(context, open, line);
      if (!own || !isCounted(own)) return [];
      const isOlder = Date.parse(own.contadoEm ?? "") <= Date.parse(line.contadoEm ?? "");
      const saldo = round(Number(own.saldo ?? 0) + bookedOf(context, line, moved), 6);
      return [{ ...own, saldo, ...(isOlder && { contadoDepois: label }) }];
    });
    if (changed.length) adjustments.update(open.id!, saveLines(context, open, changed), { version: false });
  }
}

/**
 * An entry that was typed by mistake is cancelled after somebody has counted, and found its goods missing: what the count
 * has seen already is no difference any more. Goods that go back after the count were there, and leave none to explain.
 */
followTakenBack((context, movement) => {
  const { produtoId = "", produtoPaiId, estoqueId, createdAt = "", tipo, quantidade = 0, lotes, serial } = movement;
  if (lotes?.length || serial?.ids?.length) return;
  const goods = produtoPaiId ? { produtoId: produtoPaiId, variationProductId: produtoId } : { produtoId };
  const change = tipo === "ENTRADA" ? -quantidade : quantidade;
  const adjustments = context.records(AjusteEstoqueSchema);
  for (const open of adjustments.list({ match: { situacao: "SITUACAO_PENDENTE", estoqueId } })) {
    const line = lineOfGoods(context, open, goods);
    const { diferenca = 0, saldo = 0, contadoEm = "" } = line ?? {};
    if (!line || !isCounted(line) || contadoEm < createdAt || diferenca * change <= 0) continue;
    const seen = Math.sign(change) * Math.min(Math.abs(diferenca), Math.abs(change));
    const next = saveLines(context, open, [{ ...line, saldo: round(saldo + seen, 6) }]);
    adjustments.update(open.id!, next, { version: false });
  }
});

/** The goods of a movement as counts name them. */
function countedIn(
  context: Context,
  { produtoId = "", produtoPaiId, lotes = [] }: MovimentoEstoqueJson,
  contadoEm: string,
): LineJson[] {
  const goods = {
    ...(produtoPaiId ? { produtoId: produtoPaiId, variationProductId: produtoId } : { produtoId }),
    contadoEm,
  };
  const hasBatches = lotes.length && context.records(ProdutoSchema).find(produtoId)?.hasBatchControl;
  return hasBatches ? lotes.map(({ id }) => ({ ...goods, batch: { id } })) : [goods];
}

/** Who may set the stock to what he has counted, wherever he does it. */
export const COUNT_STOCK = "estoque.produto.movimentoestoque";

/** Books the difference to what somebody has counted just now, outside of any adjustment: on a form, or in a file. */
export function bookCounted(
  context: Context,
  document: StockDocument,
  label: string,
  lines: readonly StockLine[],
): MovimentoEstoqueJson[] {
  context.demand(COUNT_STOCK);
  const contadoEm = new Date().toISOString();
  return context.transaction(() => {
    const moved = moveStock(context, document, lines);
    for (const movement of moved) {
      // A repeated call has told it already.
      if (movement.createdAt! >= contadoEm)
        tellOpenCounts(context, { estoqueId: movement.estoqueId, label }, countedIn(context, movement, contadoEm), [
          movement,
        ]);
    }
    return moved;
  });
}
