import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema, type BicoJson } from "#schema/bico/bico_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { lineTotal, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** The fuel of a nozzle or tank; refuses other products. */
export function demandFuel(context: Context, produtoId: string | undefined): ProdutoJson {
  const product = produtoId ? context.records(ProdutoSchema).find(produtoId) : undefined;
  if (!product) throw invalid("Escolha o combustível.", "produtoId");
  if (!product.codigoAnp)
    throw invalid(`"${product.nome}" não é combustível: informe o código ANP no cadastro do produto.`, "produtoId");
  return product;
}

/** The nozzle's price for a litre: the credit price if it uses that, else the cash price. */
export const nozzlePrice = ({ tipoPreco, precoAvista, precoAprazo }: BicoJson): number =>
  (tipoPreco === "aprazo" && Number(precoAprazo)) || Number(precoAvista ?? 0);

/** Pumps and tills round on their own, and the last drops are often missing. */
export const SOME_CENTS = 10;

/** What a fill-up costs at least. A pump may show the credit price to somebody who pays the usual one of its nozzle. */
export function leastFor(context: Context, { numBico, volume, valorTotal }: AbastecimentoJson = {}): Cents {
  const nozzle = context.records(BicoSchema).first({ match: { numero: numBico } });
  return Math.min(toCents(valorTotal), (nozzle && lineTotal(nozzlePrice(nozzle), volume)) || Infinity);
}

export const withPrice = (bico: BicoJson): BicoJson => ({ ...bico, preco: nozzlePrice(bico) });

export const nozzles = (context: Context): BicoJson[] =>
  context.records(BicoSchema).list({ orderBy: [{ fieldName: "numero" }] });
