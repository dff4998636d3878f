/*
 * Defines the two layouts for online charges: a receipt on an 80 mm roll and a list grouped by
 * status. Each `modulo` is the name that the rules for printing charges pass on, and the
 * placeholders in braces name fields of the data they send.
 */
import { rollFoot, rollHead, sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * The receipt expects `receipts`, each with `lines` of label and value; two receipts share one
 * header and footer, and a dashed line precedes each. The list expects `data`, with `situacao`
 * already turned into text. Renaming a field there means renaming it here.
 */
const reports: ReportDefinition[] = [
  {
    modulo: "transacao_comprovante",
    nome: "transacaoComprovante",
    descricao: "Comprovante de transação on-line",
    categoria: "Vendas",
    padrao: true,
    template: {
      page: { size: "80mm" },
      // Without the last line of the header, with which each receipt begins.
      header: rollHead.slice(0, -1),
      footer: rollFoot,
      content: [
        {
          each: "receipts",
          content: [
            { line: "dashed" },
            {
              each: "lines",
              content: [
                {
                  columns: [
                    { text: "{label}", size: 8 },
                    { text: "{value}", size: 8, align: "right" },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
  },
  {
    modulo: "transacao_relatorios",
    nome: "transacoesLista",
    descricao: "Transações on-line",
    categoria: "Vendas",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            groups: ["situacao"],
            columns: [
              { title: "Nº", value: "{number}", width: 7 },
              { title: "Data", value: "{createdAt|dataHora}", width: 16 },
              { title: "Documento", value: "{originDescription}", width: 24 },
              { title: "Forma de pagamento", value: "{paymentMethodName}", width: 22 },
              { title: "Valor", value: "{value|moeda}", width: 14, total: true },
            ],
          },
        },
      ],
    },
  },
];
export default reports;
