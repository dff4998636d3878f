/** Keeps simultaneous counts of the same goods from booking a difference twice. */
import { AjusteEstoqueSchema, type ProdutoJson as LineJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { isStanding } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { unsizedStock } from "../../products/shared/unsized.ts";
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

/** Difference that was booked for a line's goods: of its batch, or of goods without one. Serial numbers are compared one by one. */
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
 * Adjusts other open counts after one was booked. Later counts now compare with the corrected stock; earlier ones are outdated, and correct
 * nothing.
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

/** The goods of a movement, in the form in which counts name them. */
export function goodsOf(
  context: Context,
  { produtoId = "", produtoPaiId, lotes = [] }: MovimentoEstoqueJson,
): LineJson[] {
  const goods = produtoPaiId ? { produtoId: produtoPaiId, variationProductId: produtoId } : { produtoId };
  const hasBatches = lotes.length && context.records(ProdutoSchema).find(produtoId)?.hasBatchControl;
  return hasBatches ? lotes.map(({ id }) => ({ ...goods, batch: { id } })) : [goods];
}

/**
 * The part of a count's difference that is explained by an undone movement. If it is the greater part of the movement, that was a mistake, which
 * the count has found; a smaller part has another reason.
 */
const explainedBy = (movement: number, difference: number): number =>
  difference * 2 > movement ? Math.min(difference, movement) : 0;

/** Adjusts open counts that have already found the difference of an undone movement. */
function tellOpen(context: Context, movement: MovimentoEstoqueJson): void {
  const { estoqueId, createdAt = "", serial } = movement;
  // Serial numbers are compared when the count is finalised.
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

/** Time at which the goods were counted, which may be long before finalising. */
export function countedAt(context: Context, count: MovimentoEstoqueJson): string {
  const adjustment = context.records(AjusteEstoqueSchema).find(count.origemId ?? "");
  const lines = adjustment ? goodsOf(context, count).map((goods) => lineOfGoods(context, adjustment, goods)) : [];
  return lines.find((line) => line?.contadoEm)?.contadoEm ?? count.createdAt ?? "";
}

const EXPLAINED = "gateway.ExplainedCount";
/** A part of a booked difference that an undone movement explains. */
interface Explained {
  countId: string;
  part: PartMoved;
}

/**
 * Reverses differences that finalised counts have booked because of an undone movement; it would be corrected twice otherwise. Answers them, and
 * the rest of the movement. `ownId` is the id by which differences name the movement that was made again.
 */
function correctOver(
  context: Context,
  movement: MovimentoEstoqueJson,
  ownId: string,
): { rest: MovimentoEstoqueJson; explained: Explained[] } {
  const { produtoId, estoqueId, createdAt = "", tipo, origem } = movement;
  // Returned sales come from the customer, so no count has missed them.
  if (tipo === "SAIDA" && origem !== "MANUAL") return { rest: movement, explained: [] };
  // The first count after the movement has found it, even if a rest of that count was booked again later.
  const counts = context
    .records(MovimentoEstoqueSchema)
    .list({
      match: { produtoId, estoqueId, origem: "AJUSTE", tipo: tipo === "SAIDA" ? "ENTRADA" : "SAIDA" },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: createdAt }],
      limit: 0,
    })
    .filter(isStanding)
    .map((count) => ({ count, moment: countedAt(context, count) }))
    .filter(({ count, moment }) => (count.corrigeId ? count.corrigeId === ownId : moment >= createdAt))
    .toSorted((a, b) => a.moment.localeCompare(b.moment));
  const open = new Map(byBatch(movement).map(({ id = "", quantidade }) => [id, quantidade]));
  const units = new Set(movement.serial?.ids);
  const explained: Explained[] = [];
  for (const { count } of counts) {
    const { ids = [], serialNumbers = [] } = count.serial ?? {};
    const missed = ids.filter((id) => units.has(id)).length;
    const shares = byBatch(count).map((share) => {
      const left = ids.length ? missed : (open.get(share.id ?? "") ?? 0);
      return { ...share, gone: Math.max(0, Math.min(left, share.quantidade)) };
    });
    const gone = shares.reduce((sum, share) => sum + share.gone, 0);
    // What was booked again because of this movement is explained by it, however little it is.
    if (!(count.corrigeId ? gone : explainedBy(movement.quantidade ?? 0, gone))) continue;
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
  const left = [...open.values()].reduce((sum, quantity) => sum + quantity, 0);
  const lotes = movement.lotes?.map((share) => ({ ...share, quantidade: open.get(share.id ?? "") }));
  return { rest: { ...movement, quantidade: round(left, 6), lotes }, explained };
}

followTakenBack((context, parts, id = "") => {
  const explained = parts.flatMap((part) => {
    const over = correctOver(context, part, id);
    tellOpen(context, over.rest);
    return over.explained;
  });
  if (id && explained.length)
    context.store.put(EXPLAINED, context.orgId, { id, data: { explained } as unknown as JsonObject });
});

/** The movement was made again after all, so restore the differences that the counts had booked because of it. */
followMovedAgain((context, { id = "" }, movement) => {
  const known = context.store.get(EXPLAINED, context.orgId, id)?.data.explained as Explained[] | undefined;
  if (!known) return;
  context.store.remove(EXPLAINED, context.orgId, id);
  for (const { countId, part } of known) {
    const count = context.records(MovimentoEstoqueSchema).get(countId);
    movePart(context, count, { ...part, corrigeId: movement.id }, movement.id!);
  }
});

/** Permission for setting the stock to a counted quantity. */
export const COUNT_STOCK = "estoque.produto.movimentoestoque";

/** Books the difference to a quantity counted outside of a stock count: in a form or a file. */
export function bookCounted(
  context: Context,
  document: StockDocument,
  label: string,
  lines: readonly StockLine[],
): MovimentoEstoqueJson[] {
  context.demand(COUNT_STOCK);
  // Whoever counts names what stands on a shelf. What has got onto another product all the same can be taken off it.
  for (const line of lines) {
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    if (line.quantidade > 0) refuseKit(product, "quantidade");
    const isThere = () => line.quantidade < 0 && unsizedStock(context, product!) + line.quantidade >= 0;
    if (product && hasVariations(product) && !isThere()) checkVariation(product, line);
  }
  const contadoEm = new Date().toISOString();
  return context.transaction(() => {
    const moved = moveStock(context, document, lines);
    for (const movement of moved) {
      // Booked already, by an earlier call.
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
