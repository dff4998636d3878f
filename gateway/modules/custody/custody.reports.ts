/*
 * Defines the printed custody term as a template, into which the caller's data is filled. The
 * outer block repeats for each entry of `termo`, and the table within it has a row for each of
 * that entry's `itens`. The names in braces must match the members of that data, and `modulo` is
 * the key under which the report is requested.
 */
import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * A line to sign on, with the signer's name in small print below it. In the last row an empty
 * column keeps the two signatures apart.
 */
const signature = (text: string) => ({
  width: 2,
  content: [{ line: true as const }, { text, align: "center" as const, size: 8 }],
});

const reports: ReportDefinition[] = [
  {
    modulo: "custodia_termo",
    nome: "TermoDeCustodia",
    descricao: "Termo de custódia de equipamento",
    categoria: "Estoque",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          each: "termo",
          content: [
            { text: "{titulo}", bold: true, size: 14, align: "center" },
            {
              space: 4,
              columns: [
                { label: "Empresa", text: "{empresa}", width: 2 },
                { label: "CNPJ", text: "{empresaCnpj}" },
              ],
            },
            {
              columns: [
                { label: "Cliente", text: "{clienteNome}", width: 2 },
                { label: "CPF/CNPJ", text: "{clienteCpfCnpj}" },
              ],
            },
            { when: "endereco", label: "Endereço", text: "{endereco}" },
            { space: 4, text: "{texto}" },
            {
              space: 4,
              table: {
                rows: "itens",
                columns: [
                  { title: "Equipamento", value: "{produtoNome}", width: 50 },
                  { title: "Série", value: "{serialNumber}", width: 24 },
                  { title: "Qtd.", value: "{quantidade|quantidade}", width: 10 },
                  { title: "Reposição", value: "{valorReposicao|moeda}", width: 16 },
                ],
              },
            },
            { space: 20, columns: [signature("{empresa}"), { text: "" }, signature("{clienteNome}")] },
          ],
        },
      ],
    },
  },
];
export default reports;
