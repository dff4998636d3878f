/** The register of products. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService, type ListProdutoRequestJson } from "#schema/produto/service_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { custoComMargem } from "../../../src/modules/products/shared/costs.ts";
import { precosDaVariacao } from "../../../src/modules/products/shared/prices.ts";
import { understood } from "../../core/catalogs.ts";
import { besideColleagues } from "../../core/colleagues.ts";
import { companiesLosing } from "../../core/access/orgGroups.ts";
import { Context } from "../../core/context.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { farFrom } from "../../../src/core/format/text.ts";
import { invalid } from "../../core/errors.ts";
import { applyFilter, pageOf, speaksOf } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { bookCounted, COUNT_STOCK } from "../stock/shared/openCounts.ts";
import { settleFamily } from "./family.ts";
import { demandOwnCodes, settleProduct } from "./settle.ts";
import { findByCode } from "./shared/find.ts";
import { productMeaning } from "./meaning.ts";
import { parentOf } from "./shared/prices.ts";
import { storeProduct } from "./storing.ts";

// --- The list

/** Converts the request's members into conditions. */
function conditionsOf(request: ListProdutoRequestJson): FilterConditionJson[] {
  // An absent or empty value gives no condition at all, so spreading the result adds nothing to
  // the question.
  const equal = (fieldName: string, value?: string) => (value ? [{ fieldName, value }] : []);
  // Quotes each value and joins them with commas: D1 and D2 become 'D1','D2'. An empty list asks
  // nothing, instead of matching nothing.
  const among = (fieldName: string, values: readonly string[] = []): FilterConditionJson[] =>
    values.length ? [{ fieldName, operator: "IN", value: `'${values.join("','")}'` }] : [];
  // Only true asks something; false counts like an absent member and does not ask for products
  // without the field.
  const filled = (fieldName: string, wanted?: boolean): FilterConditionJson[] =>
    wanted ? [{ fieldName, operator: "NOT_NULL" }] : [];
  // Both bounds are inclusive and independent of each other. A bound of 0 counts as not given; to
  // ask for a quantity of at most 0, a caller passes a condition in the filter.
  const range = (fieldName: string, least?: number, most?: number): FilterConditionJson[] => [
    ...(least ? [{ fieldName, operator: "GTE", value: String(least) } as const] : []),
    ...(most ? [{ fieldName, operator: "LTE", value: String(most) } as const] : []),
  ];
  // Two members may speak of one field, as eanCodes and codigoBarra do; each then adds a condition
  // of its own.
  return [
    ...among("nome", request.names),
    ...among("codigoBarra", request.eanCodes),
    ...among("codigoProduto", request.productCodes),
    ...among("codigoBarra", request.codigoBarra),
    ...among("codigoProduto", request.codigoProduto),
    ...among("un", request.unidade),
    ...among("categoriaId", request.categoriaIds),
    ...equal("codes", request.codigoReferencia),
    ...equal("categoriaNome", request.categoriaNome),
    ...equal("categoriaId", request.categoriaId),
    ...equal("fabricanteNome", request.fabricanteNome),
    ...equal("fabricanteId", request.fabricanteId),
    ...equal("situacao", request.situacao),
    ...equal("variation.parentId", request.parentProductId),
    ...filled("categoriaId", request.temCategoria),
    ...filled("fabricanteId", request.temFabricante),
    ...range("precoCusto", request.precoCustoGte, request.precoCustoLte),
    ...range("valorUnitario", request.precoVendaAvistaGte, request.precoVendaAvistaLte),
    ...range("precoVendaAprazo", request.precoVendaAprazoGte, request.precoVendaAprazoLte),
    ...range("quantidadeEstoqueTotal", request.quantidadeGte, request.quantidadeLte),
    ...(request.excludeInsumos ? [{ fieldName: "insumo", value: "false" }] : []),
  ];
}

/**
 * Judges a product that has already been read, for questions that are not put as conditions. A
 * product has to pass every test of a request.
 */
type Test = (product: ProdutoJson) => boolean;

const MONTH = 30 * 24 * 60 * 60 * 1000;

