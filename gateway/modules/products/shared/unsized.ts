import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";

/** What there is of a product beside its variations, also those that were taken out: it came in before the product had any. */
export const unsizedStock = (context: Context, { id, quantidadeEstoqueTotal = 0 }: ProdutoJson): number =>
  round(
    quantidadeEstoqueTotal -
      context.records(ProdutoSchema).sum("quantidadeEstoqueTotal", { match: { "variation.parentId": id } }),
    6,
  );
