/** Where products are sold besides the company's own shop; the module of marketplaces brings the service. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";

/** What product screens read of a listing; they show the rest as it comes. */
export interface Listing {
  produtoId?: string;
  [member: string]: unknown;
}

export type ListedProduct = ProdutoJson & { marketplaceListings?: Listing[] };

interface ListingService {
  crudList: (filter: { produtoIds: string[] }) => Promise<Listing[] | undefined>;
}

let load: (() => Promise<ListingService>) | undefined;

/** The marketplaces' module says how its service is loaded. */
export const provideListings = (loader: () => Promise<ListingService>): void => void (load = loader);

/** Off for the rest of the page's life once somebody without the right has loaded a list. */
let isOn = true;

export async function withListings(products: ListedProduct[], hasPermission: (key: string) => boolean): Promise<ListedProduct[]> {
  if (!isOn || !products.length) return products;
  if (!hasPermission("vendas.marketplace.consulta")) {
    isOn = false;
    return products;
  }
  if (!load) return products;
  try {
    const listings = await (await load()).crudList({ produtoIds: products.map(({ id = "" }) => id) });
    if (!listings?.length) return products;
    const byProduct = Map.groupBy(listings, ({ produtoId }) => produtoId);
    return products.map((product) => ({ ...product, marketplaceListings: byProduct.get(product.id) ?? [] }));
  } catch (failure) {
    console.error("Não foi possível carregar os anúncios de marketplace:", failure);
    return products;
  }
}