/** Tests that need several members of a product. */
function testsOf({
  markupGte = 0,
  markupLte = 0,
  rentabilidade = 0,
  stockMovement = 0,
}: ListProdutoRequestJson): Test[] {
  // The price as a multiple of the cost: a cost of 10 and a price of 15 give 1.5. Without a cost
  // it is undefined, and each test below picks the default that makes such a product fail.
  const markup = (product: ProdutoJson) => {
    const cost = custoComMargem(product, 4);
    return cost ? (product.valorUnitario ?? 0) / cost : undefined;
  };
  // Both sides are compared as text, which follows time as long as they are ISO strings in UTC. A
  // missing updatedAt is the empty string, sorts before any date and so counts as no movement.
  const since = new Date(Date.now() - MONTH).toISOString();
  const hasMoved: Test = ({ estoquesList = [] }) => estoquesList.some(({ updatedAt = "" }) => updatedAt >= since);
  // A member that is 0 adds no test. For rentabilidade, 1 asks for a price above the cost and any
  // other number for one at or below it; for stockMovement, 1 asks for products that moved in the
  // last 30 days and any other number for the rest.
  return [
    ...(markupGte ? [(product: ProdutoJson) => (markup(product) ?? 0) >= markupGte] : []),
    ...(markupLte ? [(product: ProdutoJson) => (markup(product) ?? Infinity) <= markupLte] : []),
    ...(rentabilidade
      ? [(product: ProdutoJson) => (rentabilidade === 1 ? (markup(product) ?? 0) > 1 : (markup(product) ?? 2) <= 1)]
      : []),
    ...(stockMovement ? [(product: ProdutoJson) => hasMoved(product) === (stockMovement === 1)] : []),
  ];
}

/** What a request asks of the records themselves, without its tests; and whether that is more than their ids. */
export function questionOf(request: ListProdutoRequestJson): { query: FilterJson; asksMore: boolean } {
  const { includeVariationChildren, parentProductId, ignoreSituacaoPadrao, situacao, orderByDirection } = request;
  const filter = understood(request.filter ?? {}, productMeaning);
  const ids = [...(request.ids ?? []), ...(filter.ids ?? [])];
  // Holds only what the caller asked for. The defaults are added further down, so that they don't
  // count as a question in asksMore.
  const asked = [...(filter.conditions ?? []), ...conditionsOf(request)];
  // Only products on sale are listed by default. The default gives way when the caller speaks of
  // the state himself, in the request or in the filter, or names products by id.
  const isEverySituation = ignoreSituacaoPadrao || situacao || ids.length || speaksOf(filter, "situacao");
  const conditions = [
    ...asked,
    ...(isEverySituation ? [] : [{ fieldName: "situacao", value: "ATIVO" }]),
    ...(includeVariationChildren || parentProductId
      ? []
      : [{ fieldName: "variation.hiddenFromProductSearch", value: "true", not: true }]),
  ];
  // A direction in the request sorts by name and replaces the order of the filter. Anything but
  // DESC sorts upwards.
  const orderBy = orderByDirection
    ? [{ fieldName: "nome", direction: orderByDirection === "DESC" ? "DESC" : "ASC" } as const]
    : filter.orderBy;
  // Built from asked and not from conditions: with the defaults in it, this would be true for
  // nearly every request, and the short way for plain ids in listProducts would be lost.
  const asksMore = Boolean(asked.length || filter.main || filter.orConditions?.length);
  return { query: { ...filter, ids, conditions, orderBy }, asksMore };
}

/**
 * Takes one of three ways: plain ids are looked up one by one, a text is first tried as an exact
 * code, and everything else is a filtered read.
 */
