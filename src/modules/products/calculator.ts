/** The price calculator, for products and for the items of incoming notes. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { formataNumero, toNumber } from "@/core/format/numbers";
import { round } from "@/core/money/money";
import { calculaCusto, calculaPrecos, type PriceInputs, type Prices, variacao } from "./shared/costs";

/** What the calculator reads of an incoming note's item, and writes into it. */
export interface NoteItem {
  vendaPrecoAvistaAnterior?: number;
  vendaPrecoAprazoAnterior?: number;
  vendaPrecoAtacadoAnterior?: number;
  custoUnitario?: number;
  valorUnitario?: number;
  custoFrete?: number;
  diferencaAliquotaValor?: number;
  custoIcmsAliquota?: number;
  custoIpiAliquota?: number;
  margemComissao?: number;
  margemOutrasDespesas?: number;
  custoOutrasDespesas?: number;
  vendaMargemCusto?: number;
  vendaMargemAtacado?: number;
  margemLucro?: number;
  vendaMargemAprazo?: number;
  vendaPrecoAvista?: number;
  vendaPrecoAprazo?: number;
  vendaPrecoAtacado?: number;
}

/** The company's own values, where a record has none. */
interface PriceDefaults {
  margemComissao?: number;
  margemOutrasDespesas?: number;
  margemCustoPadrao?: number;
  margemLucroPadrao?: number;
  /** Percent of the base cost. */
  aliqIcmsCalcDif?: number;
  /** Of the record's category. */
  margemLucroCategoria?: number;
}

export interface TaxRates {
  icms: number;
  ipi: number;
}

export type Inputs = { [name in keyof PriceInputs]-?: number };

export interface Calculation {
  current: Prices;
  inputs: Inputs;
}

const firstOf = (...values: unknown[]): number => values.map(toNumber).find(Boolean) ?? 0;
const orElse = (value: unknown, otherwise: unknown) => toNumber(value ?? otherwise);

/** Amount of the tax-rate difference, where the record names none: the company's percentage of the cost. */
const differenceOf = (cost: number, { aliqIcmsCalcDif }: PriceDefaults) =>
  round((cost * toNumber(aliqIcmsCalcDif)) / 100);

/**
 * How far the prices on credit and for wholesale are from the cash price: by the record's own percentages, else as today. What has no price yet
 * takes its profit margin for the surcharge.
 */
const distancesOf = (surcharge: unknown, discount: unknown, margemLucro: number, { avista, ...others }: Prices) => ({
  margemAprazo: toNumber(surcharge) || (avista ? round(variacao(others.aprazo || avista, avista)!) : margemLucro),
  descontoAtacado: toNumber(discount) || (avista ? round(-variacao(others.atacado || avista, avista)!) : 0),
});

export function inputsOfProduct(
  product: ProdutoJson,
  defaults: PriceDefaults,
  rates: TaxRates,
  fromComposition = false,
): Calculation {
  const custo = fromComposition
    ? firstOf(product.precoComposicao, product.precoCusto)
    : firstOf(product.precoUltimaCompra, product.precoCusto);
  const margemLucro = firstOf(product.margemLucro, defaults.margemLucroCategoria, defaults.margemLucroPadrao);
  const current: Prices = {
    avista: toNumber(product.valorUnitario),
    aprazo: toNumber(product.precoVendaAprazo),
    atacado: toNumber(product.precoVendaAtacado),
  };
  return {
    current,
    inputs: {
      custo,
      frete: toNumber(product.custoFrete),
      diferencaAliquota: orElse(product.custoDiferencaAliquota, differenceOf(custo, defaults)),
      outrosValores: 0,
      comissao: firstOf(product.margemComissao, defaults.margemComissao),
      outrasDespesas: firstOf(product.margemOutrasDespesas, defaults.margemOutrasDespesas),
      margemCusto: firstOf(product.margemCusto, defaults.margemCustoPadrao),
      margemLucro,
      ...distancesOf(product.margemLucroAprazo, product.margemDescontoAtacado, margemLucro, current),
      ...rates,
    },
  };
}

