/** Purchase suggestions: what will be sold until the next delivery, or what is missing up to the maximum. */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import {
  SugestaoComprasService,
  type AnalisaRequestJson,
  type ItemGeracaoJson,
  type SugestaoJson,
} from "#schema/sugestaocompras/sugestao_compras_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import { stockParts, withLoss } from "../../../src/modules/products/shared/composition.ts";
import { sourceFacts, sourcesWhere } from "../../../src/modules/stock/shared/sources.ts";
import { hasVariations } from "../../../src/modules/products/shared/variations.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { categoriesWithin } from "../products/shared/categoryPaths.ts";
import { ownCode } from "../products/shared/find.ts";
import { parentOf } from "../products/shared/prices.ts";
import { stockLimits } from "../products/shared/stockLimits.ts";
import { makePurchaseOrders, type PurchaseRow, quantitiesOnOrder } from "../purchasing/shared/orders.ts";
import { makeQuotation } from "../purchasing/shared/quotations.ts";
import { usableStock, usableStocks } from "./shared/batches.ts";

const DAY = 86_400_000;
const CONSUMPTION = sourcesWhere("isConsumption");
/** Bring back what had left with a sale: given back by its buyer, or only rented or lent. */
const RETURNS = ["DEVOLUCAO", "CUSTODIA"];
/**
 * CFOPs without their first digit. NO_SALES puts 5 and 6 before each, so "152" covers 5152 and
 * 6152. They are apart from the supplier codes because isForBranch tests for transfers alone.
 */
const transfers = ["151", "152", "155", "156", "408", "409", "658", "659"];
const toSuppliers = ["201", "202", "208", "209", "210", "410", "411", "412", "413", "556", "660", "661", "662"];
/** CFOPs under which goods leave without being sold. */
const NO_SALES = ["5", "6"].flatMap((group) => [...transfers, ...toSuppliers].map((operation) => group + operation));
const PURCHASES = sourcesWhere("isPurchase");

/**
 * Quantities sold or used since a time, by product. What production has used is left out where inputs follow from the recipes of
 * what was sold: they would count twice.
 */