export function listProducts(context: Context, request: ListProdutoRequestJson): ProdutoJson[] {
  const { includeVariationChildren, parentProductId, includeDeleted } = request;
  const { query, asksMore } = questionOf(request);
  const { ids = [], conditions = [], main } = query;
  const records = context.records(ProdutoSchema);
  const read = (asked: FilterJson) => (includeDeleted ? records.listWithHidden(asked) : records.list(asked));
  // These run on records that were read, so a request with tests can't leave the cutting of pages
  // to the read.
  const tests = testsOf(request);
  // Products requested by id are returned in any state, and without a page limit.
  if (ids.length && !asksMore && !tests.length && !includeDeleted)
    return [...new Set(ids)].flatMap((id) => records.find(id) ?? []);

  // Searches a code exactly first; as text it may also be part of other codes. The code of a variation finds its parent.
  const family = (product: ProdutoJson) =>
    includeVariationChildren || parentProductId ? product : (parentOf(context, product) ?? product);
  // Keep the conditions on the state: the code of a discontinued size must not find the others.
  const aboutSale = conditions.filter(({ fieldName }) => fieldName === "situacao");
  // Puts a made-up product with nothing but a state through the conditions on the state, to learn
  // whether they let that state pass. This works for any operator, and also when there is no such
  // condition, as then both states pass.
  const wants = (state: string) =>
    applyFilter(ProdutoSchema, [{ situacao: state }], { conditions: aboutSale }).length > 0;
  const isOfSold = wants("ATIVO") && !wants("INATIVO");
  const isOnSale = ({ situacao }: ProdutoJson) => !isOfSold || situacao === "ATIVO";
  // The state is checked before a variation is replaced by its parent: a discontinued size would
  // otherwise be found through a parent that is still on sale. The map keeps one entry per id,
  // since two variations may lead to the same parent.
  const named = main
    ? [
        ...new Map(
          findByCode(context, main)
            .filter(isOnSale)
            .map(family)
            .map((product) => [product.id, product]),
        ).values(),
      ]
    : [];
  const passes: Test = (product) => tests.every((test) => test(product));
  const coded = named.filter(passes);
  // The other conditions hold for a product found by its code too. The text is cleared, as the
  // code may belong to a variation and need not occur in the parent at all.
  const found = applyFilter(ProdutoSchema, coded as JsonObject[], { ...query, main: "" });
  if (found.length) return found as ProdutoJson[];
  // Reached when no code matched or none of those found passed. With tests, everything is read
  // first and the page is cut from what passes; the other way round, a page of 50 could come back
  // with 3 products although more would fit.
  return tests.length ? [...pageOf(read({ ...query, limit: 0, page: 0, skip: 0 }).filter(passes), query)] : read(query);
}

/**
 * The most matches that are ranked. They are taken in the order of the list, so a better match
 * that comes after the 500th is not seen.
 */
const MOST_RANKED = 500;

/**
 * Sorts matches by relevance: "mel" finds honey before "café vermelho", which comes first by name, and "azeite 500" no small bottle
 * whose barcode has a 500 in it.
 */
function bestFirst(context: Context, request: ListProdutoRequestJson): ProdutoJson[] {
  const { main = "", limit = 50 } = request.filter ?? {};
  const found = listProducts(context, { ...request, filter: { ...request.filter, limit: MOST_RANKED } });
  // Grouping keeps the order within each rank, so equally good matches stay in the order of the
  // list.
  const byRank = Map.groupBy(found, ({ nome = "" }) => farFrom(nome, main));
  // Only the ranks 0 to 3 are collected; a product with any other rank would drop out of the
  // answer. The caller's own limit is applied last, after ranking.
  return [0, 1, 2, 3].flatMap((place) => byRank.get(place) ?? []).slice(0, Number(limit));
}

rule(ProdutoService.method.list, (request, context) => {
  if (request.bestFirst) return { produtoList: bestFirst(context, request) };
  return { produtoList: listProducts(context, request) };
});

// Without ids the condition on the category would be left out and the whole register would come
// back, hence the empty answer.
rule(ProdutoService.method.listCategories, ({ ids = [] }, context) => ({
  produtoList: ids.length ? listProducts(context, { categoriaIds: ids }) : [],
}));

rule(ProdutoService.method.getProductsAdditionalData, ({ productIds = [] }, context) => {
  // Asked by ids alone, products come in any state, and an id that is not found simply has no
  // entry in the answer.
  const products = listProducts(context, { ids: productIds });
  return {
    additionalData: Object.fromEntries(
      products.map(({ id = "", nome, categoriaId, categoriaNome, fabricanteId, fabricanteNome }) => [
        id,
        {
          productName: nome,
          categoryId: categoriaId,
          categoryName: categoriaNome,
          manufacturerId: fabricanteId,
          manufacturerName: fabricanteNome,
        },
      ]),
    ),
  };
});

