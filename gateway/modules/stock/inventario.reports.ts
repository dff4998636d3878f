import type { Block } from "../../../src/modules/reports/shared/layout.ts";
import { sheetFoot, sheetHead } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const common = { modulo: "inventario_impressao", categoria: "Estoque" };
const product = [
  { title: "Código", value: "{codigo}", width: 9 },
  { title: "Produto", value: "{produtoNome}", width: 36 },
  { title: "Un.", value: "{un}", width: 5 },
  { title: "Quantidade", value: "{quantidade|quantidade}", width: 10 },
];
const layout = (content: Block[], landscape = false) => ({
  page: { size: "A4" as const, landscape },
  header: sheetHead,
  footer: sheetFoot,
  content,
});

const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "InventarioCusto",
    descricao: "Inventário de estoque",
    padrao: true,
    template: layout([
      {
        table: {
          rows: "itens",
          columns: [
            ...product,
            { title: "Custo unitário", value: "{precoCusto|preco}", width: 14 },
            { title: "Custo total", value: "{totalCusto|moeda}", width: 16, total: true },
          ],
        },
      },
    ]),
  },
  {
    ...common,
    nome: "InventarioPrecos",
    descricao: "Inventário a custo e a preços de venda",
    template: layout(
      [
        {
          table: {
            rows: "itens",
            columns: [
              ...product,
              { title: "Custo total", value: "{totalCusto|moeda}", width: 12, total: true },
              { title: "Atacado total", value: "{totalAtacado|moeda}", width: 12, total: true },
              { title: "Total à vista", value: "{total|moeda}", width: 12, total: true },
              { title: "Total a prazo", value: "{totalAprazo|moeda}", width: 12, total: true },
            ],
          },
        },
      ],
      true,
    ),
  },
];
export default reports;
