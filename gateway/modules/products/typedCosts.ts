/** Costs that were typed wrongly, and goods that were counted at them. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { isOtherUnit } from "../../../src/modules/nfe/shared/stockUnits.ts";
import { isStanding, sourceFacts } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { recostStock } from "../stock/shared/moveStock.ts";

export const timesOff = (one: number, other: number): number => Math.max(one / other, other / one);

/** Nobody changes a cost or price so far, unless it was typed wrongly or belongs to another unit. */
export const OTHER_SIZE = 2;

/**
 * Puts right what the first stock has cost, which was counted at the typed cost: 120,00 in place of 12,00 would stay in the average cost, and with it
 * in each sale's profit and in the inventory, until all is sold. Once goods were bought or made, their cost is known. Answers the average.
 */
export function correctedAverage(context: Context, stored: ProdutoJson, next: ProdutoJson): number {
  const { id = "", precoCusto: before = 0, custoMedio = 0 } = stored;
  const { precoCusto: now = 0 } = next;
  if (!custoMedio || !before || !now || timesOff(before, now) <= OTHER_SIZE || isOtherUnit(stored.un, next.un))
    return custoMedio;
  const entries = context.records(MovimentoEstoqueSchema).list({ match: { produtoId: id, tipo: "ENTRADA" } });
  if (entries.some(({ origem }) => sourceFacts(origem).bringsGoods)) return custoMedio;
  const counted = entries.filter((entry) => isStanding(entry) && (entry.custoUnitario || custoMedio) === before);
  recostStock(
    context,
    counted.map(({ origem, origemId = "" }) => ({
      document: { origem: origem as "AJUSTE", origemId },
      lineId: id,
      custoUnitario: now,
    })),
  );
  return context.records(ProdutoSchema).get(id).custoMedio ?? 0;
}
