/** What a product costs and what it should sell for. Money is in reais, margins and rates are percents. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";
import { round, scalePrice } from "../../../core/money/money.ts";

/** What a piece in stock has cost. Goods that came in without a price are worth the cost of the register. */
export const costOfPiece = ({ custoMedio, precoCusto }: ProdutoJson = {}): number =>
  Number(custoMedio || precoCusto || 0);

type Amount = number | string | null | undefined;

/** What somebody pays for a lent piece that he has lost. The price of what is only rented out is its rent, and a new one costs much more. */
export const replacementValue = (price: Amount, cost: Amount): number =>
  round(Math.max(toNumber(price), toNumber(cost)));

/** What goes into a cost and the prices on top of it; what is missing counts as 0. */
export interface PriceInputs {
  /** Paid for one unit. */
  custo?: Amount;
  frete?: Amount;
  diferencaAliquota?: Amount;
  outrosValores?: Amount;
  /** Percents of `custo`. */
  comissao?: Amount;
  outrasDespesas?: Amount;
  /** Margin in percent on the cost with all of the above. */
  margemCusto?: Amount;
  margemLucro?: Amount;
  /** Surcharge in percent on the cash price. */
  margemAprazo?: Amount;
  descontoAtacado?: Amount;
  icms?: Amount;
  ipi?: Amount;
}

export interface Prices {
  avista: number;
  aprazo: number;
  atacado: number;
}

/** The cost of one unit with everything that comes on top of what was paid for it. */
export function calculaCusto(inputs: PriceInputs, digits = 2): number {
  const base = toNumber(inputs.custo);
  if (base <= 0) return 0;
  const amounts = toNumber(inputs.frete) + toNumber(inputs.diferencaAliquota) + toNumber(inputs.outrosValores);
  const percents = toNumber(inputs.comissao) + toNumber(inputs.outrasDespesas);
  return round((base + amounts + (base * percents) / 100) * (1 + toNumber(inputs.margemCusto) / 100), digits);
}

/**
 * Taxes are part of the price, so the profit has to earn them too; without profit a product sells at its cost. Prices are in
 * cents, unless the `current` one has fractions of one.
 */
export function calculaPrecos(inputs: PriceInputs, current: Amount = 0): Prices {
  const afterTaxes = Math.max(1 - (toNumber(inputs.icms) + toNumber(inputs.ipi)) / 100, 0.01);
  const avista = scalePrice(calculaCusto(inputs, 4), 1 + toNumber(inputs.margemLucro) / 100 / afterTaxes, current);
  return {
    avista,
    aprazo: scalePrice(avista, 1 + toNumber(inputs.margemAprazo) / 100, current),
    atacado: scalePrice(avista, 1 - toNumber(inputs.descontoAtacado) / 100, current),
  };
}

/**
 * The price on credit beside a new cash price: by its own surcharge, else as far above it as today. 0: the cash price holds on credit too.
 * What has no price yet takes its profit margin for the surcharge.
 */
export function precoAprazo(
  avista: number,
  { acrescimo, lucro }: { acrescimo: Amount; lucro: Amount },
  hoje: { avista: Amount; aprazo: Amount },
): number {
  const percent = toNumber(acrescimo) || (toNumber(hoje.avista) ? 0 : toNumber(lucro));
  if (percent) return scalePrice(avista, 1 + percent / 100);
  return toNumber(hoje.avista) ? scalePrice(toNumber(hoje.aprazo), avista / toNumber(hoje.avista)) : 0;
}

/** The sale price on top of a cost that is complete already, as incoming notes ask for it. */
export function precoPeloCusto(
  custo: Amount,
  margemLucro: Amount,
  icms?: Amount,
  ipi?: Amount,
  current?: Amount,
): { preco: number; lucro: number } {
  const preco = calculaPrecos({ custo, margemLucro, icms, ipi }, current).avista;
  return { preco, lucro: round(preco - toNumber(custo)) };
}

type Costs = Pick<
  ProdutoJson,
  | "precoCusto"
  | "precoUltimaCompra"
  | "custoFrete"
  | "custoComissao"
  | "custoDiferencaAliquota"
  | "margemOutrasDespesas"
  | "margemCusto"
>;

/** The cost of a product as its record holds it. */
export const custoComMargem = (product: { [member in keyof Costs]?: Amount }, digits = 2): number =>
  calculaCusto(
    {
      custo: toNumber(product.precoCusto) || product.precoUltimaCompra,
      frete: product.custoFrete,
      diferencaAliquota: product.custoDiferencaAliquota,
      outrosValores: product.custoComissao,
      outrasDespesas: product.margemOutrasDespesas,
      margemCusto: product.margemCusto,
    },
    digits,
  );

/** The cost with four digits, for recipes: a gram of flour costs less than a cent. */
export const custoNaReceita = (product: { [member in keyof Costs]?: Amount }): number => custoComMargem(product, 4);

/** The profit on the cost that gives this margin on the sale price: 30 % of the price are 42.86 % of the cost. */
export const lucroDaMargemSobreVenda = (margin: number): number => (margin * 100) / (100 - margin);

/** By how many percent a price moves; nothing without a price to compare with. */
export function variacao(price: number, current: Amount): number | undefined {
  const before = toNumber(current);
  return before > 0 ? ((price - before) / before) * 100 : undefined;
}