export function inputsOfNoteItem(item: NoteItem, defaults: PriceDefaults, acquisitionCost?: number): Calculation {
  const custo = firstOf(acquisitionCost, item.custoUnitario, item.valorUnitario);
  const margemLucro = firstOf(item.margemLucro, defaults.margemLucroCategoria, defaults.margemLucroPadrao);
  const current: Prices = {
    avista: toNumber(item.vendaPrecoAvistaAnterior),
    aprazo: toNumber(item.vendaPrecoAprazoAnterior),
    atacado: toNumber(item.vendaPrecoAtacadoAnterior),
  };
  return {
    current,
    inputs: {
      custo,
      frete: toNumber(item.custoFrete),
      diferencaAliquota: orElse(item.diferencaAliquotaValor, differenceOf(custo, defaults)),
      outrosValores: toNumber(item.custoOutrasDespesas),
      comissao: firstOf(item.margemComissao, defaults.margemComissao),
      outrasDespesas: firstOf(item.margemOutrasDespesas, defaults.margemOutrasDespesas),
      margemCusto: firstOf(item.vendaMargemCusto, defaults.margemCustoPadrao),
      margemLucro,
      ...distancesOf(item.vendaMargemAprazo, item.vendaMargemAtacado, margemLucro, current),
      icms: toNumber(item.custoIcmsAliquota),
      ipi: toNumber(item.custoIpiAliquota),
    },
  };
}

export const variacoes = (prices: Prices, current: Prices): (number | undefined)[] =>
  (["avista", "aprazo", "atacado"] as const).map((name) => variacao(prices[name], current[name]));

/** Changes of a price by more percent than this are confirmed by the user. */
const ALERT_PERCENT = 20;

/** The question before a price changes by more than that; nothing for smaller changes. */
export function perguntaVariacao(changes: readonly (number | undefined)[]): string | undefined {
  const largest = changes.reduce<number>(
    (far, change) => (change !== undefined && Math.abs(change) > Math.abs(far) ? change : far),
    0,
  );
  if (Math.abs(largest) <= ALERT_PERCENT) return undefined;
  return `Os novos preços têm variação de ${largest >= 0 ? "+" : ""}${formataNumero(largest, 1)}% sobre os atuais. Deseja realmente aplicar?`;
}

/** The members of a product that hold the new prices, and a cost that gives the same again. */
export const produtoCalculado = (inputs: Inputs, prices: Prices): ProdutoJson => ({
  valorUnitario: prices.avista,
  precoVendaAprazo: prices.aprazo,
  precoVendaAtacado: prices.atacado,
  precoCusto: inputs.custo,
  custoFrete: inputs.frete,
  custoDiferencaAliquota: inputs.diferencaAliquota,
  custoComissao: round((inputs.custo * inputs.comissao) / 100),
  margemComissao: inputs.comissao,
  margemOutrasDespesas: inputs.outrasDespesas,
  margemCusto: inputs.margemCusto,
  margemLucro: inputs.margemLucro,
  margemLucroAprazo: inputs.margemAprazo,
  margemDescontoAtacado: inputs.descontoAtacado,
});

export const itemCalculado = (inputs: Inputs, prices: Prices): NoteItem => ({
  vendaPrecoAvista: prices.avista,
  vendaPrecoAprazo: prices.aprazo,
  vendaPrecoAtacado: prices.atacado,
  custoFrete: inputs.frete,
  diferencaAliquotaValor: inputs.diferencaAliquota,
  margemComissao: inputs.comissao,
  margemOutrasDespesas: inputs.outrasDespesas,
  vendaMargemCusto: inputs.margemCusto,
  margemLucro: inputs.margemLucro,
  vendaMargemAprazo: inputs.margemAprazo,
  vendaMargemAtacado: inputs.descontoAtacado,
});

export { calculaCusto, calculaPrecos };
