/** Label rows: flat objects whose keys templates read after "$etq.". */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { unitPriceText } from "@/core/format/numbers";
import { chosenVariation } from "../shared/chosenVariation";
import { precoDeVenda } from "../shared/prices";
import { activeVariations, variationLineName } from "../shared/variations";

export interface LabelRow {
  id: string;
  Nome: string;
  CodigoBarra: string;
  CodigoProduto: string;
  CodigoReferencia: string;
  /** What the till charges unless told otherwise: on credit, if that is the company's usual price. */
  PrecoVenda: string;
  PrecoAvista: string;
  PrecoAprazo: string;
  PrecoVarejo: string;
  PrecoAtacado: string;
  /** How many labels the row wants. */
  QtdeEtiqueta: number;
  /** What the visual editor's fields show: a code that can be scanned, and the till's price as a number. */
  Codigo: string;
  Preco: number;
  /** How many pieces the shop has. */
  Estoque: number;
  [key: string]: unknown;
}

export const labelRow = (product: ProdutoJson, usual = ""): LabelRow => ({
  id: product.id ?? "",
  Nome: product.nome ?? "",
  CodigoBarra: product.codigoBarra ?? "",
  CodigoProduto: product.codigoProduto ?? "",
  CodigoReferencia: product.codes?.[0] || product.codigoReferencia || "",
  PrecoVenda: unitPriceText(precoDeVenda(product, usual)),
  PrecoAvista: unitPriceText(product.valorUnitario),
  // What the till charges: the cash price may have changed alone.
  PrecoAprazo: unitPriceText(precoDeVenda(product, "aprazo")),
  PrecoVarejo: unitPriceText(product.valorUnitario),
  PrecoAtacado: unitPriceText(precoDeVenda(product, "atacado")),
  QtdeEtiqueta: 1,
  Codigo: product.codigoBarra || product.codigoProduto || "",
  Preco: precoDeVenda(product, usual),
  Estoque: Math.max(0, Math.trunc(product.quantidadeEstoqueTotal ?? 0)),
});

/** A product that varies gets a label for each variation on sale: one for all of them would not tell the sizes apart. */
export function labelRows(product: ProdutoJson, usual?: string): LabelRow[] {
  const variations = activeVariations(product);
  if (!variations.length) return [labelRow(product, usual)];
  return variations.map((entry) =>
    labelRow(
      {
        ...product,
        ...chosenVariation(product, entry),
        nome: variationLineName(product.nome, entry.displayName),
        codigoBarra: entry.barcode,
        codigoProduto: entry.sku || entry.code,
        quantidadeEstoqueTotal: entry.quantity,
      },
      usual,
    ),
  );
}

const countOf = ({ QtdeEtiqueta }: LabelRow) => Math.max(0, Math.trunc(Number(QtdeEtiqueta)) || 0);

export const countLabels = (rows: readonly LabelRow[]): number => rows.reduce((total, row) => total + countOf(row), 0);

/** One row for each label that is printed. */
export const repeatRows = (rows: readonly LabelRow[]): LabelRow[] =>
  rows.flatMap((row) => Array.from({ length: countOf(row) }, () => ({ ...row, QtdeEtiqueta: 1 })));
