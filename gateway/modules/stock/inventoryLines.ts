/** Creates and stores the lines of inventory lists. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";
import { AjusteEstoqueSchema, type ProdutoJson as CountedJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import {
  InventarioLinhasSchema,
  InventarioSchema,
  type InventarioItemJson,
  type InventarioJson,
} from "#schema/inventario/inventario_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, lineTotal, round } from "../../../src/core/money/money.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold, type Query } from "../../core/filter.ts";
import { localDay } from "../../core/zone.ts";
import { countLines, isCounted } from "./countLines.ts";
import { heldAt } from "./openOrders.ts";
import { categoriesWithin } from "../products/shared/categoryPaths.ts";
import { ownCode } from "../products/shared/find.ts";

/** What counts had found by then and have booked since: shops count on the last evening of a year, and finalise it in the next one. */
function foundBefore(
  context: Context,
  moment: number,
  later: { match: { estoqueId?: string }; conditions: FilterConditionJson[] },
): Map<string, number> {
  const movements = context.records(MovimentoEstoqueSchema);
  const found = new Map<string, number>();
  const isLater = ({ contadoEm = "" }: CountedJson) => !(Date.parse(contadoEm) <= moment);
  const ofCounts = { ...later, match: { ...later.match, origem: "AJUSTE" } };
  for (const origemId of movements.countValues({ fieldName: "origemId" }, ofCounts).keys()) {
    const count = context.records(AjusteEstoqueSchema).find(origemId);
    const lines = count ? countLines(context, count).filter(isCounted) : [];
    if (lines.every(isLater)) continue;
    // What was counted again later, or put right after the booking, belongs to its own day.
    const left = new Set(lines.filter(isLater).map(productIdOf));
    const booked = { ...ofCounts, match: { ...ofCounts.match, origemId }, orderBy: [{ fieldName: "createdAt" }] };
    for (const { produtoId = "", tipo, quantidade = 0, estornoDeId } of movements.iterate(booked)) {
      if (estornoDeId) left.add(produtoId);
      if (left.has(produtoId)) continue;
      found.set(produtoId, (found.get(produtoId) ?? 0) + (tipo === "SAIDA" ? -quantidade : quantidade));
    }
  }
  return found;
}

/** Quantity moved since the time, by product; variations count separately. */
function movedSince(context: Context, moment: number, estoqueId = ""): (product: ProdutoJson) => number {
  if (moment >= Date.now()) return () => 0;
  const conditions = [{ fieldName: "createdAt", operator: "GT" as const, value: new Date(moment).toISOString() }];
  const match = estoqueId ? { estoqueId } : {};
  const [came, went] = ["ENTRADA", "SAIDA"].map((tipo) =>
    context.records(MovimentoEstoqueSchema).sumBy("quantidade", "produtoId", { match: { tipo, ...match }, conditions }),
  );
  const found = foundBefore(context, moment, { match, conditions });
  return ({ id = "" }) => (came.get(fold(id)) ?? 0) - (went.get(fold(id)) ?? 0) - (found.get(id) ?? 0);
}

/** Average cost at that time of products with later entries; all others still have it. */
function costsThen(context: Context, moment: number): Map<string, number> {
  const costs = new Map<string, number>();
  if (moment >= Date.now()) return costs;
  const conditions = [{ fieldName: "createdAt", operator: "GT" as const, value: new Date(moment).toISOString() }];
  for (const { produtoId = "", estornoDeId, custoMedioAnterior = 0 } of context
    .records(MovimentoEstoqueSchema)
    .iterate({ match: { tipo: "ENTRADA" }, conditions, orderBy: [{ fieldName: "createdAt" }] })) {
    // Ignore cancellations, which return goods at their old cost.
    if (!estornoDeId && !costs.has(produtoId)) costs.set(produtoId, custoMedioAnterior);
  }
  return costs;
}

const held = ({ estoques = {}, quantidadeEstoqueTotal = 0 }: ProdutoJson, estoqueId = "") =>
  estoqueId ? (estoques[estoqueId]?.quantidade ?? 0) : quantidadeEstoqueTotal;

function lineOf(
  product: ProdutoJson,
  quantidade: number,
  cost = product.custoMedio,
  parent?: ProdutoJson,
): InventarioItemJson {
  const prices = {
    precoCusto: cost || product.precoCusto || parent?.precoCusto || 0,
    precoVendaAtacado: precoDeVenda(product, "atacado", parent),
    valorUnitario: precoDeVenda(product, "avista", parent),
    precoVendaAprazo: precoDeVenda(product, "aprazo", parent),
  };
  // Goods sold before they came in have a negative quantity, which counts as 0 in the value.
  const total = (price: number) => fromCents(lineTotal(price, Math.max(0, quantidade)));
  return {
    id: product.id,
    produtoId: product.id,
    produtoNome: product.nome,
    codigo: ownCode(product) || parent?.codigoProduto,
    un: product.un,
    quantidade,
    ...prices,
    totalCusto: total(prices.precoCusto),
    totalAtacado: total(prices.precoVendaAtacado),
    total: total(prices.valorUnitario),
    totalAprazo: total(prices.precoVendaAprazo),
  };
}

