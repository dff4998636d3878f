/*
 * Declares the reports on products as plain data: two tables, for prices and for stock, and one
 * dashboard. Each definition starts from the shared members and adds a template, whose text in
 * braces names a member of a row and, after the bar, the format it is shown in. The two tables
 * also share their first three columns and group their rows by category. Nothing is computed or
 * loaded here; the definitions only leave through the default export.
 */
import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Spread first in each definition, so members written after it win: the dashboard replaces modulo
 * that way and keeps categoria and datasource.
 */
const common = { modulo: "produto_relatorios", categoria: "Produtos", datasource: "produto" };

/**
 * The first three columns stand in both tables, so a new width changes both: 8 + 42 + 5 = 55, to
 * which prices add 42 and stock adds 34.
 */
const code = { title: "Código", value: "{codigoProduto}", width: 8 };
const name = { title: "Produto", value: "{nome}", width: 42 };
const unit = { title: "Un.", value: "{un}", width: 5 };

/**
 * Two entries carry padrao, the price table and the dashboard, and these two differ in their
 * modulo.
 */
const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "ProdutosPrecos",
    descricao: "Tabela de preços",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            groups: ["categoriaNome"],
            columns: [
              code,
              name,
              unit,
              { title: "À vista", value: "{valorUnitario|preco}", width: 14 },
              { title: "A prazo", value: "{precoVendaAprazo|preco}", width: 14 },
              { title: "Atacado", value: "{precoVendaAtacado|preco}", width: 14 },
            ],
          },
        },
      ],
    },
  },
  {
    ...common,
    nome: "ProdutosEstoque",
    descricao: "Posição de estoque",
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            groups: ["categoriaNome"],
            columns: [
              code,
              name,
              unit,
              { title: "Mínimo", value: "{quantidadeMinima|quantidade}", width: 10 },
              { title: "Estoque", value: "{quantidadeEstoqueTotal|quantidade}", width: 10 },
              { title: "Custo", value: "{precoCusto|preco}", width: 14 },
            ],
          },
        },
      ],
    },
  },
  {
    ...common,
    modulo: "produto_dashboard",
    nome: "ProdutosPainel",
    descricao: "Painel de produtos",
    tipo: "DASHBOARD",
    padrao: true,
    template: {
      content: [
        { columns: [{ card: { title: "Produtos no cadastro", value: "{data.length|numero:0}" } }] },
        {
          columns: [
            {
              chart: {
                type: "bar",
                title: "Produtos por categoria",
                rows: "data",
                label: "categoriaNome",
                value: "#",
                limit: 12,
              },
            },
            {
              chart: {
                type: "bar",
                title: "Unidades em estoque por categoria",
                rows: "data",
                label: "categoriaNome",
                value: "quantidadeEstoqueTotal",
                limit: 12,
              },
            },
          ],
        },
      ],
    },
  },
];
export default reports;