function soldSince(context: Context, moment: number, withProduction: boolean): (id: string) => number {
  // Starts from the sum of what went out, then corrects it in two passes: movements that give back
  // or correct, and authorised invoices whose goods left without a sale. All keys are folded ids,
  // and so must be any id looked up later.
  const movements = context.records(MovimentoEstoqueSchema);
  const since = { fieldName: "createdAt", operator: "GTE" as const, value: new Date(moment).toISOString() };
  const sold = movements.sumBy("quantidade", "produtoId", {
    match: { tipo: "SAIDA", origem: CONSUMPTION.filter((origem) => withProduction || origem !== "PRODUCAO") },
    conditions: [since],
  });
  const isConsumption = ({ origem }: MovimentoEstoqueJson) =>
    sourceFacts(origem).isConsumption || RETURNS.includes(origem!);
  /** Subtract returns and corrections. */
  const counts = ({ origem, tipo, estornoDeId, corrigeId }: MovimentoEstoqueJson): boolean => {
    // A correction or a reversal is judged by the movement it refers to, which may be older than
    // the window.
    const earlier = estornoDeId || corrigeId ? movements.find((estornoDeId || corrigeId)!) : undefined;
    // A correction matters only if it corrects consumption or a return. If the earlier movement
    // can't be found, its source is unknown.
    if (origem === "CORRECAO") return isConsumption(earlier ?? {});
    // A reversal takes off only what the sum contains. If a sale from before the window is
    // reversed within it, subtracting would lower the sales of other days.
    if (estornoDeId) return Boolean(earlier && Date.parse(earlier.createdAt!) >= moment);
    // Ignore entries from production, which are no returns.
    return origem !== "PRODUCAO" || (tipo === "SAIDA" && withProduction);
  };
  // What left under a consumption source is in the sum already, so only its entries are read here.
  // Returns and corrections are read in both directions.
  const queries = [{ tipo: "ENTRADA", origem: CONSUMPTION }, { origem: [...RETURNS, "CORRECAO"] }];
  for (const match of queries) {
    for (const movement of movements.iterate({ match, conditions: [since] })) {
      const { produtoId = "", tipo, quantidade = 0 } = movement;
      // An entry lowers the sum and an exit raises it, so a return that is itself undone counts as
      // sold again.
      if (counts(movement))
        sold.set(fold(produtoId), (sold.get(fold(produtoId)) ?? 0) + (tipo === "SAIDA" ? quantidade : -quantidade));
    }
  }
  // The goods on these invoices left stock like sales, so the sum includes them until they are
  // taken off here.
  const notes = {
    match: { tipo: "nfe", situacao: "AUTORIZADA", "produtos[*].cfop": NO_SALES },
    conditions: [{ ...since, fieldName: "dataHoraEmissao" }],
  };
  // A branch buys for itself what it sells, but what is made here has to be made again.
  const isForBranch = ({ cfop = "", ...item }: NfeProdutoJson) =>
    transfers.includes(cfop.slice(1)) && context.records(ProdutoSchema).find(productIdOf(item))?.composicaoFixa;
  for (const { produtos = [] } of context.records(NfeSchema).iterate(notes)) {
    for (const item of produtos) {
      const id = fold(productIdOf(item));
      // The filter finds whole invoices, which may have ordinary sales on other lines, so the CFOP
      // is tested again for each item. A product with no sum has nothing to subtract from.
      if (NO_SALES.includes(item.cfop ?? "") && sold.has(id) && !isForBranch(item))
        sold.set(id, sold.get(id)! - stockQuantity(item));
    }
  }
  // More may have come back than went out within the window, and that must not become negative
  // demand.
  return (id) => round(Math.max(0, sold.get(fold(id)) ?? 0), 6);
}

/** Supplier and price of the last purchase. */
function lastPurchase(
  context: Context,
  product: ProdutoJson,
): Pick<SugestaoJson, "vendorId" | "vendorName" | "lastPurchasePrice" | "unitPrice"> {
  // Neither a reversed purchase nor the reversal itself tells what was last paid.
  const query = {
    match: { produtoId: product.id, tipo: "ENTRADA", origem: PURCHASES },
    conditions: [
      { fieldName: "estornadoPorId", operator: "NULL" as const },
      { fieldName: "estornoDeId", operator: "NULL" as const },
    ],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }],
  };
  const movements = context.records(MovimentoEstoqueSchema);
  const last = movements.first(query);
  // If the latest purchase names nobody, the supplier comes from the latest one that does.
  // Supplier and price can thus come from different purchases.
  const supplied =
    !last || last.pessoaId
      ? last
      : movements.first({
          ...query,
          conditions: [...query.conditions, { fieldName: "pessoaId", operator: "NOT_NULL" }],
        });
  // The `||` makes a cost of zero fall back to the next price, just like a missing one.
  return {
    vendorId: supplied?.pessoaId,
    vendorName: supplied?.pessoaNome,
    lastPurchasePrice: last?.custoUnitario || product.precoUltimaCompra,
    unitPrice: product.precoCusto || product.custoMedio,
  };
}

/** Rounds up to whole units, unless the product can be divided. */
function toBuy(needed: number, { isFracionavel }: ProdutoJson): number {
  // Rounding to 6 places first removes floating-point noise, which would otherwise push
  // 3.0000000001 up to 4.
  const exact = Math.max(0, round(needed, 6));
  // A divisible product is rounded up to thousandths: 16.25 stays 16.25, where whole units give
  // 17. The product is rounded once more because multiplying by 1000 can bring noise back.
  return isFracionavel ? Math.ceil(round(exact * 1000, 3)) / 1000 : Math.ceil(exact);
}

