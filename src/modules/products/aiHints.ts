import type { ProdutoJson } from "#schema/produto/produto_pb.js";

const LENGTH = 400;
const storeFields = ["shortDescription", "metaTitle", "metaDescription"];

/** What the writer of texts is told about the product, by caption. */
export function buildAiHints(product: ProdutoJson, field: string): Record<string, string> {
  const { nome, categoriaNome, fabricanteNome, un, codigoBarra, aplicacao = "" } = product;
  const description = (product.descricao ?? "")
    .replace(/<[^>]*>/g, "")
    .trim()
    .slice(0, LENGTH);
  const hints = {
    Produto: nome,
    Categoria: categoriaNome,
    Fabricante: fabricanteNome,
    Unidade: un,
    "Código de barras": codigoBarra,
    ...(field === "aplicacao" && { "Descrição existente": description }),
    ...(field === "descricao" && { "Aplicação existente": aplicacao.slice(0, LENGTH) }),
    ...(storeFields.includes(field) && { "Descrição completa": description }),
  };
  return Object.fromEntries(Object.entries(hints).filter((hint): hint is [string, string] => Boolean(hint[1])));
}
