/** What the form of a product shows of its stock. */
import type { ProdutoJson, ProdutoLocalizacaoJson } from "#schema/produto/produto_pb.js";
import { formataNumero, toNumber, unitPriceText } from "@/core/format/numbers";
import { priceDecimals } from "@/core/money/money";
import { isKit } from "./shared/composition";
import { custoComMargem } from "./shared/costs";

export interface StockLine {
  /** The location's name, by which products name it. */
  id: string;
  estoqueNome: string;
  quantidade: number;
  localizacao: string;
}

/** One line for each location: the registered ones, then what the product holds elsewhere. */
export function montaLinhasDeEstoque(
  { estoquesList = [], localizacoes = [] }: ProdutoJson,
  locations: readonly { nome?: string }[],
): StockLine[] {
  const lines = new Map<string, StockLine>();
  const lineOf = (name = "") => {
    if (!lines.has(name)) lines.set(name, { id: name, estoqueNome: name, quantidade: 0, localizacao: "" });
    return lines.get(name)!;
  };
  for (const { nome } of locations) lineOf(nome);
  for (const { estoqueNome, quantidade } of estoquesList) lineOf(estoqueNome).quantidade = toNumber(quantidade);
  for (const { estoqueNome, localizacao = "" } of localizacoes) lineOf(estoqueNome).localizacao = localizacao;
  return [...lines.values()];
}

/** The shelves with that of one location changed; an empty text takes it away. */
export function comLocalizacao(
  places: ProdutoLocalizacaoJson[] = [],
  estoqueNome: string,
  text: string,
): ProdutoLocalizacaoJson[] {
  const localizacao = text.trim();
  const others = places.filter((place) => place.estoqueNome !== estoqueNome);
  return localizacao ? [...others, { estoqueNome, localizacao }] : others;
}

type StockAlert = "menorZero" | "igualZero" | "menorIgualMinima" | "maiorIgualMaxima";

export function alertaQuantidade(product: ProdutoJson, kind: string): boolean {
  const total = toNumber(product.quantidadeEstoqueTotal);
  const [least, most] = [toNumber(product.quantidadeMinima), toNumber(product.quantidadeMaxima)];
  switch (kind as StockAlert) {
    case "menorZero":
      return total < 0;
    case "igualZero":
      return total === 0;
    case "menorIgualMinima":
      return least !== 0 && total <= least;
    case "maiorIgualMaxima":
      return most !== 0 && total >= most;
    default:
      return false;
  }
}

const alerts: [kind: StockAlert, text: string, type: "danger" | "warning" | "info"][] = [
  ["menorZero", "Estoque negativo", "danger"],
  ["igualZero", "Sem estoque", "danger"],
  ["menorIgualMinima", "Estoque mínimo atingido", "warning"],
  ["maiorIgualMaxima", "Estoque máximo atingido", "info"],
];

/** The gravest thing to say about the stock. A kit has none of its own: its parts are put together at the sale. */
export function alertaDeEstoque(product: ProdutoJson) {
  if (isKit(product)) return undefined;
  const found = alerts.find(([kind]) => alertaQuantidade(product, kind));
  return found && { text: found[1], type: found[2] };
}

const percent = (value: number) => `${formataNumero(value)}%`;

/** What the price earns; nothing without a price or a cost. */
export function indicadoresPreco(product: ProdutoJson) {
  const price = toNumber(product.valorUnitario);
  const cost = custoComMargem(product, priceDecimals(product.valorUnitario));
  if (price <= 0 || cost <= 0) return undefined;
  const profit = price - cost;
  const own = toNumber(product.margemLucro);
  return {
    custo: unitPriceText(cost),
    markup: `${formataNumero(price / cost)}×`,
    margemLucro: percent(own > 0 ? own : (profit / cost) * 100),
    margemVenda: percent((profit / price) * 100),
    lucro: unitPriceText(profit),
  };
}
