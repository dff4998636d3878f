import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { quantityText } from "@/core/format/numbers";

/** What lies in stock of products that are to be deleted. */
export function stockLeft(products: readonly ProdutoJson[]): string | undefined {
  const left = products.filter(({ quantidadeEstoqueTotal }) => Number(quantidadeEstoqueTotal ?? 0) > 0);
  const named = left
    .slice(0, 3)
    .map(({ nome, un, quantidadeEstoqueTotal }) => `${quantityText(quantidadeEstoqueTotal)} ${un || "UN"} de ${nome}`);
  if (left.length > named.length) named.push(`mais ${left.length - named.length} produtos`);
  return left.length
    ? `Atenção: ainda há ${new Intl.ListFormat("pt-BR").format(named)} em estoque. A exclusão não baixa nada disso.`
    : undefined;
}
