import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";

/** What item entry, notes and stock documents need of the chosen variation; its prices are complete. */
export interface ChosenVariation {
  /** The child product; of a product without variations, the product itself. */
  id: string;
  displayName: string;
  attributes: Record<string, string>;
  sku: string;
  valorUnitario: number;
  precoVendaAprazo: number;
  precoVendaAtacado: number;
  estoque: number;
}

export function chosenVariation(product: ProdutoJson, entry: VariationEntryJson = {}): ChosenVariation {
  const price = (member: "valorUnitario" | "precoVendaAprazo" | "precoVendaAtacado") =>
    entry[member] || product[member] || 0;
  return {
    id: entry.id ?? product.id ?? "",
    displayName: entry.displayName ?? "",
    attributes: entry.attributes ?? {},
    sku: entry.sku ?? "",
    valorUnitario: price("valorUnitario"),
    precoVendaAprazo: price("precoVendaAprazo"),
    precoVendaAtacado: price("precoVendaAtacado"),
    estoque: Number((entry.id ? entry.quantity : product.quantidadeEstoqueTotal) ?? 0),
  };
}
