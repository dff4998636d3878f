/** This application's modules as products of its maker and resellers, with monthly prices. */
import type { ModuleJson } from "#schema/servico/servico_pb.js";

const categories = {
  Vendas: "ri-shopping-cart-2-line",
  Serviços: "ri-tools-line",
  Estoque: "ri-archive-line",
  Financeiro: "ri-money-dollar-circle-line",
  Fiscal: "ri-file-list-3-line",
};

type Row = [slug: string, category: keyof typeof categories, title: string, route: string, icon: string, price: number];

const rows: Row[] = [
  ["pedidos", "Vendas", "Pedidos e orçamentos", "/pedidos", "ri-shopping-bag-3-line", 49.9],
  ["pdv", "Vendas", "Ponto de venda", "/pdv", "ri-store-3-line", 69.9],
  ["mesas", "Vendas", "Mesas", "/mesas", "ri-restaurant-line", 39.9],
  ["ordens-servico", "Serviços", "Ordens de serviço", "/ordens-servico", "ri-tools-line", 49.9],
  ["estoque", "Estoque", "Produtos e estoque", "/produtos", "ri-box-3-line", 39.9],
  ["financeiro", "Financeiro", "Contas a pagar e a receber", "/contas-receber", "ri-hand-coin-line", 39.9],
  ["caixa", "Financeiro", "Caixa e bancos", "/caixas", "ri-bank-line", 29.9],
  ["nfe", "Fiscal", "NF-e", "/nfe", "ri-file-list-3-line", 59.9],
];

export const moduleServices: (ModuleJson & { slug: string; price: number })[] = rows.map(
  ([slug, category, title, route, icon, price]) => ({
    slug,
    price,
    route,
    icon,
    category,
    categoryIcon: categories[category],
    title,
  }),
);
