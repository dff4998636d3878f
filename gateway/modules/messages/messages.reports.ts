/*
 * Defines one report, a table of sent messages drawn from the "message" data source. listLayout
 * turns the column list into the template; each value names a field in braces, and createdAt also
 * carries a format after the bar.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "message_relatorios",
    categoria: "Comunicação",
    datasource: "message",
    nome: "MensagensEnviadas",
    descricao: "Mensagens enviadas",
    padrao: true,
    template: listLayout([
      { title: "Data", value: "{createdAt|dataHora}", width: 16 },
      { title: "Canal", value: "{channel}", width: 12 },
      { title: "Para", value: "{participantIds}", width: 28 },
      { title: "Assunto", value: "{title}", width: 30 },
      { title: "Situação", value: "{status}", width: 14 },
    ]),
  },
];
export default reports;
