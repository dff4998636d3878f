/*
 * Declares the purchasing reports as plain data: one printed purchase order, two order lists and
 * one quotation list. The printed order reads its fields straight from one record and its table
 * rows from "items". The lists name a datasource and take their rows from "data". Texts in braces
 * name a field, with a format after the bar where one is needed, and `when` names the field a line
 * depends on. Importing the module only builds the shared layout and columns and fetches nothing.
 */
import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * The spread copies `sheet` at the top level only, so this `page` replaces the whole `page` of
 * `sheet` and is not merged with it. `as const` keeps "A4" as a literal type; otherwise it would
 * widen to string.
 */
const landscape = { ...sheet, page: { size: "A4" as const, landscape: true } };

/**
 * Both order lists use these columns, so a change here shows in both. The list by supplier drops
 * one column by comparing its visible title with "Fornecedor": if that title is reworded here
 * alone, the column comes back beside the group it repeats. Widths need not reach a fixed sum:
 * they add up to 123 here and to 83 without the supplier.
 */
const orderColumns = [
  { title: "Nº", value: "{number}", width: 8 },
  { title: "Emissão", value: "{issueDate|data}", width: 12 },
  { title: "Fornecedor", value: "{vendorName}", width: 40 },
  { title: "Comprador", value: "{buyerName}", width: 22 },
  { title: "Entrega", value: "{expectedDeliveryDate|data}", width: 12 },
  { title: "Situação", value: "{status}", width: 13 },
  { title: "Total", value: "{totalAmount|moeda}", width: 16, total: true },
];

/**
 * `modulo` alone does not identify a report, since both order lists share
 * "purchase_order_relatorios"; `nome` tells them apart, and only the first of them has `padrao`.
 * The quotation rules ask for their report by the literal "quotation_relatorios" and a name, so
 * renaming it here means renaming it there too.
 */
const reports: ReportDefinition[] = [
  {
    modulo: "purchase_order_impressao",
    nome: "PedidoCompra",
    descricao: "Pedido de compra em A4",
    categoria: "Compras",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          columns: [
            { text: "PEDIDO DE COMPRA Nº {number}", bold: true, size: 14 },
            { text: "{issueDate|data}", align: "right", when: "issueDate" },
          ],
        },
        {
          box: true,
          space: 3,
          content: [
            { text: "{vendorName}", bold: true },
            { text: "CPF/CNPJ {vendorTaxId|cpfCnpj}", when: "vendorTaxId" },
            {
              text: "{vendorAddress}, {vendorAddressNumber} · {vendorNeighborhood} · {vendorCity}/{vendorState}",
              when: "vendorAddress",
            },
            { text: "Telefone {vendorPhone|telefone}", when: "vendorPhone" },
            { text: "{vendorEmail}", when: "vendorEmail" },
          ],
        },
        {
          space: 3,
          columns: [
            { text: "{paymentTerms}", label: "Condições de pagamento", when: "paymentTerms" },
            { text: "{expectedDeliveryDate|data}", label: "Previsão de entrega", when: "expectedDeliveryDate" },
            { text: "{buyerName}", label: "Comprador", when: "buyerName" },
            { text: "{createdByName}", label: "Lançado por", when: "createdByName" },
          ],
        },
        {
          space: 3,
          table: {
            rows: "items",
            columns: [
              { title: "Código", value: "{productCode}", width: 12 },
              { title: "Produto", value: "{productName}", width: 46 },
              { title: "Qtd.", value: "{quantity|quantidade}", width: 12 },
              { title: "Un.", value: "{unit}", width: 7 },
              { title: "Preço", value: "{unitPrice|preco}", width: 15 },
              { title: "Total", value: "{totalAmount|moeda}", width: 16, total: true },
            ],
          },
        },
        { text: "Frete {freightAmount|moeda}", align: "right", when: "freightAmount", space: 2 },
        { text: "Seguro {insuranceAmount|moeda}", align: "right", when: "insuranceAmount" },
        { text: "Outras despesas {otherAmount|moeda}", align: "right", when: "otherAmount" },
        { text: "Desconto {discountAmount|moeda}", align: "right", when: "discountAmount" },
        { text: "Total {totalAmount|moeda}", align: "right", bold: true, size: 12, space: 1 },
        { text: "{notes}", label: "Observações", when: "notes", space: 4 },
      ],
    },
  },
  {
    modulo: "purchase_order_relatorios",
    nome: "PedidosCompraLista",
    descricao: "Pedidos de compra",
    categoria: "Compras",
    datasource: "purchase_order",
    padrao: true,
    template: { ...landscape, content: [{ table: { rows: "data", columns: orderColumns } }] },
  },
  {
    modulo: "purchase_order_relatorios",
    nome: "PedidosCompraPorFornecedor",
    descricao: "Pedidos de compra por fornecedor",
    categoria: "Compras",
    datasource: "purchase_order",
    template: {
      ...landscape,
      content: [
        {
          table: {
            rows: "data",
            groups: ["vendorName"],
            columns: orderColumns.filter(({ title }) => title !== "Fornecedor"),
          },
        },
      ],
    },
  },
  {
    modulo: "quotation_relatorios",
    nome: "CotacoesLista",
    descricao: "Cotações",
    categoria: "Compras",
    datasource: "quotation",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            columns: [
              { title: "Nº", value: "{number}", width: 8 },
              { title: "Data", value: "{requestDate|data}", width: 12 },
              { title: "Título", value: "{title}", width: 40 },
              { title: "Solicitante", value: "{requesterName}", width: 22 },
              { title: "Itens", value: "{totalItems}", width: 8 },
              { title: "Propostas", value: "{totalProposals}", width: 10 },
            ],
          },
        },
      ],
    },
  },
];
export default reports;