// --- One product

export function createProduct(context: Context, product: ProdutoJson): ProdutoJson {
  return context.transaction(() => {
    // The caller's id is dropped. The clone rule relies on this, as its copy still carries the id
    // of the original.
    const { id: _own, ...given } = keepReadOnly(ProdutoSchema, product as never, undefined) as ProdutoJson;
    const settled = settleProduct(given, context);
    // The product is created without variations first, because settleFamily needs the stored
    // parent with its id before it can tie the variations to it.
    const created = context.records(ProdutoSchema).create({ ...settled, variations: {} });
    return settleFamily(context, { ...created, variations: settled.variations });
  });
}

/** Replaces a product, except members that only the gateway changes, such as its stock. */
export function updateProduct(context: Context, id: string, product: ProdutoJson): ProdutoJson {
  return context.transaction(() => {
    const stored = context.records(ProdutoSchema).get(id);
    return storeProduct(context, stored, changed(ProdutoSchema, stored, product));
  });
}

rule(ProdutoService.method.create, ({ produto, quantidadeInicial = 0 }, context) => {
  if (!produto) throw invalid('A chamada não traz o registro em "produto".', "produto");
  // Without an opening quantity, no right to count stock is needed.
  if (!quantidadeInicial) return { produto: createProduct(context, produto) };
  // Demanded before anything is written, so a caller without the right leaves no product behind.
  context.demand(COUNT_STOCK);
  // Spans the new product and its opening count, so that they are written together.
  return context.transaction(() => {
    const { id = "", precoCusto: custoUnitario } = createProduct(context, produto);
    const document = { origem: "AJUSTE" as const, origemId: newId(), referencia: "Estoque inicial" };
    bookCounted(context, document, "cadastro do produto", [
      { lineId: id, produtoId: id, quantidade: quantidadeInicial, custoUnitario },
    ]);
    // Read again, because what createProduct returned dates from before the count was booked.
    return { produto: context.records(ProdutoSchema).get(id) };
  });
});

/**
 * Drops the quantity only from entries that already have an id. A new entry keeps its own, as that
 * is its opening count.
 */
const withoutQuantities = ({ variations = {}, ...product }: ProdutoJson): ProdutoJson => ({
  ...product,
  variations: Object.fromEntries(
    Object.entries(variations).map(([key, entry]) => [key, entry.id ? { ...entry, quantity: undefined } : entry]),
  ),
});

/** Takes over calculated costs and totals of the parts, so that only real changes differ from a colleague's. */
const withKnownCosts = ({ composicao, ...product }: ProdutoJson, stored: ProdutoJson): ProdutoJson => {
  const known = new Map(stored.composicao?.map((part) => [part.id, part]));
  return {
    ...product,
    composicao: composicao?.map((part) => {
      // A part that the stored recipe doesn't know falls back to its own figures. A unit cost that
      // was typed wins over the stored one, while the total is taken from the stored part.
      const { valorUnitario, total } = known.get(part.id) ?? part;
      return { ...part, valorUnitario: part.valorUnitario ?? valorUnitario, total };
    }),
  };
};

rule(ProdutoService.method.update, ({ id = "", produto, updateMask }, context) => {
  if (!produto) throw invalid('A chamada não traz o registro em "produto".', "produto");
  const stored = context.records(ProdutoSchema).get(id || produto.id || "");
  // Ignore quantities in a whole record: they may be outdated, and are no count.
  const sent = updateMask?.paths?.length
    ? besideColleagues(context, ProdutoSchema, stored, withKnownCosts(produto, stored), updateMask, ["variations"])
    : withoutQuantities(produto);
  // The mask is applied here, so updateProduct receives a whole record and needs to know nothing
  // of masks.
  return { produto: updateProduct(context, stored.id!, changed(ProdutoSchema, stored, sent, updateMask)) };
});

/**
 * A movement counts whether it names the product in produtoId or in produtoPaiId, so a product
 * whose variations alone have moved counts as moved too.
 */
