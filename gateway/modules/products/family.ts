/** Products with variations: the parent lists the combinations, each of which has a product of its own. */
import {
  ProdutoSchema,
  type ProdutoJson,
  type ProdutoVariationJson,
  type VariationEntryJson,
} from "#schema/produto/produto_pb.js";
import { VariationSchema } from "#schema/variation/variation_pb.js";
import { isDeepStrictEqual } from "node:util";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { isKit } from "../../../src/modules/products/shared/composition.ts";
import {
  byTemplate,
  combinationKey,
  combinationName,
  toRows,
  variationLineName,
} from "../../../src/modules/products/shared/variations.ts";
import { companiesFollowing } from "../../core/access/orgGroups.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { bookCounted } from "../stock/shared/openCounts.ts";
import { settleProduct, withPriceChanges } from "./settle.ts";
import { correctedAverage } from "./typedCosts.ts";

/** Members that a variation has of its own; all others are copied from its parent. */
const own = [
  "id",
  "situacao",
  "codigoProduto",
  "codigoBarra",
  "codes",
  "codigoReferencia",
  "valorUnitario",
  "precoVendaAprazo",
  "precoVendaAtacado",
  "precoUltimaCompra",
  "custoMedio",
  "historicoPreco",
  "quantidadeEstoqueTotal",
  "estoques",
  "estoquesList",
  "localizacoes",
  "media",
  "primaryMedia",
  "fields",
] as const satisfies (keyof ProdutoJson)[];

const pickOwn = (product: ProdutoJson): ProdutoJson =>
  Object.fromEntries(own.map((member) => [member, product[member]]));

/** The combinations by a key made of their values; duplicates are refused. */
function keyed(variations: Record<string, VariationEntryJson>): Map<string, VariationEntryJson> {
  const entries = new Map<string, VariationEntryJson>();
  for (const entry of Object.values(variations)) {
    const attributes = entry.attributes ?? {};
    if (!Object.keys(attributes).length || Object.values(attributes).some((value) => !value.trim())) {
      throw invalid("Preencha todos os atributos da variação.", "produto.variations");
    }
    const key = combinationKey(attributes);
    if (entries.has(key)) throw invalid("Já existe uma variação com essa combinação.", "produto.variations");
    entries.set(key, {
      ...entry,
      active: entry.active ?? true,
      displayName: entry.displayName?.trim() || combinationName(attributes),
    });
  }
  return entries;
}

type Recipe = Pick<ProdutoJson, "composto" | "composicaoFixa" | "composicao" | "rendimento">;

const recipeOf = ({ composto, composicaoFixa, composicao = [], rendimento }: ProdutoJson = {}): Recipe | undefined =>
  composto && composicao.length ? { composto, composicaoFixa, composicao, rendimento } : undefined;

/** The recipe that variations take over. Those of a kit are ordinary goods, without a composition. */
const recipeForAll = (parent: ProdutoJson) => (isKit(parent) ? undefined : recipeOf(parent));

const amountsOf = ({ composicao = [], rendimento }: Recipe) => [
  rendimento || 1,
  composicao.map(({ itemId, quantidade, perdaPercentual }) => [itemId, quantidade, perdaPercentual || 0]),
];

/** Recipe and cost of a variation: copied from its product until it has its own, for instance because a larger size needs more cloth. */
function makingOf(parent: ProdutoJson, before: ProdutoJson, stored: ProdutoJson = {}): ProdutoJson {
  const [own, followed] = [recipeOf(stored), recipeForAll(before)];
  const isOwn = own && !(followed && isDeepStrictEqual(amountsOf(own), amountsOf(followed)));
  const hasOwnCost = stored.precoCusto && (isOwn || stored.precoCusto !== before.precoCusto);
  return {
    ...((isOwn ? own : recipeForAll(parent)) ?? { composto: false, composicao: [] }),
    precoCusto: hasOwnCost ? stored.precoCusto : parent.precoCusto,
  };
}

function childOf(
  parent: ProdutoJson,
  before: ProdutoJson,
  stored: ProdutoJson | undefined,
  key: string,
  entry: VariationEntryJson,
): ProdutoJson {
  const { templateId, templateName } = parent.variation ?? {};
  const { sku, code, barcode = "", displayName = "", attributes } = entry;
  const variation: ProdutoVariationJson = {
    templateId,
    templateName,
    isVariationChild: true,
    variationKey: key,
    displayName,
    attributes,
    hiddenFromProductSearch: true,
    sku,
    code,
    parentId: parent.id,
  };
  return {
    ...parent,
    ...pickOwn(stored ?? {}),
    nome: variationLineName(parent.nome, displayName).slice(0, 120),
    situacao: entry.active && parent.situacao !== "INATIVO" ? "ATIVO" : "INATIVO",
    codigoBarra: barcode,
    codes: stored?.codes ?? [],
    valorUnitario: entry.valorUnitario ?? 0,
    precoVendaAprazo: entry.precoVendaAprazo ?? 0,
    precoVendaAtacado: entry.precoVendaAtacado ?? 0,
    variation,
    variations: {},
    ...makingOf(parent, before, stored),
  };
}

const isAlike = (a: ProdutoJson, b: ProdutoJson) => {
  const { fields: _1, ...left } = a;
  const { fields: _2, ...right } = b;
  // Compare as JSON, so that missing and undefined members are equal.
  return isDeepStrictEqual(JSON.parse(JSON.stringify(left)), JSON.parse(JSON.stringify(right)));
};

