/*
 * Defines the printed list of counters with name, prefix and last number, as the default layout of
 * its module. Its rows come from the "sequencial" data source, and the number is printed through
 * the "numero:0" format.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "sequencial_relatorios",
    categoria: "Cadastros",
    datasource: "sequencial",
    nome: "SequenciaisLista",
    descricao: "Sequenciais",
    padrao: true,
    template: listLayout([
      { title: "Nome", value: "{name}" },
      { title: "Prefixo", value: "{prefix}" },
      { title: "Último número", value: "{currentSequence|numero:0}" },
    ]),
  },
];
export default reports;
