/*
 * Registers how production losses are worked out: entries created within the period are taken from
 * recently changed orders, and each gives a cost under the user who reported it.
 */
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { between } from "../../core/filter.ts";
import { tellLosses } from "../stock/shared/losses.ts";

/** What is made costs no more than it is worth: the rest of its inputs went elsewhere. */
tellLosses("Perdas na produção em 28 dias, pelo custo dos insumos", (context, from, until) => {
  // Up to now, not `until`: an order may have changed again after the period.
  const changed = context
    .records(ProductionOrderSchema)
    .parts(["entries", "productId"], { conditions: between("updatedAt", from, new Date().toISOString()) });
  return [...changed]
    .flatMap(({ entries = [], productId = "" }) => entries.map((entry) => ({ ...entry, productId })))
    .filter(({ createdAt = "" }) => from <= createdAt && createdAt < until)
    .map(({ goodQuantity = 0, inputCost = 0, lostQuantity = 0, productId, userId }) => {
      const {
        valorUnitario = 0,
        precoComposicao = 0,
        precoCusto = 0,
      } = context.records(ProdutoSchema).find(productId) ?? {};
      const worth = Math.max(valorUnitario, precoComposicao, precoCusto);
      const lost = (inputCost * lostQuantity) / (goodQuantity + lostQuantity);
      // With 10 good and 2 lost pieces, inputs of 120 and a worth of 8, the larger of 20 and 40
      // counts.
      return { userId, cost: worth ? Math.max(lost, inputCost - worth * goodQuantity) : lost };
    });
});
