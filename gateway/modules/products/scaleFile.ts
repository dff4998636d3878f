/** Files for label scales, with lines of fixed columns. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { fromKilos, isByWeight } from "../../../src/modules/products/shared/weight.ts";

export interface ScaleOptions {
  formato?: string;
  codigoDepartamento?: string;
  tipoVenda?: string;
  diasValidade?: number;
  imprimeDataValidade?: boolean;
  imprimeDataEmbalagem?: boolean;
}

const CODE_LENGTH = 6;
const digits = (value: number | string, length: number) => String(value).padStart(length, "0");
/** Text without accents and line breaks, which scales do not support. */
const plain = (text = "", length: number) =>
  text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/[^\x20-\x7e]/g, " ")
    .toUpperCase()
    .slice(0, length)
    .padEnd(length);

const isWeighed = (product: ProdutoJson, { tipoVenda }: ScaleOptions) =>
  tipoVenda ? tipoVenda === "peso" : isByWeight(product);
/** For goods sold by weight, scales need the price per kilo. */
const priceOf = (product: ProdutoJson, options: ScaleOptions) =>
  toNumber(product.valorUnitario) * (isWeighed(product, options) ? fromKilos(1, product) : 1);

/** Why a product cannot be exported to a scale. */
export function scaleFault(product: ProdutoJson, options: ScaleOptions): string | undefined {
  const { codigoProduto = "" } = product;
  const price = priceOf(product, options);
  const most = options.formato === "ITENSMGV.TXT" ? 9999.99 : 99_999.99;
  if (!codigoProduto) return "não tem código";
  if (!/^\d+$/.test(codigoProduto)) return `o código "${codigoProduto}" não é um número`;
  if (codigoProduto.length > CODE_LENGTH) return `o código "${codigoProduto}" tem mais de ${CODE_LENGTH} dígitos`;
  if (!price) return "não tem preço";
  return price > most ? "o preço não cabe na balança" : undefined;
}

/**
 * Formats of the lines. ITENS.CAD: code (6), "P" by weight or "U" by unit, description (22), price in cents (7), days of validity (3).
 * ITENSMGV.TXT: department (2), 0 by weight or 1 by unit, code (6), price in cents (6), days (3), description in two lines of 25, further
 * information (6), picture (4), nutrition (6), whether validity and packing dates are printed (1, 1), supplier (4), batch (12), further barcode
 * (11), version of the price (1).
 */
export function scaleLine(product: ProdutoJson, options: ScaleOptions): string {
  const { codigoProduto = "", nome } = product;
  const cents = toCents(priceOf(product, options));
  const days = digits(options.diasValidade ?? 0, 3);
  const weight = isWeighed(product, options);
  if (options.formato !== "ITENSMGV.TXT")
    return `${digits(codigoProduto, 6)}${weight ? "P" : "U"}${plain(nome, 22)}${digits(cents, 7)}${days}`;
  const flags = `${Number(Boolean(options.imprimeDataValidade))}${Number(Boolean(options.imprimeDataEmbalagem))}`;
  return [
    digits(onlyNumber(options.codigoDepartamento).slice(0, 2) || "1", 2),
    weight ? "0" : "1",
    digits(codigoProduto, 6),
    digits(cents, 6),
    days,
    plain(nome, 50),
    digits(0, 6),
    digits(0, 4),
    digits(0, 6),
    flags,
    digits(0, 4),
    digits(0, 12),
    digits(0, 11),
    "0",
  ].join("");
}
