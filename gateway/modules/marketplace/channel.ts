/** Simulates the sales channel: its categories, ads and buyers. */
import type { CategoryAttributeJson } from "#schema/marketplace/marketplace_pb.js";
import type { Context } from "../../core/context.ts";
import { defineCounterpart } from "../../core/counterparts.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import type { Store } from "../../core/store.ts";
import { digest } from "../../core/digest.ts";
import { closest } from "../ai/shared/words.ts";

export const CHANNEL = "mercadolivre";
/**
 * Ads and sales of all companies are kept together under these two types, so each record carries
 * its org.
 */
const AD = "gateway.MarketAd";
const SALE = "gateway.MarketSale";

export interface Ad {
  id: string;
  org: string;
  integrationId: string;
  title: string;
  price: number;
  quantity: number;
  picture: string;
  /**
   * Set by stock updates and sales once nothing is left. A full publication writes the ad without
   * it, which reopens a paused ad.
   */
  paused?: boolean;
}

/**
 * Title and price are copied from the ad at the time of the sale, so later changes to the ad leave
 * the sale as it was.
 */
export interface MarketSale {
  id: string;
  org: string;
  integrationId: string;
  at: string;
  buyer: { name: string; cpfCnpj: string };
  items: { adId: string; title: string; quantity: number; price: number }[];
}

interface Category {
  id: string;
  name: string;
  path: string;
  /**
   * Search terms separated by single spaces; suggest splits them there.
   */
  words: string;
  /**
   * Decides which attributes are offered, whether a barcode is required and which categories are
   * suggested together.
   */
  food?: boolean;
}

export const categories: readonly Category[] = [
  {
    id: "MLB1403",
    name: "Alimentos e Bebidas",
    path: "Alimentos e Bebidas",
    words: "alimento comida mantimento",
    food: true,
  },
  {
    id: "MLB455514",
    name: "Cafés",
    path: "Alimentos e Bebidas > Bebidas > Cafés",
    words: "café torrado moído grão cápsula espresso",
    food: true,
  },
  {
    id: "MLB278137",
    name: "Queijos",
    path: "Alimentos e Bebidas > Laticínios > Queijos",
    words: "queijo canastra minas parmesão muçarela",
    food: true,
  },
  {
    id: "MLB278144",
    name: "Doces e Geleias",
    path: "Alimentos e Bebidas > Doces > Geleias",
    words: "doce geleia goiabada mel compota chocolate",
    food: true,
  },
  {
    id: "MLB278098",
    name: "Azeites e Óleos",
    path: "Alimentos e Bebidas > Mercearia > Azeites",
    words: "azeite óleo vinagre",
    food: true,
  },
  {
    id: "MLB1574",
    name: "Casa e Cozinha",
    path: "Casa, Móveis e Decoração > Cozinha",
    words: "xícara caneca prato panela cafeteira utensílio moinho",
  },
  {
    id: "MLB1430",
    name: "Roupas",
    path: "Calçados, Roupas e Bolsas > Roupas",
    words: "camiseta camisa calça vestido avental",
  },
  { id: "MLB1648", name: "Informática", path: "Informática", words: "computador notebook impressora monitor teclado" },
  { id: "MLB1368", name: "Outros", path: "Mais Categorias > Outros", words: "cesta presente" },
];

/**
 * If closest finds nothing, takes the first category with a word whose first four letters occur in
 * the query: "queijaria" contains "quei" and so leads to "Queijos". The order of the categories
 * decides between several matches.
 */
export const suggest = (query: string): Category[] => {
  const best =
    closest(query, categories, ({ name, words }) => `${name} ${words}`) ??
    categories.find(({ words }) => words.split(" ").some((word) => query.toLowerCase().includes(word.slice(0, 4))));
  // The best match comes first, followed by up to four others of the same kind. Categories that
  // are not food lack the flag, so undefined equals undefined and they are grouped too.
  return best ? [best, ...categories.filter((one) => one !== best && one.food === best.food).slice(0, 4)] : [];
};

/**
 * The required flags here must agree with the checks in place, which refuses an ad without a
 * brand, and food without a barcode. An unknown category has no attributes.
 */
export function attributesOf(categoryId: string): CategoryAttributeJson[] {
  const category = categories.find(({ id }) => id === categoryId);
  if (!category) return [];
  return [
    { id: "BRAND", name: "Marca", required: true },
    { id: "GTIN", name: "Código de barras", required: Boolean(category.food), hint: "O EAN que está na embalagem" },
    { id: "MODEL", name: "Modelo" },
    ...(category.food
      ? [{ id: "NET_WEIGHT", name: "Peso líquido", hint: 'Como "500 g"' }]
      : [{ id: "COLOR", name: "Cor" }]),
  ];
}

/**
 * Leaves out id and org because place takes the org from the context and works out the id itself.
 */
interface AdRequest extends Omit<Ad, "id" | "org"> {
  /** Id of an existing ad. */
  externalId?: string;
  categoryId: string;
  /**
   * Keyed by the ids that attributesOf gives, such as BRAND and GTIN.
   */
  attributes: Record<string, string>;
  /** Updates only the stock. */
  isStockOnly?: boolean;
}

const ads = (store: Store) => store.list(AD, "").map(({ data }) => data as unknown as Ad);
export const allAds = ads;
export const adNamed = (store: Store, id: string): Ad | undefined =>
  store.get(AD, "", id)?.data as unknown as Ad | undefined;
