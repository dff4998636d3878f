/** Which price a sale charges for a product: one rule for the counter, orders and the store, on both sides. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { BaseJson, CanalJson, ItemJson, TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { round, scalePrice } from "../../../core/money/money.ts";
import { custoComMargem } from "./costs.ts";

/** Where a product has the price of each list; a sale names "avista" or nothing, "aprazo", "atacado". */
export const priceMembers = {
  avista: "valorUnitario",
  aprazo: "precoVendaAprazo",
  atacado: "precoVendaAtacado",
} as const;
type PriceList = keyof typeof priceMembers;
type Priced = Pick<ProdutoJson, (typeof priceMembers)[PriceList]>;
export const isPriceList = (name: string): name is PriceList => Object.hasOwn(priceMembers, name);

/**
 * A product's own price; a variation without one has its parent's. A list without a price takes the cash price. Nothing costs less on credit than
 * in cash, nor more in wholesale: the cash price may have changed alone, such as by a supplier's list.
 */
export function precoDeVenda(product: Priced, list: string = "", parent?: Priced): number {
  const own = product.valorUnitario || 0;
  const cash = own || parent?.valorUnitario || 0;
  if (!isPriceList(list) || list === "avista") return cash;
  const member = priceMembers[list];
  // A product that costs the same on credit has no price of its own there.
  const inherited = (parent?.[member] !== parent?.valorUnitario && parent?.[member]) || cash;
  const price = product[member] || inherited;
  return list === "aprazo" ? Math.max(price, cash) : Math.min(price, cash || price);
}

/** All prices of a variation with those that it has from its parent; 0 for a list in which neither has one. */
export function precosDaVariacao(product: Priced, parent: Priced = {}): Required<Priced> {
  const price = (list: PriceList) =>
    product[priceMembers[list]] || parent[priceMembers[list]] ? precoDeVenda(product, list, parent) : 0;
  return { valorUnitario: price("avista"), precoVendaAprazo: price("aprazo"), precoVendaAtacado: price("atacado") };
}

/**
 * The prices on credit and for wholesale that go along with a changed cash price: those that stand by the product's own percentage of it, or
 * are the same without one. What somebody has set otherwise stays.
 */
export function precosComAVista(valorUnitario: number, stored: ProdutoJson): ProdutoJson {
  const { valorUnitario: before = 0, margemLucroAprazo = 0, margemDescontoAtacado = 0 } = stored;
  if (!before) return {};
  const follow = (member: "precoVendaAprazo" | "precoVendaAtacado", percent: number): ProdutoJson => {
    const isBeside = stored[member] && stored[member] === scalePrice(before, 1 + percent / 100);
    return isBeside ? { [member]: scalePrice(valorUnitario, 1 + percent / 100) } : {};
  };
  return { ...follow("precoVendaAprazo", margemLucroAprazo), ...follow("precoVendaAtacado", -margemDescontoAtacado) };
}

/** The customer, whose price table and agreements count. */
export interface Buyer {
  clienteId?: string;
  /** The group of people that the customer belongs to. */
  grupoId?: string;
  canal?: CanalJson;
  /** The price list of the sale, by how it is paid; empty counts as "avista". */
  lista?: string;
}

/** How close an automatic table is to the buyer: 0 his own, 1 his group's, 2 the channel's, 3 everybody's. */
function closeness(
  { clientes = [], grupos = [], canal = "CANAL_UNSPECIFIED" }: TabelaPrecoJson,
  buyer: Buyer,
): number | undefined {
  const isEveryChannel = canal === "CANAL_UNSPECIFIED";
  if (!isEveryChannel && canal !== buyer.canal) return undefined;
  if (buyer.clienteId && clientes.some(({ clienteId }) => clienteId === buyer.clienteId)) return 0;
  if (buyer.grupoId && grupos.some(({ grupoId }) => grupoId === buyer.grupoId)) return 1;
  if (clientes.length || grupos.length) return undefined;
  return isEveryChannel ? 3 : 2;
}

const madeAt = ({ fields }: TabelaPrecoJson): string => fields?.createdAt ?? "";

