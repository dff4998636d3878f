/*
 * Declares the printed list of sales goals: the layout takes its values by name from the rows of
 * the source `metasDeVendas`, so a field renamed there has to be renamed here too.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Target and result arrive as finished text, since a goal may count money or sales.
 */
const reports: ReportDefinition[] = [
  {
    modulo: "salestarget_relatorios",
    categoria: "Vendas",
    datasource: "metasDeVendas",
    nome: "MetasDeVendas",
    descricao: "Metas de vendas",
    padrao: true,
    template: listLayout([
      { title: "Meta", value: "{name}", width: 20 },
      { title: "Time", value: "{teamName}", width: 13 },
      { title: "Início", value: "{startDate|data}", width: 12 },
      { title: "Fim", value: "{endDate|data}", width: 12 },
      { title: "Situação", value: "{situacao}", width: 11 },
      { title: "Alvo", value: "{alvoTexto}", width: 13, align: "right" },
      { title: "Vendido", value: "{realizadoTexto}", width: 13, align: "right" },
      { title: "Progresso", value: "{percentual}", width: 12, align: "right" },
    ]),
  },
];
export default reports;
