import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "salestarget_relatorios",
    categoria: "Vendas",
    datasource: "metasDeVendas",
    nome: "MetasDeVendas",
    descricao: "Metas de vendas",
    padrao: true,
    template: listLayout([
      { title: "Meta", value: "{name}", width: 28 },
      { title: "Time", value: "{teamName}", width: 16 },
      { title: "Início", value: "{startDate|data}", width: 10 },
      { title: "Fim", value: "{endDate|data}", width: 10 },
      { title: "Situação", value: "{situacao}", width: 10 },
      { title: "Alvo", value: "{alvo|moeda}", width: 12 },
      { title: "Vendido", value: "{realizado|moeda}", width: 12 },
      { title: "Progresso", value: "{percentual}", width: 9, align: "right" },
    ]),
  },
];
export default reports;
