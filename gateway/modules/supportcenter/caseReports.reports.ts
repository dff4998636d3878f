/*
 * Offers each entry of `caseReports` as a report definition with one shared table layout. An
 * entry's key becomes both name and data source, its title the description.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";
import { caseReports } from "./caseFigures.ts";

/**
 * The first entry is the default, so the order in `caseReports` matters. Only counts get a total;
 * summed averages would mean nothing.
 */
const reports: ReportDefinition[] = Object.entries(caseReports).map(([nome, { title }], index) => ({
  modulo: "supportcenter_relatorios",
  categoria: "Atendimento",
  datasource: nome,
  nome,
  descricao: title,
  padrao: index === 0,
  template: listLayout([
    { title: "Nome", value: "{name}", width: 30 },
    { title: "Atendimentos", value: "{cases|numero:0}", width: 14, total: true },
    { title: "Resolvidos", value: "{resolved|numero:0}", width: 12, total: true },
    { title: "Primeira resposta", value: "{firstResponse}", width: 16 },
    { title: "Até resolver", value: "{resolution}", width: 14 },
    { title: "Nota", value: "{csatAverage|numero:1}", width: 8 },
    { title: "Avaliações", value: "{csatCount|numero:0}", width: 12, total: true },
  ]),
}));
export default reports;
