/** What there was of a product in the past: today's balance without what has moved since. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";

/** Of a product or a variation in one location, now or at an earlier moment. */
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