/**
 * Carries the whole product beside its row, so that later steps can follow its recipe and prices
 * without loading it again.
 */
interface Analysed {
  product: ProdutoJson;
  row: SugestaoJson;
  /** Quantity in stock, on order or suggested, beyond the product's own need. */
  spare: number;
}

/** Required quantity of a product, and how much of it is reserved. */
function needOf(
  there: number,
  { minimum, maximum }: { minimum: number; maximum: number },
  dailySales: number,
  { method, leadTimeDays = 0, coverageDays = 0 }: AnalisaRequestJson,
): { wanted: number; kept: number } {
  // Any other method counts as consumption here; the rule for `analisa` has refused unknown ones
  // before.
  const isByMinimum = method === "MINIMO";
  // A product with a minimum but no maximum is filled to its minimum. By consumption, 2 a day for
  // 7 + 30 days make 74.
  const wanted = isByMinimum ? Math.max(maximum, minimum) : dailySales * (leadTimeDays + coverageDays);
  // A negative balance must be filled up, whatever the minimum.
  const isShort = there < 0 || (minimum > 0 && there <= minimum);
  // By minimum, a product that is not short wants just what it has, so nothing is bought, and
  // whatever exceeds its minimum is free for recipes. With 6 there and a minimum of 5, 1 is free.
  return isByMinimum && !isShort ? { wanted: there, kept: minimum } : { wanted, kept: wanted };
}

/**
 * Works out one row for each active product, in order of name. That order is kept in the map and
 * later decides which composed product draws on shared inputs first.
 */
function analyse(
  context: Context,
  request: AnalisaRequestJson,
  onOrder: ReadonlyMap<string, number>,
): Map<string, Analysed> {
  const { categoryIds = [], productIds = [], analysisWindowDays = 0, explodeComposition } = request;
  // Without a window nothing counts as sold, which only the method by minimum permits. When
  // recipes are exploded, the use by production is left out, as the inputs follow from the
  // products sold.
  const sold = analysisWindowDays
    ? soldSince(context, Date.now() - analysisWindowDays * DAY, !explodeComposition)
    : () => 0;
  const query = {
    match: { situacao: "ATIVO", ...(categoryIds.length && { categoriaId: categoriesWithin(context, categoryIds) }) },
    ...(productIds.length && { ids: productIds }),
    orderBy: [{ fieldName: "nome" }],
  };
  const usable = usableStocks(context);
  const limitsOf = stockLimits(context);
  const found = new Map<string, Analysed>();
  for (const product of context.records(ProdutoSchema).iterate(query)) {
    // Suggest the variations instead of their parent.
    if (hasVariations(product)) continue;
    const { id = "", nome, un } = product;
    const limits = limitsOf(product);
    const [stockQuantity, onOrderQuantity, soldQuantity] = [usable(product), onOrder.get(id) ?? 0, sold(id)];
    const there = stockQuantity + onOrderQuantity;
    // Guards against dividing by zero when no window is given.
    const dailySales = analysisWindowDays ? soldQuantity / analysisWindowDays : 0;
    const { wanted, kept } = needOf(there, limits, dailySales, request);
    // With 74 wanted, 20 in stock and 12 on order, 42 are suggested. A negative stock raises the
    // suggestion.
    const suggestedQuantity = toBuy(wanted - there, product);
    found.set(id, {
      product,
      spare: Math.max(0, there + suggestedQuantity - kept),
      row: {
        productId: id,
        productCode: ownCode(product) || parentOf(context, product)?.codigoProduto,
        productName: nome,
        unit: un,
        suggestedQuantity,
        quantity: suggestedQuantity,
        stockQuantity,
        onOrderQuantity,
        soldQuantity,
        dailySales: round(dailySales, 4),
        minimumQuantity: limits.minimum,
        maximumQuantity: limits.maximum,
        fractional: product.isFracionavel,
      },
    });
  }
  return found;
}