const isMoved = (context: Context, id: string) =>
  ["produtoId", "produtoPaiId"].some((field) =>
    context.records(MovimentoEstoqueSchema).exists({ match: { [field]: id } }),
  );

/** Refuses if any stock is left, checked for each variation: a negative balance must not cancel out a positive one. */
function demandNoneLeft(context: Context, id: string, company = ""): void {
  const products = context.records(ProdutoSchema);
  // A product that this company doesn't have gives no figures, so nothing is left and the check
  // passes.
  const { nome, un = "", variations = {}, quantidadeEstoqueTotal = 0 } = products.find(id) ?? {};
  const family = Object.values(variations).map((entry) => products.find(entry.id ?? "")?.quantidadeEstoqueTotal ?? 0);
  // With sizes at 5 and -5 the product's own total is 0, but the positive ones add up to 5, and so
  // 5 is left. A negative balance alone refuses nothing.
  const left = Math.max(
    quantidadeEstoqueTotal,
    family.reduce((sum, quantity) => sum + Math.max(0, quantity), 0),
  );
  if (left <= 0) return;
  const amount = [quantityText(left), un].filter(Boolean).join(" ");
  throw invalid(
    `${nome} ainda tem ${amount} em estoque${company && ` em ${company}`}. Ajuste o estoque antes, ou deixe o produto inativo.`,
    "id",
  );
}

rule(ProdutoService.method.delete, (request, context, generic) => {
  const { id = "", nome, variation, variations = {} } = context.records(ProdutoSchema).get(request.id ?? "");
  demandNoneLeft(context, id);
  // Stock is kept by company. Where the deletion would reach other companies, each is checked in a
  // context of its own, and the message names the company that still has stock.
  for (const { id: orgId, name } of companiesLosing(context.store, ProdutoSchema, context.orgId))
    demandNoneLeft(new Context(context.store, { orgId }), id, name);
  if (request.hard && isMoved(context, id))
    throw invalid(`${nome} tem movimentação de estoque e não pode ser apagado de vez.`, "id");
  return context.transaction(() => {
    // The variations go first, with the same request, so a hard deletion is hard for them as well.
    // Those that are already gone are skipped.
    for (const child of Object.values(variations)) {
      if (child.id && context.records(ProdutoSchema).find(child.id)) generic({ ...request, id: child.id });
    }
    // A variation that is deleted by itself is also taken out of its parent's entries, which would
    // otherwise keep pointing to it.
    const parent = variation?.parentId ? context.records(ProdutoSchema).find(variation.parentId) : undefined;
    if (parent) {
      const { [variation!.variationKey!]: _gone, ...left } = parent.variations ?? {};
      context.records(ProdutoSchema).update(parent.id!, { ...parent, variations: left });
    }
    return generic(request);
  });
});

/** Restores the variations that were deleted together with their product. */
beforeRestoring(ProdutoSchema, (context, product) => {
  // Checked before any variation is restored, so a conflict over a code stops the whole step.
  demandOwnCodes(context, product);
  const products = context.records(ProdutoSchema);
  for (const { id = "" } of Object.values(product.variations ?? {}))
    if (id && !products.find(id) && products.hidden({ ids: [id] }).length) products.restore(id);
});

rule(ProdutoService.method.clone, ({ id = "" }, context) => {
  const stored = context.records(ProdutoSchema).get(id);
  // The copy of a variation becomes a product in its own right, so its tie to the parent is
  // dropped.
  const { nome = "", variation: _1, ecommerce, ...product } = stored;
  const parent = parentOf(context, stored);
  // The prices are worked out with the parent's help, as a variation may have none of its own. The
  // prefix takes 9 of the 120 characters, which leaves 111 for the old name. Codes are emptied
  // because no two products may share one.
  const copy = {
    ...product,
    ...precosDaVariacao(product, parent),
    nome: `CÓPIA DE ${nome}`.slice(0, 120),
    codigoProduto: "",
    codigoBarra: "",
    codes: [],
    variations: {},
    // A copy gets its own address in the store once it is offered there.
    ...(ecommerce && { ecommerce: { ...ecommerce, slug: "", availableOnline: false } }),
  };
  return { produto: createProduct(context, copy) };
});
