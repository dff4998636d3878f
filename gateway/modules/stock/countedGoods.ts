/** Goods to be counted, with their expected quantities. */
import {
  AjusteEstoqueSchema,
  type AjusteEstoqueJson,
  type ProdutoJson as LineJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { isKit } from "../../../src/modules/products/shared/composition.ts";
import { activeVariations } from "../../../src/modules/products/shared/variations.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { lineOfGoods, saveLines } from "./countLines.ts";
import { balanceAt } from "./balances.ts";
import { heldForOrders } from "./openOrders.ts";
import { besideBatches, heldBatches } from "./shared/batches.ts";
import { bookedOf } from "./shared/openCounts.ts";
import { categoriesWithin } from "../products/shared/categoryPaths.ts";
import { ownCode } from "../products/shared/find.ts";

export const isDone = ({ situacao }: AjusteEstoqueJson) => situacao === "SITUACAO_FINALIZADO";

/** What is expected in the location: the balance, and what open orders have taken from it too early. */
export function expected(
  context: Context,
  adjustment: AjusteEstoqueJson,
  line: LineJson,
): Pick<LineJson, "saldo" | "emPedidos"> {
  const balance = balanceOf(context, adjustment, line);
  const emPedidos = heldForOrders(context, adjustment, line, balance);
  return { saldo: round(balance + emPedidos, 6), emPedidos };
}

/** The balance now, or at the time of the count: of a batch, of goods without one, or of the whole product. */
function balanceOf(context: Context, { estoqueId = "" }: AjusteEstoqueJson, line: LineJson): number {
  const { produtoId = "", variationProductId, batch, contadoEm } = line;
  const id = variationProductId || produtoId;
  const product = context.records(ProdutoSchema).find(id);
  if (!batch?.id && !product?.hasBatchControl) return balanceAt(context, id, estoqueId, contadoEm);
  const now = batch?.id
    ? (context.records(BatchSchema).get(batch.id).quantity ?? 0)
    : besideBatches(context, product!, estoqueId);
  if (!contadoEm) return now;
  const since = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId: id, estoqueId },
    conditions: [{ fieldName: "createdAt", operator: "GT", value: contadoEm }],
    limit: 0,
  });
  return round(now - bookedOf(context, line, since), 6);
}

export function lineOf(context: Context, { estoqueNome }: AjusteEstoqueJson, line: LineJson): LineJson {
  const product = context.records(ProdutoSchema).find(productIdOf(line));
  if (!product) throw notFound("O produto não está mais no cadastro.");
  if (!line.variationProductId && activeVariations(product).length)
    throw invalid(
      `Escolha a variação de ${product.nome}: o estoque é de cada uma delas.`,
      "produto.variationProductId",
    );
  return {
    ...line,
    produtoNome: product.nome,
    codigo: ownCode(product),
    un: product.un,
    localizacao: product.localizacoes?.find((place) => place.estoqueNome === estoqueNome)?.localizacao,
    categoriaId: product.categoriaId,
    custoUnitario: product.custoMedio || product.precoCusto,
  };
}

/** Discontinued products are counted while there is stock. */
const isToCount = (product: ProdutoJson | undefined, estoqueId: string, isOnSale = false): boolean =>
  product !== undefined && (isOnSale || Boolean(product.estoques?.[estoqueId]?.quantidade));

/** Lines to count for a product: each variation, each batch with stock, and goods without a batch. */
function toCount(context: Context, { estoqueId = "" }: AjusteEstoqueJson, product: ProdutoJson): LineJson[] {
  const sizes = Object.values(product.variations ?? {});
  const known = new Set(sizes.map(({ id }) => id));
  // One that was taken out of the product may still lie there.
  const takenOut = sizes.length
    ? context
        .records(ProdutoSchema)
        .list({ match: { "variation.parentId": product.id }, limit: 0 })
        .flatMap(({ id }) => (known.has(id) ? [] : { id, active: false }))
    : [];
  const family = [...sizes, ...takenOut].filter(
    ({ id = "", active }) => id && isToCount(context.records(ProdutoSchema).find(id), estoqueId, active),
  );
  const goods = family.length
    ? family.map(({ id }) => ({ produtoId: product.id, variationProductId: id }))
    : [{ produtoId: product.id }];
  if (!product.hasBatchControl) return goods;
  return goods.flatMap((line: LineJson) => {
    const id = productIdOf(line);
    const batches = heldBatches(context, id, estoqueId).map((batch) => ({
      ...line,
      batch: { id: batch.id, batchNumber: batch.batchNumber },
    }));
    const isComplete = batches.length && !besideBatches(context, context.records(ProdutoSchema).get(id), estoqueId);
    return isComplete ? batches : [...batches, line];
  });
}

/** Adds a category to the count; answers the ids of its products. */
export function takeCategory(context: Context, ajusteId: string, id: string): string[] {
  const { id: categoriaId, nome: categoriaNome } = context.records(CategoriaSchema).get(id);
  const adjustments = context.records(AjusteEstoqueSchema);
  const { categorias = [], ...adjustment } = adjustments.get(ajusteId);
  const { estoqueId = "" } = adjustment;
  if (!categorias.some((other) => other.categoriaId === categoriaId)) {
    const now = new Date().toISOString();
    const added = { id: newId(), categoriaId, categoriaNome, createdAt: now, updatedAt: now };
    adjustments.update(ajusteId, { ...adjustment, categorias: [...categorias, added] }, { version: false });
  }
  const match = { categoriaId: categoriesWithin(context, [id]) };
  const products = context.records(ProdutoSchema).iterate({ match, orderBy: [{ fieldName: "nome" }] });
  // Skip variations, which are added with their product, and kits, which have no stock.
  return [...products].flatMap((product) =>
    product.variation?.parentId || isKit(product) || !isToCount(product, estoqueId, product.situacao !== "INATIVO")
      ? []
      : product.id!,
  );
}

/** Adds a product to the count; existing lines stay. */
export function takeProduct(context: Context, ajusteId: string, id: string): void {
  const adjustments = context.records(AjusteEstoqueSchema);
  const adjustment = adjustments.get(ajusteId);
  const product = context.records(ProdutoSchema).find(id);
  if (isDone(adjustment) || !product) return;
  const lines = toCount(context, adjustment, product).filter((line) => !lineOfGoods(context, adjustment, line));
  const saved = lines.map((line) => ({
    ...lineOf(context, adjustment, line),
    id: newId(),
    ...expected(context, adjustment, line),
  }));
  if (saved.length) adjustments.update(ajusteId, saveLines(context, adjustment, saved), { version: false });
}