/**
 * Stores the whole ad under its id, so a caller who changes one field must spread the known ad
 * first.
 */
export const keepAd = (store: Store, ad: Ad) => store.put(AD, "", { id: ad.id, data: ad as unknown as JsonObject });

/** The ad's id, derived from the listing: sent again, it is the same ad. */
const adIdOf = (org: string, listingId: string) =>
  `MLB${parseInt(digest(`${org} ${listingId}`).slice(0, 11), 16)
    .toString()
    .padStart(10, "0")
    .slice(0, 10)}`;

/**
 * Returns either the ad's id and quantity or a code from the refusals of market. The checks run in
 * order and the first failure is the only one reported; nothing is stored before all have passed.
 */
function place({ store, orgId }: Context, { listingId, ...request }: AdRequest & { listingId: string }) {
  const { title, price, quantity, picture, categoryId, attributes, integrationId, isStockOnly } = request;
  const id = request.externalId || adIdOf(orgId, listingId);
  const known = adNamed(store, id);
  // A stock update skips the other checks and keeps title, price and picture. It needs an existing
  // ad, and a quantity of 0 pauses that ad instead of being refused.
  if (isStockOnly) {
    if (!known) return { refused: "SUMIU" as const };
    keepAd(store, { ...known, quantity, paused: quantity <= 0 });
    return { id, quantity };
  }
  const category = categories.find((one) => one.id === categoryId);
  if (!category) return { refused: "CATEGORIA" as const };
  if (!title.trim()) return { refused: "TITULO" as const };
  // Written as a negation so that a missing price or NaN is refused as well as zero.
  if (!(price > 0)) return { refused: "PRECO" as const };
  if (!picture) return { refused: "FOTO" as const };
  if (!attributes.BRAND?.trim()) return { refused: "MARCA" as const };
  // Only the form is checked: 8 to 14 digits after trimming, without verifying the check digit.
  if (category.food && !/^\d{8,14}$/.test(attributes.GTIN?.trim() ?? "")) return { refused: "EAN" as const };
  if (quantity <= 0) return { refused: "ESTOQUE" as const };
  keepAd(store, { id, org: orgId, integrationId, title, price, quantity, picture });
  return { id, quantity };
}

/**
 * Each code that place can return needs its text in refusals.
 */
export const market = defineCounterpart({
  name: CHANNEL,
  title: "Mercado Livre",
  timeoutSeconds: 10,
  refusals: {
    CATEGORIA: "Escolha a categoria do anúncio.",
    TITULO: "O anúncio precisa de um título.",
    PRECO: "O anúncio precisa de um preço.",
    FOTO: "O anúncio precisa de uma foto do produto.",
    MARCA: "O atributo Marca é obrigatório.",
    EAN: "Alimentos precisam do código de barras (EAN).",
    ESTOQUE: "Não é possível anunciar um produto sem estoque.",
    SUMIU: "O anúncio não existe mais no canal. Publique-o de novo.",
  },
  decide: (request: AdRequest & { listingId: string }, context) => place(context, request),
  // Ignores the earlier answer and judges the request afresh. The same listing leads to the same
  // id, so repeating it overwrites the ad and adds no second one.
  decideAgain: (request, _before, context) => place(context, request),
});

const buyers = [
  { name: "Marina Couto", cpfCnpj: "52998224725" },
  { name: "Rafael Nunes", cpfCnpj: "11144477735" },
];

/** Makes a sale at the channel; the company learns of it when it asks. */
export function buy(store: Store, adId: string, quantity: number): MarketSale {
  // The ad must exist; there is no refusal for an unknown id.
  const ad = adNamed(store, adId)!;
  // The number of stored sales gives both the next id and the buyer. With two stored, the third
  // sale is "200000000003" and goes to the first buyer again, since 2 % 2 is 0.
  const count = store.list(SALE, "").length;
  const sale: MarketSale = {
    id: `2000${String(count + 1).padStart(8, "0")}`,
    org: ad.org,
    integrationId: ad.integrationId,
    at: new Date().toISOString(),
    buyer: buyers[count % buyers.length],
    items: [{ adId, title: ad.title, quantity, price: ad.price }],
  };
  // Sale and stock change together, so a failure cannot leave one without the other. Buying 3 of 3
  // leaves 0 and pauses the ad.
  store.transaction(() => {
    store.put(SALE, "", { id: sale.id, data: sale as unknown as JsonObject });
    keepAd(store, { ...ad, quantity: ad.quantity - quantity, paused: ad.quantity - quantity <= 0 });
  });
  return sale;
}

/**
 * since is in milliseconds and inclusive: a sale made exactly then is returned, so asking again
 * from the time of the last sale yields that sale once more.
 */
export const salesOf = (store: Store, org: string, since: number): MarketSale[] =>
  store
    .list(SALE, "")
    .map(({ data }) => data as unknown as MarketSale)
    .filter((sale) => sale.org === org && Date.parse(sale.at) >= since);
/**
 * Stores a ready-made sale as it is, without looking for its ad or reducing any stock. A sale with
 * the same id is replaced.
 */
export const sellStranger = (store: Store, sale: MarketSale): void =>
  store.put(SALE, "", { id: sale.id, data: sale as unknown as JsonObject });
