interface Provider {
  service?: string;
  name?: string;
  category?: unknown;
  providerInfo?: { category?: unknown } | null;
}

const ECOMMERCE = 3;
const MARKETPLACE = 9;

/** Why listings and orders do not work with this provider yet; empty where they do. Its category is a number: `categoryNumber` makes one. */
export function marketplaceGate({ service, name, category, providerInfo }: Provider): string {
  if (
    String(service ?? "")
      .trim()
      .toLowerCase() === "mercadolivre"
  )
    return "";
  if (![ECOMMERCE, MARKETPLACE].includes(Number(category ?? providerInfo?.category))) return "";
  return `A integração com ${name || "esse marketplace"} ainda está em desenvolvimento. Por enquanto, apenas o Mercado Livre está disponível para publicar anúncios e receber pedidos.`;
}
