/** Stock at a time in the past: the current balance without later movements. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";

/** Balance of a product or variation in a location, now or at an earlier time. */
export function balanceAt(context: Context, produtoId: string, estoqueId: string, moment?: string): number {
  const now = context.records(ProdutoSchema).find(produtoId)?.estoques?.[estoqueId]?.quantidade ?? 0;
  if (!moment) return now;
  const since = (tipo: string) =>
    context.records(MovimentoEstoqueSchema).sum("quantidade", {
      match: { produtoId, estoqueId, tipo },
      conditions: [{ fieldName: "createdAt", operator: "GT", value: moment }],
    });
  return round(now - since("ENTRADA") + since("SAIDA"), 6);
}
