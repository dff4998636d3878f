import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const common = { modulo: "lote_relatorio", categoria: "Estoque", datasource: "batch" };
const columns = [
  { title: "Lote", value: "{batchNumber}", width: 14 },
  { title: "Fabricação", value: "{manufacturingDate|data}", width: 11 },
  { title: "Vencimento", value: "{expirationDate|data}", width: 11 },
  { title: "Quantidade", value: "{quantity|quantidade}", width: 11 },
];

const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "LotesVencimento",
    descricao: "Lotes por vencimento",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            columns: [
              { title: "Produto", value: "{productName}", width: 38 },
              ...columns,
              { title: "Local", value: "{stockName}", width: 15 },
            ],
          },
        },
      ],
    },
  },
  {
    ...common,
    nome: "LotesProduto",
    descricao: "Lotes por produto",
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            groups: ["productName"],
            columns: [
              ...columns,
              { title: "Local", value: "{stockName}", width: 18 },
              { title: "Fornecedor", value: "{supplierName}", width: 35 },
            ],
          },
        },
      ],
    },
  },
];
export default reports;
