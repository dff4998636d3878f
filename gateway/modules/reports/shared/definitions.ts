/** Layouts of the system, which each area lists in a file `*.reports.ts`. */
import type { ReportJson } from "#schema/report/report_pb.js";
import { collect } from "../../../core/collect.ts";
import type { Layout } from "../../../../src/modules/reports/shared/layout.ts";

export interface ReportDefinition {
  /** Report key of the module that uses the layout. */
  modulo: string;
  /** Name, unique in the whole system. */
  nome: string;
  descricao: string;
  tipo?: "REPORT" | "DASHBOARD";
  categoria?: string;
  /** Key of a filter catalog or data source; missing: the module passes the data. */
  datasource?: string;
  /** Default layout of the module. */
  padrao?: boolean;
  /** Layout of blocks, or an HTML page with placeholders. */
  template: Layout | string;
}

const PREFIX = "sistema.";

const found = (await collect("reports")) as { default: ReportDefinition[] }[];

const toReport = ({ template, tipo = "REPORT", ...definition }: ReportDefinition): ReportJson => ({
  id: PREFIX + definition.nome,
  categoria: "",
  datasource: "",
  padrao: false,
  ...definition,
  tipo,
  padraoSistema: true,
  framework: typeof template === "string" ? "FRAMEWORK_TYPE_HTML" : "FRAMEWORK_TYPE_BLOCKS",
  template: typeof template === "string" ? template : JSON.stringify(template, null, 2),
});

export const systemReports: readonly ReportJson[] = found.flatMap((file) => file.default).map(toReport);

const names = new Set<string>();
for (const { nome = "" } of systemReports) {
  if (names.has(nome)) throw new Error(`Two reports are called "${nome}".`);
  names.add(nome);
}
