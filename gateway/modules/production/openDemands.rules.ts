/** Production and sales: open demands, and pieces that were made but have not left yet. */
import type { ItemComposicaoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProductionOrderService, type OpenDemandJson } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { byUrgency, exactQuantity } from "../../../src/modules/production/shared/allocation.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { goneOf, hasLeft, isServed, isWaiting, itemsOf, madeOf, openDemandsOf } from "./demands.ts";
import { productionOrders } from "./orders.ts";
import { ownCode } from "../products/shared/find.ts";
import { usableStock } from "../stock/shared/batches.ts";
import { trucksOf } from "../stock/shared/whereabouts.ts";

/**
 * Computed at each call, so the window rolls: daysAgo(90) is this very moment minus 90 × 24 hours,
 * not the start of a calendar day.
 */
const daysAgo = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();

/** Sales for which goods may have to be made: open ones, and those that were paid in advance for another day. */
function* waitingSales(context: Context): Generator<PedidoJson> {
  const records = context.records(PedidoSchema);
  yield* records.iterate({ match: { situacao: "PENDENTE" } });
  // Closed sales need both a recent closing and a promised day. Those without a day, or closed
  // longer ago, can still turn up through lackingDemands. The two queries ask for different values
  // of situacao, so a sale doesn't come twice.
  yield* records.iterate({
    match: { situacao: "FECHADO" },
    conditions: [
      { fieldName: "dataHoraFechamento", operator: "GTE", value: daysAgo(90) },
      { fieldName: "previsaoEntrega", operator: "NOT_NULL" },
    ],
  });
}

/**
 * Closed sales whose goods can't have left, since the stock lacks them: paid before they were made, and promised for no day or
 * for one that is over. Whoever bought last is still waiting; who gave no name has taken his along.
 */
function* lackingDemands(context: Context, { id, quantidadeEstoqueTotal = 0 }: ProdutoJson): Generator<OpenDemandJson> {
  // A stock of -10 gives a shortage of 10. With a stock of zero or more nothing is missing, and
  // the generator ends before it queries any movement.
  let lacking = -quantidadeEstoqueTotal;
  if (lacking <= 0) return;
  const seen = new Set<string>();
  const sold = context.records(MovimentoEstoqueSchema).iterate({
    match: { produtoId: id, origem: "VENDA" },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: daysAgo(30) }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    // Some sell for months without reporting what they make.
    limit: 50,
  });
  for (const { origemId = "" } of sold) {
    if (lacking <= 0) return;
    // A sale can have several movements of the same product. Looking at it once keeps its quantity
    // from being taken off the shortage twice.
    const sale = seen.has(origemId) ? undefined : context.records(PedidoSchema).find(origemId);
    seen.add(origemId);
    if (!sale || !isWaiting(sale)) continue;
    const { situacao, tipo, dataHoraEntrega, pessoa } = sale;
    // A sale that fails this test is not listed, but it still uses up its share of the shortage
    // below. Otherwise that share would be blamed on an older sale.
    const mayWait = situacao === "FECHADO" && tipo !== CONTRACT && !dataHoraEntrega && pessoa?.id;
    for (const demand of openDemandsOf(context, sale).filter(({ productId }) => productId === id)) {
      const openQuantity = Math.min(demand.openQuantity!, lacking);
      if (mayWait && openQuantity) yield { ...demand, openQuantity };
      // Takes off what was not made, rather than openQuantity, because pieces that are only
      // planned are missing from the stock too. With a shortage of 10, Lia's latest sale of 6
      // leaves 4 for Noé's earlier one. If an order already plans Lia's 6, her openQuantity is 0
      // and she is not listed, yet Noé still gets 4 and not 10.
      lacking = exactQuantity(lacking - Math.max(0, demand.quantity! - madeOf(context, sale, demand.saleOrderItemId)));
    }
  }
}

