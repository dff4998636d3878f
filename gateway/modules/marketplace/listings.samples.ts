/*
 * Fills a full-size sample with ads for up to 20 products, spread over the listing statuses.
 * Active ads with enough stock are also registered at the channel under the same external id, and
 * purchases from the first of them leave sales for the import to find.
 */
import { ListingSchema, type ListingJson, type ListingStatusJson } from "#schema/marketplace/marketplace_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { buy, CHANNEL, keepAd, sellStranger, suggest } from "./channel.ts";

export const after = ["merchandise", "integrations", "store"];
export const demoOnly = true;

/**
 * Assigned in turn by product index, so repeats set the proportions: 20 products give ten active
 * ads and two of each other status.
 */
const states: ListingStatusJson[] = [
  "ACTIVE",
  "ACTIVE",
  "ACTIVE",
  "ACTIVE",
  "DRAFT",
  "PAUSED",
  "ERROR",
  "ACTIVE",
  "UNDER_REVIEW",
  "CLOSED",
];
/**
 * Spread last into the new ad; DRAFT and CLOSED have no entry and add nothing.
 */
const details: Partial<Record<ListingStatusJson, ListingJson>> = {
  ACTIVE: { channelStatusDetail: "No ar" },
  PAUSED: { channelStatusDetail: "Pausado: sem estoque" },
  ERROR: { lastError: "Alimentos precisam do código de barras (EAN)." },
  UNDER_REVIEW: { channelStatusDetail: "Em análise pelo canal" },
};

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const offered = context
    .records(ProdutoSchema)
    .list()
    .filter(
      ({ situacao, valorUnitario, codigoBarra, variations }) =>
        situacao !== "INATIVO" && Number(valorUnitario) > 0 && codigoBarra && !Object.keys(variations ?? {}).length,
    );
  // Ads need a photo.
  const pictured = offered.filter(({ primaryMedia }) => primaryMedia?.url);
  // Picks evenly across the catalogue: 50 pictured products give a step of 2, hence 25, cut to 20.
  // Below 20 the step would be 0 and the remainder NaN, matching nothing, hence the minimum of 1.
  const products = pictured
    .filter((_, index) => index % Math.max(1, Math.floor(pictured.length / 20)) === 0)
    .slice(0, 20);
  const now = new Date().toISOString();
  const live: string[] = [];
  for (const [index, product] of products.entries()) {
    const status = states[index % states.length];
    // Whole pieces only: 2.7 becomes 2, and negative stock becomes 0.
    const quantity = Math.max(0, Math.floor(Number(product.quantidadeEstoqueTotal ?? 0)));
    const isThere = status !== "DRAFT" && status !== "ERROR";
    const externalId = isThere ? `MLB${3_000_000_000 + index}` : "";
    context.records(ListingSchema).create({
      channel: CHANNEL,
      integrationId: "mercado-livre",
      integrationName: "Loja Serra Azul",
      produtoId: product.id,
      produtoNome: product.nome,
      sku: product.codigoProduto,
      title: product.nome?.slice(0, 60),
      status,
      publishedPrice: product.valorUnitario,
      categoryId: suggest(product.nome ?? "")[0]?.id ?? "MLB1368",
      attributes: { BRAND: product.fabricanteNome ?? "Serra Azul", GTIN: product.codigoBarra ?? "" },
      condition: "new",
      listingTypeId: "gold_special",
      ...(isThere && { externalId, permalink: `/mercado#${externalId}`, publishedQuantity: quantity, lastSyncAt: now }),
      ...details[status],
    });
    // The purchases below take one or two pieces, so an ad needs at least two.
    if (status !== "ACTIVE" || quantity < 2) continue;
    keepAd(context.store, {
      id: externalId,
      org: context.orgId,
      integrationId: "mercado-livre",
      title: product.nome ?? "",
      price: Number(product.valorUnitario),
      quantity,
      picture: product.primaryMedia!.url!,
    });
    live.push(externalId);
  }
  // Five sales to import, one of them for an unknown ad.
  const sales = live.slice(0, 5).map((id, index) => buy(context.store, id, (index % 2) + 1));
  // Undefined when no ad went live, and then no stranger's sale is added.
  const last = sales.at(-1);
  if (last)
    sellStranger(context.store, {
      ...last,
      items: [{ adId: "MLB1999999999", title: "Anúncio antigo", quantity: 1, price: 49.9 }],
    });
};
export default sample;