const byTerms: Record<string, BaseJson> = { avista: "BASE_AVISTA", aprazo: "BASE_APRAZO" };

/**
 * The tables that count for a sale, the first one first: the table that it names, else the automatic ones. Where the same buyers have one that
 * starts from the cash price and one that starts from the price on terms, each is for the sales that are paid that way. Of several for the same
 * buyers the newest counts, such as the copy with next year's prices, whatever they are called.
 */
export function tabelasDaVenda(
  tables: readonly TabelaPrecoJson[],
  buyer: Buyer,
  named?: TabelaPrecoJson,
): TabelaPrecoJson[] {
  if (named) return named.inativa ? [] : [named];
  const found = tables
    .filter(({ inativa, aplicacao }) => !inativa && aplicacao !== "APLICACAO_MANUAL")
    .map((table) => ({ table, base: table.base ?? "BASE_AVISTA", rank: closeness(table, buyer) }))
    .filter(({ rank }) => rank !== undefined);
  const own = byTerms[buyer.lista || "avista"];
  const isOther = (base: BaseJson) => base !== own && Object.values(byTerms).includes(base);
  return found
    .filter(({ base, rank }) => !isOther(base) || !found.some((one) => one.base === own && one.rank === rank))
    .sort((a, b) => a.rank! - b.rank! || madeAt(b.table).localeCompare(madeAt(a.table)))
    .map(({ table }) => table);
}

function basePrice(base: BaseJson = "BASE_AVISTA", product: ProdutoJson, parent?: ProdutoJson): number {
  switch (base) {
    case "BASE_CUSTO":
      return custoComMargem(product, 4) || (parent ? custoComMargem(parent, 4) : 0);
    case "BASE_APRAZO":
      return precoDeVenda(product, "aprazo", parent);
    case "BASE_ATACADO":
      return precoDeVenda(product, "atacado", parent);
    default:
      return precoDeVenda(product, "avista", parent);
  }
}

/** The table's entry for a product; one for the variation wins over its parent's, and both over the maker's. */
function itemOf({ itens = [] }: TabelaPrecoJson, product: ProdutoJson, parent?: ProdutoJson): ItemJson | undefined {
  const find = (test: (item: ItemJson) => boolean) => itens.find(test);
  const maker = product.fabricanteId || parent?.fabricanteId;
  return (
    find(({ produtoId }) => Boolean(produtoId) && produtoId === product.id) ??
    (parent && find(({ produtoId }) => Boolean(produtoId) && produtoId === parent.id)) ??
    (maker ? find(({ produtoId, fabricanteId }) => !produtoId && fabricanteId === maker) : undefined)
  );
}

interface ResolvedPrice {
  /** 0: the table says nothing, so the product's own price stays. */
  preco: number;
  precoBase: number;
}

export function precoDaTabela(table: TabelaPrecoJson, product: ProdutoJson, parent?: ProdutoJson): ResolvedPrice {
  const precoBase = basePrice(table.base, product, parent);
  const item = itemOf(table, product, parent);
  if (item?.preco) return { preco: round(item.preco, 4), precoBase };
  const scaled = (factor: number) => scalePrice(precoBase, factor, precoDeVenda(product, "avista", parent));
  if (item) return { preco: scaled(1 + (item.percentual ?? 0) / 100), precoBase };
  // The cash price is what the product costs anyway; naming it would undo a sale on terms. Who lists margins on some costs gives nothing else away.
  const isSilent =
    (table.base ?? "BASE_AVISTA") === "BASE_AVISTA" || (table.base === "BASE_CUSTO" && table.itens?.length);
  return { preco: isSilent ? 0 : scaled(1), precoBase };
}

/** The price by the first of the sale's tables that has one. */
export function resolvePreco(
  tables: readonly TabelaPrecoJson[],
  product: ProdutoJson,
  parent?: ProdutoJson,
): ResolvedPrice {
  for (const table of tables) {
    const found = precoDaTabela(table, product, parent);
    if (found.preco > 0) return found;
  }
  return { preco: 0, precoBase: precoDeVenda(product, "avista", parent) };
}
