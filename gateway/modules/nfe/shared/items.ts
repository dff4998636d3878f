/** What an item takes from the product that it sells. */
import { CategoriaSchema, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../../core/context.ts";

const isEmpty = (value: unknown) => value === undefined || value === null || value === "" || value === 0;

/** The product's own data; a variation has codes of its own and the fiscal data of its parent. */
function dataOf(product: ProdutoJson, variation?: ProdutoJson, category?: CategoriaJson): NfeProdutoJson {
  const own = variation ?? product;
  const { dadosFiscais } = product;
  return {
    produtoNome: own.nome,
    produtoNomeNfe: own.nome?.slice(0, 120),
    codigo: own.codigoProduto || product.codigoProduto,
    codigoEan: /^\d{8,14}$/.test(own.codigoBarra ?? "") ? own.codigoBarra : "",
    un: own.un || product.un || "UN",
    unTrib: product.unTrib,
    valorUnitario: own.valorUnitario || product.valorUnitario,
    ncm: (product.ncm || category?.ncm || "").replace(/\D/g, "").slice(0, 8),
    codigoCest: (product.cest ?? "").replace(/\D/g, "").slice(0, 7),
    tributacaoId: product.tributacaoId,
    categoriaId: product.categoriaId,
    categoriaNome: product.categoriaNome,
    pesoLiquido: own.pesoLiquido || product.pesoLiquido,
    pesoBruto: own.pesoBruto || product.pesoBruto,
    codigoAnp: product.codigoAnp,
    cprodAnvisa: product.registroMs,
    impostos: { icms: { origem: dadosFiscais?.icmsOrigem || "0" } },
  };
}

/** Fills what whoever made the item left open. */
export function completed(context: Context, item: NfeProdutoJson): NfeProdutoJson {
  const products = context.records(ProdutoSchema);
  const product = item.produtoId ? products.find(item.produtoId) : undefined;
  if (!product) return item;
  const variation = item.variationProductId ? products.find(item.variationProductId) : undefined;
  const category = product.categoriaId ? context.records(CategoriaSchema).find(product.categoriaId) : undefined;
  const known = dataOf(product, variation, category);
  const missing = Object.entries(known).filter(([name]) => isEmpty(item[name as keyof NfeProdutoJson]));
  const impostos = { ...item.impostos, icms: { ...item.impostos?.icms, origem: item.impostos?.icms?.origem || known.impostos!.icms!.origem } };
  return { ...item, ...Object.fromEntries(missing), impostos };
}