/** The products at that time, including those deleted since, which the tax office requires. */
function* productsThen(context: Context, moment: number, query: Query<ProdutoJson>): Generator<ProdutoJson> {
  const products = context.records(ProdutoSchema);
  yield* products.iterate(query);
  const since = new Date(moment).toISOString();
  for (const { data, deletedAt = "" } of products.hidden(query)) if (deletedAt > since) yield data;
}

function makeLines(
  context: Context,
  { data, estoqueId, categoriaId }: InventarioJson,
  inOrders: ReadonlyMap<string, number>,
): InventarioItemJson[] {
  const { end } = localDay(Date.parse(data!));
  const [moved, costs] = [movedSince(context, end, estoqueId), costsThen(context, end)];
  const quantityOf = (product: ProdutoJson) =>
    round(held(product, estoqueId) - moved(product) + (inOrders.get(product.id!) ?? 0), 6);
  const family = new Map<string, ProdutoJson>();
  const children: [ProdutoJson, number][] = [];
  const lines: InventarioItemJson[] = [];
  const query = categoriaId ? { match: { categoriaId: categoriesWithin(context, [categoriaId]) } } : {};
  for (const product of productsThen(context, end, query)) {
    const quantity = quantityOf(product);
    if (product.variation?.parentId) children.push([product, quantity]);
    else if (Object.keys(product.variations ?? {}).length) family.set(product.id!, product);
    else if (quantity) lines.push(lineOf(product, quantity, costs.get(product.id!)));
  }
  // Subtract variations from their parent's balance, which includes them.
  const rest = new Map([...family].map(([id, parent]) => [id, quantityOf(parent)]));
  for (const [product, quantity] of children) {
    const parentId = product.variation!.parentId!;
    if (rest.has(parentId)) rest.set(parentId, round(rest.get(parentId)! - held(product, estoqueId), 6));
    if (quantity) lines.push(lineOf(product, quantity, costs.get(product.id!), family.get(parentId)));
  }
  for (const [id, quantity] of rest) if (quantity) lines.push(lineOf(family.get(id)!, quantity, costs.get(id)));
  const order = new Intl.Collator("pt-BR");
  return lines.sort((a, b) => order.compare(a.produtoNome!, b.produtoNome!));
}

function heldFor(context: Context, { data, estoqueId }: InventarioJson) {
  const end = new Date(Math.min(localDay(Date.parse(data!)).end, Date.now())).toISOString();
  return heldAt(context, end, estoqueId);
}

/** Makes the compressed lines of a list, and its totals. */
export function makeList(context: Context, inventory: InventarioJson) {
  const { of, count: totalPedidos } = heldFor(context, inventory);
  const itens = makeLines(context, inventory, inventory.comPedidos ? of : new Map());
  const sum = (member: "totalCusto" | "totalAtacado" | "total" | "totalAprazo") =>
    fromCents(itens.reduce((cents, line) => cents + Math.round(line[member]! * 100), 0));
  return {
    conteudo: zstdCompressSync(JSON.stringify(itens)).toString("base64"),
    head: {
      totalItens: itens.length,
      totalPedidos,
      totalCusto: sum("totalCusto"),
      totalAtacado: sum("totalAtacado"),
      total: sum("total"),
      totalAprazo: sum("totalAprazo"),
    },
  };
}

/** Whether two lists have the same lines. */
export const isSameList = (one: InventarioJson, other: InventarioJson) =>
  Boolean(one.comPedidos) === Boolean(other.comPedidos) &&
  one.estoqueId === other.estoqueId &&
  one.categoriaId === other.categoriaId &&
  dayOf(one.data!) === dayOf(other.data!);

export function storeList(
  context: Context,
  inventory: InventarioJson,
  { conteudo, head }: ReturnType<typeof makeList>,
): void {
  const id = inventory.id!;
  const inventories = context.records(InventarioSchema);
  const lines = context.records(InventarioLinhasSchema);
  context.transaction(() => {
    const stored = inventories.get(id);
    if (!isSameList(stored, inventory)) throw invalid("O inventário mudou enquanto a lista era gerada. Gere de novo.");
    if (!lines.find(id)) lines.create({}, id);
    lines.update(id, { conteudo }, { version: false });
    inventories.update(id, { ...stored, ...head, geradoEm: new Date().toISOString(), mudouEm: undefined });
  });
}

export function linesOf(context: Context, id = ""): InventarioItemJson[] {
  const { itens = [], conteudo } = context.records(InventarioLinhasSchema).find(id) ?? {};
  return conteudo
    ? (JSON.parse(zstdDecompressSync(Buffer.from(conteudo, "base64")).toString()) as InventarioItemJson[])
    : itens;
}

/** What a list says of each of its goods; prices are always those of the day on which it is made. */
const saidOf = (lines: readonly InventarioItemJson[]): string =>
  JSON.stringify(lines.map(({ id, quantidade, precoCusto }) => [id, quantidade, precoCusto]).toSorted());

/** Whether a list still says what there was on its day. */
export function isAsMade(context: Context, id: string): boolean {
  const inventory = context.records(InventarioSchema).get(id);
  const inOrders = inventory.comPedidos ? heldFor(context, inventory).of : new Map<string, number>();
  return saidOf(linesOf(context, id)) === saidOf(makeLines(context, inventory, inOrders));
}
