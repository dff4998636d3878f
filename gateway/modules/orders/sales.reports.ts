/*
 * Describes the ready-made reports on sales as plain data: which source each one reads and how its
 * rows are laid out. Nothing is computed here. The sources are defined in salesReports.rules.ts
 * under the same keys, and the fields in braces must be members of the rows they give. The report
 * rule there finds a list by `nome` and `modulo`, so renaming one here means changing its table of
 * names as well.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

// Reports on sales.

const common = { modulo: "pedido_relatorios", categoria: "Vendas", datasource: "vendas" };

/**
 * These columns are shared by several lists. A placeholder names a member of the row and, after
 * the bar, the format in which it is shown.
 */
const number = { title: "Nº", value: "{numero|digitos}", width: 8 };
/**
 * The sellers' report gives this column another title, because its source puts the closing day
 * into `createdAt`.
 */
const day = { title: "Emissão", value: "{createdAt|data}", width: 12 };
/**
 * Rows for returns carry a name such as "Devolução nº 7: Ana" here, which explains their negative
 * amounts.
 */
const customer = { title: "Cliente", value: "{pessoa.nome}", width: 34 };
/**
 * Returns come as rows with a negative amount, so a sale of 100 and a return of 30 add up to 70.
 */
const total = { title: "Total", value: "{valorTotal|moeda}", width: 15, total: true };
const state = { title: "Situação", value: "{situacao}", width: 14 };

/**
 * `common` is spread first in each entry, so that a `datasource` or `modulo` written after it
 * wins. The second argument of `listLayout` names the members by which rows are grouped. In the
 * sellers' report a sale with two sellers gives two rows, each with that seller's part. The
 * dashboard's source answers with an object of two lists, `vendas` and `vendedores`, instead of
 * one list, so each chart names the rows it draws.
 */
const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "PedidosLista",
    descricao: "Lista de vendas",
    padrao: true,
    template: listLayout([
      number,
      day,
      customer,
      { title: "Vendedor", value: "{vendedor.nome}", width: 20 },
      state,
      total,
    ]),
  },
  {
    ...common,
    nome: "PedidosPorCidade",
    descricao: "Vendas por cidade",
    template: listLayout(
      [number, day, customer, state, { title: "Falta pagar", value: "{divida|moeda}", width: 15, total: true }, total],
      ["pessoa.endCidade"],
    ),
  },
  {
    ...common,
    datasource: "vendasVendedores",
    nome: "VendasPorVendedor",
    descricao: "Vendas e comissões por vendedor, com serviços, contratos e locações",
    template: listLayout(
      [
        number,
        { ...day, title: "Vendido em" },
        customer,
        state,
        total,
        { title: "Comissão", value: "{comissaoValor|moeda}", width: 14, total: true },
      ],
      ["vendedor.nome"],
    ),
  },
  {
    ...common,
    datasource: "vendasProdutos",
    nome: "VendasPorProduto",
    descricao: "Produtos vendidos",
    template: listLayout([
      { title: "Código", value: "{codigo}", width: 10 },
      { title: "Produto", value: "{nome}", width: 36 },
      { title: "Quantidade", value: "{quantidade|quantidade} {un}", width: 14, align: "right" },
      { title: "Vendido", value: "{valor|moeda}", width: 15, total: true },
      { title: "Voltaram", value: "{voltaram|quantidade}", width: 10, align: "right" },
      { title: "Devolvido", value: "{devolvido|moeda}", width: 14, total: true },
    ]),
  },
  {
    ...common,
    datasource: "vendasPagamentos",
    nome: "VendasPorPagamento",
    descricao: "Recebido por forma de pagamento",
    template: listLayout(
      [
        { title: "Documento", value: "{documento}", width: 22 },
        { title: "Recebido em", value: "{createdAt|dataHora}", width: 18 },
        { title: "Cliente", value: "{cliente}", width: 34 },
        { title: "Valor", value: "{valor|moeda}", width: 15, total: true },
      ],
      ["forma"],
    ),
  },
  {
    ...common,
    modulo: "pedido_dashboard",
    datasource: "vendasPainel",
    nome: "PedidosPainel",
    descricao: "Painel de vendas",
    tipo: "DASHBOARD",
    padrao: true,
    template: {
      content: [
        { columns: [{ card: { title: "Vendas e devoluções", value: "{vendas.length|numero:0}" } }, { text: "" }] },
        {
          columns: [
            {
              chart: {
                type: "bar",
                title: "Total por vendedor",
                rows: "vendedores",
                label: "nome",
                value: "valorTotal|moeda",
                limit: 10,
              },
            },
            {
              chart: {
                type: "pie",
                title: "Total por situação",
                rows: "vendas",
                label: "situacao",
                value: "valorTotal|moeda",
                limit: 6,
              },
            },
          ],
        },
        {
          chart: {
            type: "bar",
            title: "Total por cidade",
            rows: "vendas",
            label: "cidade",
            value: "valorTotal|moeda",
            limit: 12,
          },
        },
      ],
    },
  },
];
export default reports;
