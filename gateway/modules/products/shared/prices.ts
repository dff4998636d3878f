/** What a sale charges, by the company's price tables. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import {
  TabelaPrecoSchema,
  type PrecoResolvidoJson,
  type ResolvePrecosRequestJson,
  type TabelaPrecoJson,
} from "#schema/tabelapreco/tabelapreco_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import { custoComMargem } from "../../../../src/modules/products/shared/costs.ts";
import { resolvePreco, tabelasDaVenda } from "../../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../../core/context.ts";

/** A variation's parent, from which it has the prices that it lacks. */
export const parentOf = (context: Context, { variation }: ProdutoJson): ProdutoJson | undefined =>
  variation?.parentId ? context.records(ProdutoSchema).find(variation.parentId) : undefined;

type Sale = Omit<ResolvePrecosRequestJson, "produtos">;

/** The tables that count for a sale. One that is named and gone leaves the automatic ones. */
export function tablesOf(context: Context, { tabelaId, tabela, clienteId = "", canal }: Sale): TabelaPrecoJson[] {
  const tables = context.records(TabelaPrecoSchema);
  const named = tabela ?? (tabelaId ? tables.find(tabelaId) : undefined);
  const grupoId = clienteId ? context.records(PersonSchema).find(clienteId)?.grupoId : undefined;
  return tabelasDaVenda(named ? [] : tables.list(), { clienteId, grupoId, canal }, named);
}

/** The price of each product; 0 where no table has one and the product's own stays. */
export function resolvePrices(
  context: Context,
  { produtos = [], ...sale }: ResolvePrecosRequestJson,
): PrecoResolvidoJson[] {
  const tables = tablesOf(context, sale);
  const products = context.records(ProdutoSchema);
  return produtos.flatMap(({ produtoId = "", variationProductId }) => {
    const product = products.find(variationProductId || produtoId);
    if (!product) return [];
    const { preco, precoBase } = resolvePreco(tables, product, parentOf(context, product));
    const cost = custoComMargem(product);
    return { produtoId, preco, precoBase, margem: preco && cost ? round(((preco - cost) / cost) * 100) : 0 };
  });
}
