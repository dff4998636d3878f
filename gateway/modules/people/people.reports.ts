/*
 * Declares the people and sales team reports as plain data: templates whose placeholders, such as
 * {address.city}, name paths in the records of a datasource. The tables get their frame from
 * listLayout, the address labels extend the shared sheet with one box for each row of data, and
 * the dashboard lays out a card and charts by itself. Nothing is queried here; the finished array
 * is the default export.
 */
import { listLayout, sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Spread first in the person reports, so that a member written after it wins: PessoasPainel
 * replaces modulo with person_dashboard this way. TimesLista reads another datasource and
 * therefore writes these members out itself.
 */
const common = { modulo: "person_relatorios", categoria: "Pessoas", datasource: "person" };

const phone = { title: "Telefone", value: "{contacts.phone|telefone}", width: 15 };
/**
 * Only PessoasLista has this column. PessoasPorCidade hands address.city to listLayout as its
 * second argument instead.
 */
const city = { title: "Cidade", value: "{address.city}", width: 18 };

/**
 * Each modulo has one entry with padrao: PessoasLista, PessoasPainel and TimesLista. Keep it that
 * way when adding a report to an existing modulo.
 */
const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "PessoasLista",
    descricao: "Lista de pessoas",
    padrao: true,
    template: listLayout([
      { title: "Código", value: "{codigo}", width: 8 },
      { title: "Nome", value: "{name}", width: 34 },
      { title: "CPF/CNPJ", value: "{cpfCnpj|cpfCnpj}", width: 19 },
      phone,
      city,
      { title: "UF", value: "{address.state}", width: 5 },
    ]),
  },
  {
    ...common,
    nome: "PessoasPorCidade",
    descricao: "Pessoas por cidade, com limite e saldo",
    template: listLayout(
      [
        { title: "Nome", value: "{name}", width: 36 },
        phone,
        { title: "Vendedor", value: "{cliente.vendedorNome}", width: 18 },
        { title: "Limite", value: "{cliente.limiteCredito|moeda}", width: 15, total: true },
        { title: "Saldo devedor", value: "{cliente.saldoDevedor|moeda}", width: 16, total: true },
      ],
      ["address.city"],
    ),
  },
  {
    ...common,
    nome: "PessoasEtiquetas",
    descricao: "Endereços para correspondência",
    template: {
      ...sheet,
      content: [
        {
          each: "data",
          content: [
            {
              box: true,
              space: 2,
              content: [
                { text: "{name}", bold: true },
                { text: "{address.address}, {address.number} {address.complement}" },
                { text: "{address.neighborhood}" },
                { text: "{address.zipCode|cep} {address.city} {address.state}" },
              ],
            },
          ],
        },
      ],
    },
  },
  {
    ...common,
    modulo: "person_dashboard",
    nome: "PessoasPainel",
    descricao: "Painel de pessoas",
    tipo: "DASHBOARD",
    padrao: true,
    template: {
      content: [
        {
          columns: [{ card: { title: "Pessoas no cadastro", value: "{data.length|numero:0}" } }, { text: "" }],
        },
        {
          columns: [
            { chart: { type: "bar", title: "Por cidade", rows: "data", label: "address.city", value: "#", limit: 10 } },
            {
              chart: {
                type: "pie",
                title: "Por vendedor",
                rows: "data",
                label: "cliente.vendedorNome",
                value: "#",
                limit: 8,
              },
            },
          ],
        },
        {
          chart: {
            type: "bar",
            title: "Saldo devedor por cidade",
            rows: "data",
            label: "address.city",
            value: "cliente.saldoDevedor|moeda",
            limit: 10,
          },
        },
      ],
    },
  },
  {
    modulo: "team_relatorios",
    categoria: "Pessoas",
    datasource: "team",
    nome: "TimesLista",
    descricao: "Times de vendas",
    padrao: true,
    template: listLayout([
      { title: "Time", value: "{name}" },
      { title: "Gerente", value: "{managerName}" },
      { title: "Região", value: "{region}" },
    ]),
  },
];
export default reports;
