/**
 * What is reported after a count, but had happened before it: bread of the morning is on the shelf, and its flour gone, when somebody counts at
 * noon. The count has found both as differences, which must not come a second time.
 */
import { AjusteEstoqueSchema, type AjusteEstoqueJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { ProdutoJson as LineJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { isStanding } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { isCounted, lineOfGoods, saveLines } from "../countLines.ts";
import { moveStock } from "./moveStock.ts";
import { bookedOf, goodsOf } from "./openCounts.ts";

/** What is made or carried is entered on the same day. */
const HOURS_BACK = 24;
/** That sold goods never left the shop may come out when their buyer reads his monthly bill. */
const SOLD_HOURS_BACK = 40 * 24;
const isOpen = ({ situacao }: AjusteEstoqueJson) => situacao !== "SITUACAO_FINALIZADO";

const lineIn = (context: Context, count: AjusteEstoqueJson, goods: LineJson): LineJson | undefined => {
  // The count may have brought the batch itself.
  const { batchNumber } = context.records(BatchSchema).find(goods.batch?.id ?? "") ?? {};
  const line =
    lineOfGoods(context, count, goods) ??
    (batchNumber ? lineOfGoods(context, count, { ...goods, batch: { batchNumber } }) : undefined);
  return line && isCounted(line) && !line.contadoDepois ? line : undefined;
};

/** How many more than expected a count has found, or below 0 how many fewer, without what was explained since. */
function foundBy(context: Context, count: AjusteEstoqueJson, goods: LineJson): number {
  const line = lineIn(context, count, goods);
  if (!line || isOpen(count)) return line?.diferenca ?? 0;
  const booked = context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origem: "AJUSTE", origemId: count.id, produtoId: productIdOf(goods) } })
    .filter(isStanding);
  return bookedOf(context, goods, booked);
}

/** The counts of a place that go on, or have ended since. */
function countsOf(context: Context, estoqueId: string | undefined, since: string): AjusteEstoqueJson[] {
  const counts = context.records(AjusteEstoqueSchema);
  const done = { match: { estoqueId, situacao: "SITUACAO_FINALIZADO" }, limit: 0 } as const;
  return [
    ...counts.list({ match: { estoqueId, situacao: "SITUACAO_PENDENTE" } }),
    ...counts.list({ ...done, conditions: [{ fieldName: "finalizadoEm", operator: "GT", value: since }] }),
  ];
}

/** Whether a count has found the greater part of these goods, or missed it, before anybody had reported them. */
const hasFound = (context: Context, count: AjusteEstoqueJson, movement: MovimentoEstoqueJson, since: string): boolean =>
  goodsOf(context, movement).some((goods) => {
    if ((lineIn(context, count, goods)?.contadoEm ?? "") <= since) return false;
    const moved = bookedOf(context, goods, [movement]);
    return Math.sign(moved) * foundBy(context, count, goods) * 2 > Math.abs(moved);
  });

/** Counts that go on, and have found these goods since a moment at which nobody had entered them. */
export const openWith = (
  context: Context,
  movements: readonly MovimentoEstoqueJson[],
  since: string,
): AjusteEstoqueJson[] =>
  context
    .records(AjusteEstoqueSchema)
    .list({ match: { situacao: "SITUACAO_PENDENTE" } })
    .filter((count) =>
      movements.some((movement) => movement.estoqueId === count.estoqueId && hasFound(context, count, movement, since)),
    );

/**
 * The count that has found these movements already, which only the user can tell: without an answer he is asked. `found` ends the question, such
 * as "já contou estes 2 un de Cadeira?". Goods that were elsewhere `awayUntil` then were counted later, or not at all.
 */
export function foundEarlier(
  context: Context,
  movements: readonly MovimentoEstoqueJson[],
  found: string,
  countedBefore?: boolean,
  awayUntil = "",
): string | undefined {
  if (countedBefore === false) return undefined;
  const earliest = new Date(Date.now() - (awayUntil ? SOLD_HOURS_BACK : HOURS_BACK) * 3_600_000).toISOString();
  const since = awayUntil > earliest ? awayUntil : earliest;
  for (const [estoqueId, moved] of Map.groupBy(movements, (movement) => movement.estoqueId)) {
    const counts = countsOf(context, estoqueId, since);
    const count = counts.find((one) => moved.some((movement) => hasFound(context, one, movement, since)));
    if (count && !countedBefore)
      throw new Refusal(409, "JA_CONTADO", `Quem fez o ajuste de estoque nº ${count.numero} ${found}`);
    if (count) return count.id;
  }
  return undefined;
}

/**
 * What comes back of a sale: goods that a count has found, since they had never left, are not in stock twice. Others of the same sale come back
 * only now.
 */
export function takeBackBesideCounts(
  context: Context,
  back: readonly MovimentoEstoqueJson[],
  found: string,
  countedBefore: boolean | undefined,
  soldAt = "",
): void {
  const countId = foundEarlier(context, back, found, countedBefore, soldAt);
  const counts = context.records(AjusteEstoqueSchema);
  for (const movement of countId ? back : [])
    if (hasFound(context, counts.get(countId!), movement, soldAt)) keepCounted(context, countId!, [movement]);
}

/** Lets what a count has found stand, although these movements came after it. Undone ones are handed in as their reversals. */
export function keepCounted(context: Context, countId: string, movements: readonly MovimentoEstoqueJson[]): void {
  const counts = context.records(AjusteEstoqueSchema);
  for (const movement of movements)
    for (const goods of goodsOf(context, movement)) {
      const count = counts.find(countId);
      const line = count && movement.estoqueId === count.estoqueId && lineIn(context, count, goods);
      if (!line) continue;
      const moved = bookedOf(context, goods, [movement]);
      if (isOpen(count)) {
        const saldo = round(Number(line.saldo ?? 0) + moved, 6);
        counts.update(countId, saveLines(context, count, [{ ...line, saldo }]), { version: false });
        continue;
      }
      const document = {
        ...{ origem: "AJUSTE" as const, origemId: countId, origemNumero: String(count.numero) },
        ...{ referencia: `Ajuste nº ${count.numero}`, motivo: `Já contado: ${movement.referencia}` },
      };
      const lineId = `${movement.id}/${goods.batch?.id ?? ""}`;
      moveStock(context, document, [
        // It stands for these movements alone: the count has found no difference that others could explain.
        {
          ...goods,
          produtoId: goods.produtoId!,
          lineId,
          estoqueId: count.estoqueId,
          quantidade: -moved,
          corrigeId: countId,
        },
      ]);
    }
}
