import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { between } from "../../core/filter.ts";
import { tellLosses } from "../stock/shared/losses.ts";

tellLosses("Perdas na produção em 28 dias, pelo custo dos insumos", (context, from, until) => {
  const changed = context
    .records(ProductionOrderSchema)
    .parts(["entries"], { conditions: between("updatedAt", from, new Date().toISOString()) });
  return [...changed]
    .flatMap(({ entries = [] }) => entries)
    .filter(({ createdAt = "", lostQuantity }) => lostQuantity && from <= createdAt && createdAt < until)
    .map(({ goodQuantity = 0, inputCost = 0, lostQuantity = 0, userId }) => ({
      userId,
      cost: (inputCost * lostQuantity) / (goodQuantity + lostQuantity),
    }));
});
