/** Where products are sold besides the company's own shop. */
import type { ListingJson } from "#schema/marketplace/marketplace_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";

export type ListedProduct = ProdutoJson & { marketplaceListings?: ListingJson[] };

/** "2 no ar, 1 com erro": how the product stands on its channels. */
export function textoAnuncios({ marketplaceListings = [] }: ListedProduct): string {
  const count = (isMeant: (listing: ListingJson) => boolean) => marketplaceListings.filter(isMeant).length;
  const [live, wrong] = [count(({ status }) => status === "ACTIVE"), count(({ status }) => status === "ERROR")];
  const parts = [
    [live, "no ar"],
    [wrong, "com erro"],
    [marketplaceListings.length - live - wrong, "fora do ar"],
  ];
  return parts.flatMap(([number, text]) => (number ? `${number} ${text}` : [])).join(", ");
}

/** Off for the rest of the page's life once somebody without the right has loaded a list. */
let isOn = true;

export async function withListings(
  products: ListedProduct[],
  hasPermission: (key: string) => boolean,
  listingsOf: (produtoIds: string[]) => Promise<ListingJson[]>,
): Promise<ListedProduct[]> {
  if (!isOn || !products.length) return products;
  if (!hasPermission("vendas.marketplace.consulta")) {
    isOn = false;
    return products;
  }
  try {
    const listings = await listingsOf(products.map(({ id = "" }) => id));
    if (!listings.length) return products;
    const byProduct = Map.groupBy(listings, ({ produtoId }) => produtoId);
    return products.map((product) => ({ ...product, marketplaceListings: byProduct.get(product.id) ?? [] }));
  } catch (failure) {
    console.error("Não foi possível carregar os anúncios de marketplace:", failure);
    return products;
  }
}