/** Removed variations by combination: if one is entered again, it gets its old product back. */
function leftOut(context: Context, { id = "" }: ProdutoJson, wanted: readonly VariationEntryJson[]): ProdutoJson[] {
  if (!id || wanted.every((entry) => entry.id)) return [];
  const kept = new Set(wanted.map((entry) => entry.id));
  return context
    .records(ProdutoSchema)
    .list({ match: { "variation.parentId": id } })
    .filter((child) => !kept.has(child.id));
}

/** A restored variation keeps its barcode and codes, which are on the goods. */
const broughtBack = (entry: VariationEntryJson, { codigoBarra, variation }: ProdutoJson): VariationEntryJson => ({
  ...entry,
  barcode: entry.barcode || codigoBarra,
  sku: entry.sku || variation?.sku,
  code: entry.code || variation?.code,
});

/** Other companies of the group lose the variation too, and would find no longer what they have of it. */
function demandNoneElsewhere(context: Context, { id = "", nome, un }: ProdutoJson): void {
  for (const { id: orgId, name } of companiesFollowing(context.store, ProdutoSchema, context.orgId)) {
    const { quantidadeEstoqueTotal: left = 0 } = context.records(ProdutoSchema, orgId).find(id) ?? {};
    if (left > 0)
      throw invalid(
        `Há ${quantityText(left)} ${un} de ${nome} em estoque em ${name}. Deixe a variação inativa em vez de tirá-la.`,
        "produto.variations",
      );
  }
}

/**
 * Updates the variations after a change of their parent. They are found by the entry's id, so that a renamed one stays the same product. Removed
 * ones stay in documents and stock, but are no longer sold.
 */
export function settleFamily(context: Context, parent: ProdutoJson, stored: ProdutoJson = {}): ProdutoJson {
  const before = stored.variations ?? {};
  const wanted = parent.variations ?? {};
  if (!Object.keys(before).length && !Object.keys(wanted).length) return parent;
  const records = context.records(ProdutoSchema);
  const kept = new Set<string>();
  const variations: Record<string, VariationEntryJson> = {};
  const counted: { id: string; quantity: number }[] = [];
  const out = leftOut(context, stored, Object.values(wanted));
  for (const [key, sent] of keyed(wanted)) {
    const known = sent.id ? records.find(sent.id) : out.find(({ variation }) => variation?.variationKey === key);
    const entry = known && !sent.id ? broughtBack(sent, known) : sent;
    if (entry.id && known?.variation?.parentId !== parent.id)
      throw invalid("Esta variação é de outro produto.", "produto.variations");
    const child = settleProduct(childOf(parent, stored, known, key, entry), context, known);
    const id = known?.id ?? newId();
    if (!known)
      records.create(
        { ...child, quantidadeEstoqueTotal: 0, estoques: {}, estoquesList: [], historicoPreco: [], custoMedio: 0 },
        id,
      );
    else if (!isAlike(known, child)) {
      const custoMedio = correctedAverage(context, known, child);
      records.update(id, { ...withPriceChanges(child, known, context), custoMedio });
    }
    kept.add(id);
    const { quantity, ...rest } = entry;
    variations[key] = { ...rest, id, quantity: known?.quantidadeEstoqueTotal ?? 0 };
    if (quantity !== undefined && quantity !== variations[key].quantity) counted.push({ id, quantity });
  }
  for (const { id = "" } of Object.values(before)) {
    const gone = kept.has(id) ? undefined : records.find(id);
    if (gone) demandNoneElsewhere(context, gone);
    if (gone && gone.situacao !== "INATIVO") records.update(id, { ...gone, situacao: "INATIVO" });
  }
  const compare = byTemplate(
    toRows(context.records(VariationSchema).find(parent.variation?.templateId ?? "")?.attributes),
  );
  const inOrder = Object.entries(variations).toSorted(([, a], [, b]) => compare(a.attributes, b.attributes));
  const settled = records.update(parent.id!, { ...parent, variations: Object.fromEntries(inOrder) });
  for (const { id, quantity } of counted) count(context, settled, id, quantity);
  return records.get(parent.id!);
}

/** Books a counted quantity as a difference to the balance. */
function count(context: Context, parent: ProdutoJson, id: string, quantity: number): void {
  const { quantidadeEstoqueTotal = 0 } = context.records(ProdutoSchema).get(id);
  const document = {
    origem: "AJUSTE" as const,
    origemId: newId(),
    referencia: "Grade de variações",
    motivo: "Quantidade informada na grade",
  };
  bookCounted(context, document, "cadastro do produto", [
    { lineId: id, produtoId: parent.id!, variationProductId: id, quantidade: quantity - quantidadeEstoqueTotal },
  ]);
}

/** Copies changes of a variation, made on its own form, to its parent's list. */
export function mirrorChild(context: Context, child: ProdutoJson): void {
  const records = context.records(ProdutoSchema);
  const { parentId = "", variationKey = "", sku, code } = child.variation ?? {};
  const parent = parentId ? records.find(parentId) : undefined;
  const entry = parent?.variations?.[variationKey];
  if (!parent || !entry) return;
  const { codigoBarra: barcode, valorUnitario, precoVendaAprazo, precoVendaAtacado, situacao } = child;
  const next = { ...entry, sku, code, barcode, valorUnitario, precoVendaAprazo, precoVendaAtacado };
  if (parent.situacao === "ATIVO") next.active = situacao === "ATIVO";
  if (!isDeepStrictEqual(next, entry))
    records.update(parentId, { ...parent, variations: { ...parent.variations, [variationKey]: next } });
}
