import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import { precosDaVariacao } from "./prices";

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
  return {
    id: entry.id ?? product.id ?? "",
    displayName: entry.displayName ?? "",
    attributes: entry.attributes ?? {},
    sku: entry.sku ?? "",
    ...precosDaVariacao(entry, product),
    estoque: Number((entry.id ? entry.quantity : product.quantidadeEstoqueTotal) ?? 0),
  };
}
