/** What the company offers on a marketplace, for steps and sentences. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { ListingJson } from "#schema/marketplace/marketplace_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { Context } from "../core/context.ts";
import { openTitles, priceToday } from "./sales.ts";
import { ORG, perTown, type ProductId, type Town } from "./town.ts";

interface Ad {
  /** Of the company's own record, and at the marketplace. */
  listing: string;
  id: string;
  /** At which it was published, in cents. A new price of the shop does not reach it by itself. */
  price: number;
}
export const ads = perTown(() => new Map<ProductId, Ad>());
/** What was bought there, and has not been fetched from it yet. */
export const ordered = perTown((): { id: string; product: ProductId; quantity: number; cents: number }[] => []);

export const titlesOfMarket = (town: Town): Promise<ContasJson[]> =>
  openTitles(town, { tipo: "rec", pessoaNome: "Mercado Livre" });

const connect = perTown(({ store }) =>
  new Context(store, { orgId: ORG })
    .records(IntegrationSchema)
    .create({ name: "Loja", service: "mercadolivre", status: "INTEGRATION_STATUS_CONNECTED", isDefault: true }),
);

export async function advertise(town: Town, product: ProductId): Promise<Ad> {
  const known = ads(town).get(product);
  if (known) return known;
  connect(town);
  const { listing } = await town.call<{ listing: ListingJson }>("Ana", "POST", "/marketplace/listings", {
    listing: { channel: "mercadolivre", produtoId: product, categoryId: "MLB1368", attributes: { BRAND: "Serra" } },
  });
  await town.call("Ana", "POST", "/marketplace/listings/publish", { ids: [listing.id] });
  const [{ externalId = "" }] = (await town.list<ListingJson>("/marketplace/listings/list", { id: listing.id! })) as [
    ListingJson,
  ];
  const ad = { listing: listing.id!, id: externalId, price: priceToday(town, product) };
  ads(town).set(product, ad);
  return ad;
}
