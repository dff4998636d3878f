/** Prices of a sale, by the company's price tables. */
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
import {
  type Buyer,
  isPriceList,
  resolvePreco,
  tabelasDaVenda,
} from "../../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../../core/context.ts";

/** The parent of a variation, whose prices are used where it has none. */
export const parentOf = (context: Context, { variation }: ProdutoJson): ProdutoJson | undefined =>
  variation?.parentId ? context.records(ProdutoSchema).find(variation.parentId) : undefined;

type Sale = Omit<ResolvePrecosRequestJson, "produtos">;

/** The table that a sale names, if that is no list of the products' own prices. */
export const tableNamed = (context: Context, tabelaId = ""): TabelaPrecoJson | undefined =>
  tabelaId && !isPriceList(tabelaId) ? context.records(TabelaPrecoSchema).find(tabelaId) : undefined;

/** The price tables for a sale. If a named one was deleted, the automatic ones apply. */
export function tablesOf(context: Context, { tabelaId, tabela, ...sale }: Sale): TabelaPrecoJson[] {
  const named = tabela ?? tableNamed(context, tabelaId);
  const lista = tabelaId && isPriceList(tabelaId) ? tabelaId : "";
  const automatic = named ? [] : context.records(TabelaPrecoSchema).list();
  return tabelasDaVenda(automatic, { ...buyerIn(context, sale), lista }, named);
}

const buyerIn = (context: Context, { clienteId = "", canal }: Sale): Buyer => ({
  clienteId,
  grupoId: clienteId ? context.records(PersonSchema).find(clienteId)?.grupoId : undefined,
  canal,
});

/** Whether the table is for the sale's customer and channel, however it comes into play. */
export const isMeantFor = (context: Context, table: TabelaPrecoJson, sale: Sale): boolean =>
  tabelasDaVenda([{ ...table, aplicacao: "APLICACAO_AUTOMATICA" }], buyerIn(context, sale)).length > 0;

/** Prices by product; 0 if no table has one, so that the product's own applies. */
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
    const cost = custoComMargem(product, 4);
    return { produtoId, preco, precoBase, margem: preco && cost ? round(((preco - cost) / cost) * 100) : 0 };
  });
}
