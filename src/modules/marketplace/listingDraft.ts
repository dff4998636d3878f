/** What a listing takes from its product, and the values that its category asks for. */
import { cloneDeep } from "@/core/services/records";
import type { CategoryAttributeJson, ListingJson } from "#schema/marketplace/marketplace_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";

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

/** The value that the product has for an attribute. */
function proposalFor({ id = "" }: CategoryAttributeJson, product: ProdutoJson | undefined): string {
  const weight = Number(product?.pesoLiquido ?? 0);
  const values: Record<string, string | undefined> = {
    BRAND: product?.fabricanteNome,
    GTIN: product?.codigoBarra,
    MODEL: product?.codigoReferencia || product?.codigoProduto,
    NET_WEIGHT: weight ? (weight < 1 ? `${Math.round(weight * 1000)} g` : `${weight.toLocaleString("pt-BR")} kg`) : "",
  };
  return values[id] ?? "";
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
  for (const definition of definitions) {
    const proposal = proposalFor(definition, product);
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