/**
 * A product marked as composed but without any parts is bought like any other, since there is
 * nothing to replace it with.
 */
const isMade = ({ composto, composicao }: ProdutoJson): boolean => Boolean(composto && composicao?.length);

/** The missing inputs of a composed product, down to what is really bought. */
function inputsOf(
  context: Context,
  product: ProdutoJson,
  wanted: number,
  stocks: { spare: Map<string, number>; onOrder: ReadonlyMap<string, number> },
  path: readonly string[] = [],
): SugestaoJson[] {
  // Also ends the recursion where the spare stock of a made part covers all that is needed.
  if (!wanted) return [];
  const { spare, onOrder } = stocks;
  // Products made in advance need their parts too, including production losses.
  const composicao = product.composicaoFixa
    ? product.composicao?.map((part) => ({ ...part, quantidade: withLoss(part) }))
    : product.composicao;
  // The copy has composicaoFixa off so that its parts are listed even for a product made in
  // advance. For 10 cakes from a recipe that yields 2, with 1 of flour and 20% loss, 6 of flour
  // are needed.
  return stockParts({ ...product, composicao, composicaoFixa: false }, wanted).flatMap(
    ({ produtoId, quantidade }): SugestaoJson[] => {
      // A part whose product no longer exists adds no row.
      const part = context.records(ProdutoSchema).find(produtoId);
      if (!part) return [];
      // Read anew for each part, because products handled earlier may have used some of it.
      const free = spare.get(produtoId) ?? 0;
      // A part made here is replaced by its own inputs, but only for what its spare stock doesn't
      // cover. A part already on the path is treated as bought, or a recipe that contains itself
      // would recurse without end.
      if (isMade(part) && !path.includes(produtoId)) {
        // Must be reduced before going deeper, so that no later recipe takes the same stock again.
        spare.set(produtoId, Math.max(0, free - quantidade));
        return inputsOf(context, part, Math.max(0, quantidade - free), stocks, [...path, product.id!]);
      }
      // With 2.5 needed and none spare, 3 are bought and 0.5 remains. The next product that needs
      // 2.5 then buys only 2.
      const suggestedQuantity = toBuy(quantidade - free, part);
      // The rest of a rounded quantity is available for the next product.
      spare.set(produtoId, Math.max(0, free + suggestedQuantity - quantidade));
      return [
        {
          productId: produtoId,
          sourceProductId: product.id,
          sourceProductName: product.nome,
          productCode: ownCode(part),
          productName: part.nome,
          unit: part.un,
          suggestedQuantity,
          quantity: suggestedQuantity,
          stockQuantity: usableStock(context, part),
          onOrderQuantity: onOrder.get(produtoId) ?? 0,
          fractional: part.isFracionavel,
        },
      ];
    },
  );
}

// Analyses each product by itself first, then replaces the made ones by their inputs, and looks up
// supplier and price last, only for rows that are shown.
rule(SugestaoComprasService.method.analisa, (request, context) => {
  const { method, analysisWindowDays = 0, onlyToBuy, explodeComposition } = request;
  if (method !== "CONSUMO" && method !== "MINIMO") throw invalid("Escolha o método da análise.", "method");
  if (method === "CONSUMO" && !analysisWindowDays)
    throw invalid("Informe quantos dias de vendas a análise deve olhar.", "analysisWindowDays");
  // Drafts count as ordered, so a second analysis doesn't suggest again what someone is about to
  // order.
  const onOrder = quantitiesOnOrder(context, { withDrafts: true });
  const analysed = analyse(context, request, onOrder);
  // One map for all products, which inputsOf changes as it goes. It has to be complete before the
  // first recipe is followed, since an input may come later by name than the product that uses it.
  const spare = new Map([...analysed].map(([id, one]) => [id, one.spare]));
  // A made product gives way to its inputs and never appears itself. An input that is analysed too
  // can have several rows: one for its own need and one for each product that uses it.
  const rows = [...analysed.values()].flatMap((one) =>
    explodeComposition && isMade(one.product)
      ? inputsOf(context, one.product, one.row.suggestedQuantity ?? 0, { spare, onOrder })
      : [one.row],
  );
  const shown = onlyToBuy ? rows.filter(({ suggestedQuantity }) => suggestedQuantity) : rows;
  const products = context.records(ProdutoSchema);
  // Inputs outside the chosen products or categories were not analysed and are loaded here.
  return {
    items: shown.map((row) => ({
      ...row,
      ...lastPurchase(context, analysed.get(row.productId!)?.product ?? products.get(row.productId!)),
    })),
  };
});

