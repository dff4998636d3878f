/** Two people may count the same goods in two places of the system: what one of them has booked, the other does not book again. */
import { AjusteEstoqueSchema, type ProdutoJson as LineJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { isCounted, lineOfGoods, saveLines } from "../countLines.ts";
import { byBatch } from "./batches.ts";
import { refuseKit } from "./kits.ts";
import {
  checkVariation,
  followMovedAgain,
  followTakenBack,
  keepRest,
  movePart,
  moveStock,
  type PartMoved,
  type StockDocument,
  type StockLine,
} from "./moveStock.ts";

/** What was booked of a line's goods: of its batch, or of what belongs to none. Units with numbers are compared one by one. */
export function bookedOf(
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

/** The goods of a movement as counts name them. */
function goodsOf(context: Context, { produtoId = "", produtoPaiId, lotes = [] }: MovimentoEstoqueJson): LineJson[] {
  const goods = produtoPaiId ? { produtoId: produtoPaiId, variationProductId: produtoId } : { produtoId };
  const hasBatches = lotes.length && context.records(ProdutoSchema).find(produtoId)?.hasBatchControl;
  return hasBatches ? lotes.map(({ id }) => ({ ...goods, batch: { id } })) : [goods];
}

/**
 * What a count has missed, or found too much, of the goods of a movement that is taken back now. Where that is the greater
 * part of them, the movement was a mistake, and the count has seen that; a smaller part has a reason of its own.
 */
const explainedBy = (movement: number, difference: number): number =>
  difference * 2 > movement ? Math.min(difference, movement) : 0;

/** An open count has seen already that these goods are not there, or still are: that is no difference any more. */
function tellOpen(context: Context, movement: MovimentoEstoqueJson): void {
  const { estoqueId, createdAt = "", serial } = movement;
  // Finalising compares units one by one.
  if (serial?.ids?.length) return;
  const adjustments = context.records(AjusteEstoqueSchema);
  for (const open of adjustments.list({ match: { situacao: "SITUACAO_PENDENTE", estoqueId } })) {
    const changed = goodsOf(context, movement).flatMap((goods): LineJson[] => {
      const line = lineOfGoods(context, open, goods);
      const { diferenca = 0, saldo = 0, contadoEm = "" } = line ?? {};
      const change = -bookedOf(context, goods, [movement]);
      if (!line || !isCounted(line) || contadoEm < createdAt || diferenca * change <= 0) return [];
      const seen = Math.sign(change) * explainedBy(Math.abs(change), Math.abs(diferenca));
      return seen ? [{ ...line, saldo: round(saldo + seen, 6) }] : [];
    });
    if (changed.length) adjustments.update(open.id!, saveLines(context, open, changed), { version: false });
  }
}

/** When these goods were counted: the list of a count may have been finalised much later. */
function countedAt(context: Context, count: MovimentoEstoqueJson): string {
  const adjustment = context.records(AjusteEstoqueSchema).find(count.origemId ?? "");
  const lines = adjustment ? goodsOf(context, count).map((goods) => lineOfGoods(context, adjustment, goods)) : [];
  return lines.find((line) => line?.contadoEm)?.contadoEm ?? count.createdAt ?? "";
}

const EXPLAINED = "gateway.ExplainedCount";
/** What a count has booked, and a mistake has explained. */
interface Explained {
  countId: string;
  part: PartMoved;
}

/**
 * A count that is over has corrected the mistake: what it has booked for it goes back, or it would be corrected twice. Answers
 * what of the movement no such count has explained.
 */
function correctOver(context: Context, movement: MovimentoEstoqueJson): MovimentoEstoqueJson {
  const { produtoId, estoqueId, createdAt = "", tipo, origem } = movement;
  // What was sold and comes back comes from its customer.
  if (tipo === "SAIDA" && origem !== "MANUAL") return movement;
  const counts = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId, estoqueId, origem: "AJUSTE", tipo: tipo === "SAIDA" ? "ENTRADA" : "SAIDA" },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: createdAt }],
    orderBy: [{ fieldName: "createdAt", direction: "ASC" }],
    limit: 0,
  });
  const open = new Map(byBatch(movement).map(({ id = "", quantidade }) => [id, quantidade]));
  const units = new Set(movement.serial?.ids);
  const explained: Explained[] = [];
  for (const count of counts) {
    if (count.estornadoPorId || count.estornoDeId || countedAt(context, count) < createdAt) continue;
    const { ids = [], serialNumbers = [] } = count.serial ?? {};
    const missed = ids.filter((id) => units.has(id)).length;
    const shares = byBatch(count).map((share) => {
      const left = ids.length ? missed : (open.get(share.id ?? "") ?? 0);
      return { ...share, gone: Math.max(0, Math.min(left, share.quantidade)) };
    });
    const gone = shares.reduce((sum, share) => sum + share.gone, 0);
    if (!explainedBy(movement.quantidade ?? 0, gone)) continue;
    for (const share of shares) open.set(share.id ?? "", (open.get(share.id ?? "") ?? 0) - share.gone);
    const partOf = (isGone: boolean): PartMoved => {
      const own = ids.flatMap((id, index) => (units.has(id) === isGone ? [{ id, number: serialNumbers[index]! }] : []));
      return {
        quantidade: round(isGone ? gone : count.quantidade! - gone, 6),
        lotes: shares.flatMap(({ gone: part, quantidade, ...batch }) => {
          const size = round(isGone ? part : quantidade - part, 6);
          return batch.id && size > 0 ? [{ ...batch, quantidade: size }] : [];
        }),
        serial: ids.length
          ? { ids: own.map(({ id }) => id), serialNumbers: own.map(({ number }) => number) }
          : undefined,
      };
    };
    keepRest(context, count, partOf(false));
    explained.push({ countId: count.id!, part: partOf(true) });
  }
  if (explained.length)
    context.store.put(EXPLAINED, context.orgId, { id: movement.id!, data: { explained } as unknown as JsonObject });
  const left = [...open.values()].reduce((sum, quantity) => sum + quantity, 0);
  const lotes = movement.lotes?.map((share) => ({ ...share, quantidade: open.get(share.id ?? "") }));
  return { ...movement, quantidade: round(left, 6), lotes };
}

followTakenBack((context, movement) => tellOpen(context, correctOver(context, movement)));

/** It was no mistake after all, so that the goods are missing for another reason: what the counts had booked holds again. */
followMovedAgain((context, { id = "" }, movement) => {
  const known = context.store.get(EXPLAINED, context.orgId, id)?.data.explained as Explained[] | undefined;
  if (!known) return;
  context.store.remove(EXPLAINED, context.orgId, id);
  for (const { countId, part } of known)
    movePart(context, context.records(MovimentoEstoqueSchema).get(countId), part, movement.id!);
});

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
  // Whoever counts names what stands on a shelf. What has got onto another product all the same can be taken off it.
  for (const line of lines.filter(({ quantidade }) => quantidade > 0)) {
    const product = context.records(ProdutoSchema).find(line.variationProductId || line.produtoId);
    refuseKit(product, "quantidade");
    if (product) checkVariation(product, line);
  }
  const contadoEm = new Date().toISOString();
  return context.transaction(() => {
    const moved = moveStock(context, document, lines);
    for (const movement of moved) {
      // A repeated call has told it already.
      if (movement.createdAt! >= contadoEm)
        tellOpenCounts(
          context,
          { estoqueId: movement.estoqueId, label },
          goodsOf(context, movement).map((goods) => ({ ...goods, contadoEm })),
          [movement],
        );
    }
    return moved;
  });
}
