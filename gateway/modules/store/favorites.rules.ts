/** Favourites of visitors: a browser marks products, and can leave a contact for notifications. */
import { StoreService, type StoreFavoriteJson } from "#schema/ecommerce/store_pb.js";
import { FavoriteSchema, FavoriteService, type FavoriteProductJson } from "#schema/favorite/favorite_pb.js";
import { demandPace } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { readItem } from "./catalogue.ts";
import type { StorePlace } from "./shared/stores.ts";
import { storeRule } from "./store.rules.ts";

const MOST = 200;
const favorites = (context: Context) => context.records(FavoriteSchema);

function ofDevice({ context, record }: StorePlace, deviceId = ""): StoreFavoriteJson[] {
  if (!deviceId) return [];
  const isMarked = { fieldName: "active", value: "false", not: true };
  const marked = favorites(context).list({
    match: { deviceId },
    conditions: [isMarked],
    orderBy: [{ fieldName: "addedAt", direction: "DESC" }],
    limit: MOST,
  });
  return marked.flatMap(({ id, productId = "", productName, productImage, addedAt }) => {
    const item = readItem(context, record, "product", productId, { isListed: true });
    return item
      ? {
          id,
          productId,
          productName: item.nome ?? productName,
          productImage: item.primaryMedia?.url ?? productImage,
          productPrice: item.valorUnitario,
          favoritedAt: addedAt,
          item,
        }
      : [];
  });
}

storeRule(StoreService.method.favorites, ({ deviceId }, place) => ({ favorites: ofDevice(place, deviceId) }));

storeRule(
  StoreService.method.setFavorite,
  ({ deviceId = "", productId = "", active = false, email = "", phone = "" }, place) => {
    const { context, record } = place;
    if (!deviceId) throw invalid("Este navegador não guarda favoritos.", "deviceId");
    const known = favorites(context).first({ match: { deviceId, productId } });
    const contact = { email, phone };
    if (known) favorites(context).update(known.id!, { ...known, ...contact, active });
    else if (active) {
      const item = readItem(context, record, "product", productId, { isListed: true });
      if (!item) throw notFound("Este item não está mais à venda.");
      // Rate limit by network address, since browsers choose their own ids.
      demandPace(`favorites ${context.orgId} ${context.caller.ip}`, 60, {
        minutes: 10,
        text: "Muitos favoritos em pouco tempo. Espere alguns minutos e marque o próximo.",
      });
      const addedAt = new Date().toISOString();
      favorites(context).create({
        deviceId,
        productId,
        productName: item.nome,
        productImage: item.primaryMedia?.url,
        priceWhenAdded: item.valorUnitario,
        active,
        addedAt,
        createdAt: addedAt,
        ...contact,
      });
    }
    // Each browser has one contact for all its favourites; removing it removes it everywhere.
    const others = favorites(context).list({ match: { deviceId }, limit: MOST });
    for (const one of others)
      if ((one.email ?? "") !== email || (one.phone ?? "") !== phone)
        favorites(context).update(one.id!, { ...one, ...contact });
    return { favorites: ofDevice(place, deviceId) };
  },
);

rule(FavoriteService.method.ranking, (_request, context) => {
  const products = new Map<string, Required<FavoriteProductJson>>();
  for (const { active, productId = "", productName = "", productImage = "", email, phone, addedAt = "" } of favorites(
    context,
  ).iterate({})) {
    if (active === false) continue;
    const entry = products.get(productId) ?? {
      productId,
      productName,
      productImage,
      hearts: 0,
      contacts: 0,
      lastAddedAt: addedAt,
    };
    entry.hearts++;
    if (email || phone) entry.contacts++;
    if (addedAt > entry.lastAddedAt) entry.lastAddedAt = addedAt;
    products.set(productId, entry);
  }
  return {
    products: [...products.values()]
      .toSorted((a, b) => b.hearts - a.hearts || a.productName.localeCompare(b.productName, "pt-BR"))
      .slice(0, 500),
  };
});