/** Rows for purchasing, where a variation is named with its product. */
function purchaseRows(context: Context, items: readonly ItemGeracaoJson[]): (PurchaseRow & { vendorId?: string })[] {
  const products = context.records(ProdutoSchema);
  // Rows set to zero are dropped silently; only a request with nothing left is refused.
  const rows = items.filter(({ quantity = 0 }) => quantity > 0);
  if (!rows.length) throw invalid("Selecione ao menos um item com quantidade sugerida maior que zero.", "items");
  return rows.map(({ productId = "", quantity = 0, unitPrice, vendorId, ...names }) => {
    // The analysis lists a variation under its own id, while a purchase row takes the parent as
    // productId and the variation in variationProductId.
    const parentId = products.find(productId)?.variation?.parentId;
    return {
      ...names,
      quantity,
      unitPrice,
      vendorId,
      productId: parentId || productId,
      ...(parentId && { variationProductId: productId }),
    };
  });
}

/** Refuses products that a colleague has ordered since the suggestion was made. */
function demandNotOrdered(context: Context, items: readonly ItemGeracaoJson[]): void {
  // Counts drafts just as the analysis did, or the two quantities could not be compared.
  const onOrder = quantitiesOnOrder(context, { withDrafts: true });
  // Only an increase is refused, and items sent without onOrderQuantity are not checked. If 12
  // were on order in the analysis and 54 are now, the product is named.
  const names = items.flatMap(({ productId = "", productName = "", onOrderQuantity }) =>
    onOrderQuantity !== undefined && (onOrder.get(productId) ?? 0) > Number(onOrderQuantity) ? productName : [],
  );
  if (names.length)
    throw new Refusal(
      409,
      "CHANGED_MEANWHILE",
      `Já há pedido de compra feito depois desta análise para ${listed([...new Set(names)])}. Analise de novo, para não comprar duas vezes.`,
    );
}

/**
 * Names at most three products and counts the rest: of five, the last entry reads "mais 2".
 */
const listed = (names: readonly string[]): string =>
  new Intl.ListFormat("pt-BR").format(names.length > 3 ? [...names.slice(0, 3), `mais ${names.length - 3}`] : names);

// The check comes before any order is made, so a refusal leaves nothing half done.
rule(SugestaoComprasService.method.geraPedidos, ({ items = [], groupByVendor }, context) => {
  demandNotOrdered(context, items);
  const rows = purchaseRows(context, items);
  // Without grouping, all rows get the same vendorId and no longer differ by supplier.
  const orders = makePurchaseOrders(context, groupByVendor ? rows : rows.map((row) => ({ ...row, vendorId: "" })));
  return { purchaseOrderIds: orders.map(({ id }) => id!), totalOrders: orders.length };
});

// Unlike an order, a quotation is not compared with what has been ordered meanwhile.
rule(SugestaoComprasService.method.geraCotacao, ({ items = [], title }, context) => {
  const { id, number } = makeQuotation(context, purchaseRows(context, items), {
    title: title || "Sugestão de compras",
  });
  return { quotationId: id, quotationNumber: Number(number) };
});