// Works in two ways. With a saleOrderId it shows that one sale, including demands that are already
// covered, and skips the search for shortages. Without one it goes through the waiting sales,
// keeps what is still open, and adds what the stock lacks.
rule(ProductionOrderService.method.openDemands, ({ productId, saleOrderId }, context) => {
  const products = new Map(
    context
      .records(ProdutoSchema)
      .list({ match: { composto: true, composicaoFixa: true } })
      .map((product) => [product.id!, product]),
  );
  const isAsked = ({ id }: ProdutoJson) => !productId || id === productId;
  // Searches all levels of a composition. A basket that is put together at the sale is not in
  // products itself, but the jam in it is, so the basket's sale counts. The default of an empty
  // list ends the recursion.
  const hasMade = (parts: readonly ItemComposicaoJson[] = []): boolean =>
    parts.some(({ produtoId, itemId, composicao }) => products.has(produtoId || itemId || "") || hasMade(composicao));
  const isMadeHere = (line: PedidoProdutoJson) => products.has(productIdOf(line)) || hasMade(line.composicao);
  const sales = saleOrderId ? [context.records(PedidoSchema).get(saleOrderId)] : waitingSales(context);
  const demands: OpenDemandJson[] = [];
  const add = (demand: OpenDemandJson, product: ProdutoJson) =>
    demands.push({
      ...demand,
      productName: product.nome,
      productCode: ownCode(product),
      unit: product.un,
      availableStock: usableStock(context, product),
    });
  for (const sale of sales) {
    // Return early: most sales have no products that are made here.
    if (!isWaiting(sale) || !sale.produtos?.some(isMadeHere)) continue;
    // Checked before openDemandsOf, so that served sales cost no further work. A sale that was
    // asked for by its id is shown regardless.
    if (!saleOrderId && isServed(sale)) continue;
    for (const demand of openDemandsOf(context, sale)) {
      const product = products.get(demand.productId!);
      if (!product || !isAsked(product) || (!saleOrderId && !demand.openQuantity)) continue;
      add(demand, product);
    }
  }
  // A closed sale that is promised for a coming day can be found by waitingSales and again by
  // lackingDemands when the stock is negative. The item ids collected here keep it from being
  // listed twice.
  const listed = new Set(demands.map(({ saleOrderItemId }) => saleOrderItemId));
  for (const product of saleOrderId ? [] : [...products.values()].filter(isAsked))
    for (const demand of lackingDemands(context, product))
      if (!listed.has(demand.saleOrderItemId)) add(demand, product);
  return { demands: demands.sort(byUrgency) };
});

rule(ProductionOrderService.method.readySales, (_request, context) => {
  const conditions = [
    { fieldName: "createdAt", operator: "GTE", value: daysAgo(90) },
    { fieldName: "demands[*].fulfilledQuantity", operator: "GTE", value: "0.00001" },
  ] as const;
  const made = new Map<string, number>();
  const ids = new Set<string>();
  for (const { demands = [] } of productionOrders(context).iterate({ conditions: [...conditions] })) {
    for (const { saleOrderId = "", saleOrderItemId = "", fulfilledQuantity = 0 } of demands) {
      if (fulfilledQuantity) ids.add(saleOrderId);
      // Several orders may make parts of one item: 2 from one and 3 from another add up to 5. A
      // demand with nothing made is entered as 0 on purpose, so that its item is listed and keeps
      // isComplete false.
      made.set(saleOrderItemId, exactQuantity((made.get(saleOrderItemId) ?? 0) + fulfilledQuantity));
    }
  }
  // Without ids the query is skipped, since an empty list of ids would stand for no restriction,
  // as it does in listFilter.
  const sales = (ids.size ? context.records(PedidoSchema).list({ ids: [...ids] }) : []).filter(
    (sale) => isWaiting(sale) && !hasLeft(sale),
  );
  const trucks = trucksOf(
    context,
    sales.map(({ id = "" }) => id),
  );
  const madeFor = (sale: PedidoJson) => itemsOf(context, sale).filter(({ id }) => made.has(id));
  // Whether everything that was made for the sale is on a truck.
  const isOnRoad = (sale: PedidoJson) => {
    const items = madeFor(sale);
    const gone = goneOf(context, sale, trucks);
    // More may have been made than the sale now wants: with 6 made and a quantity of 4, it is
    // enough that 4 are gone. The length is tested because every() is true for an empty list.
    return items.length > 0 && items.every((item) => gone(item) >= Math.min(made.get(item.id)!, item.quantity));
  };
  return {
    sales: sales
      .filter((sale) => !isOnRoad(sale))
      .map((sale) => {
        const items = madeFor(sale);
        return {
          saleOrderId: sale.id,
          saleOrderNumber: String(sale.numero ?? 0),
          customerName: sale.pessoa?.nome,
          deliveryDate: sale.previsaoEntrega,
          isComplete: items.every(({ id, quantity }) => made.get(id)! >= quantity),
          items: items.map(({ id, name, unit, quantity }) => ({
            productName: name,
            unit,
            quantity,
            madeQuantity: made.get(id),
          })),
        };
      }),
  };
});
