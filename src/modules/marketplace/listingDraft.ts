/** What a listing takes from its product, and the values that its category asks for. */
import { cloneDeep } from "@/core/services/records";
import type { CategoryAttributeJson, ListingJson } from "#schema/marketplace/marketplace_pb.js";
import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import { precoDeVenda } from "@/modules/products/shared/prices";
import { combinationName, variationLineName } from "@/modules/products/shared/variations";

export interface AttributeRow {
  key: string;
  value: string;
}

const plain = (html = "") =>
  html
    .replace(/<\/(p|li|h\d)>|<br\s*\/?>/gi, "\n")
    .replace(/<[^>]+>/g, "")
    .replace(/&nbsp;/g, " ")
    .trim();

export const listingOf = ({
  id,
  nome = "",
  valorUnitario,
  codigoProduto,
  descricao,
  pesoBruto,
  pesoLiquido,
}: ProdutoJson): ListingJson => ({
  channel: "mercadolivre",
  produtoId: id,
  produtoNome: nome,
  sku: codigoProduto,
  title: nome.slice(0, 60),
  description: plain(descricao),
  publishedPrice: valorUnitario,
  weightKg: pesoBruto || pesoLiquido,
  condition: "new",
  listingTypeId: "gold_special",
  attributes: {},
  freeShipping: false,
  status: "DRAFT",
});

/** The values that the product has for attributes of the channel. */
function proposalsOf({
  pesoLiquido,
  fabricanteNome = "",
  codigoBarra = "",
  codigoReferencia,
  codigoProduto = "",
}: ProdutoJson = {}): Record<string, string> {
  const weight = Number(pesoLiquido ?? 0);
  return {
    BRAND: fabricanteNome,
    GTIN: codigoBarra,
    MODEL: codigoReferencia || codigoProduto,
    NET_WEIGHT: weight ? (weight < 1 ? `${Math.round(weight * 1000)} g` : `${weight.toLocaleString("pt-BR")} kg`) : "",
  };
}

/** A colour or size as the product that an ad offers, with what it has from its parent. */
export const offeredVariation = (
  parent: ProdutoJson,
  { id, attributes = {}, barcode, code, ...prices }: VariationEntryJson,
): ProdutoJson => ({
  ...parent,
  id,
  nome: variationLineName(parent.nome, combinationName(attributes)),
  codigoProduto: code,
  codigoBarra: barcode,
  valorUnitario: precoDeVenda(prices, "", parent),
});

/**
 * Puts a product into an ad. What was typed before any was chosen stays; after that, price, title and codes are those of the
 * product before, and would sell this one as if it were that.
 * Another size (`isSize`) has the same brand and weight, also where these were typed.
 */
export function takeProduct(
  listing: ListingJson,
  rows: readonly AttributeRow[],
  product: ProdutoJson,
  isSize = false,
): AttributeRow[] {
  const isFirst = !listing.produtoId;
  const typed: ListingJson = listing.produtoId ? {} : { ...listing };
  const { produtoId, produtoNome, sku, title, description, publishedPrice, weightKg } = listingOf(product);
  Object.assign(listing, {
    produtoId,
    produtoNome,
    sku,
    title: typed.title || title,
    description: typed.description || description || listing.description,
    publishedPrice: typed.publishedPrice || publishedPrice,
    weightKg: typed.weightKg || weightKg,
  });
  const own = proposalsOf(product);
  const stays = (key: string) => isFirst || !(key in own) || (isSize && key !== "GTIN");
  return rows.map(({ key, value }) => ({ key, value: own[key] || (stays(key) ? value : "") }));
}

/** The rows for a category: typed values stay, also those that it no longer asks for; empty ones take the product's. */
export function attributeRows(
  rows: readonly AttributeRow[],
  definitions: readonly CategoryAttributeJson[],
  product: ProdutoJson | undefined,
  stored: Record<string, string> = {},
): AttributeRow[] {
  const asked = new Set(definitions.map(({ id }) => id));
  const kept = rows.filter(({ key, value }) => asked.has(key) || value.trim()).map((row) => ({ ...row }));
  const proposals = proposalsOf(product);
  for (const definition of definitions) {
    const proposal = proposals[definition.id ?? ""] ?? "";
    const row = kept.find(({ key }) => key === definition.id);
    if (!row) kept.push({ key: definition.id!, value: stored[definition.id!] || proposal });
    else if (!row.value && proposal) row.value = proposal;
  }
  for (const [key, value] of Object.entries(stored))
    if (!kept.some((row) => row.key === key)) kept.push({ key, value });
  return kept;
}

export const attributesFrom = (rows: readonly AttributeRow[]): Record<string, string> =>
  Object.fromEntries(rows.filter(({ key, value }) => key && value.trim()).map(({ key, value }) => [key, value.trim()]));

export const copyOf = (listing: ListingJson): ListingJson => ({
  ...cloneDeep(listing),
  id: "",
  externalId: "",
  permalink: "",
  status: "DRAFT",
  publishedPrice: null as unknown as number,
  publishedQuantity: null as unknown as number,
  lastSyncAt: null as unknown as string,
  lastError: "",
  channelStatusDetail: "",
  variationExternalIds: {},
});
