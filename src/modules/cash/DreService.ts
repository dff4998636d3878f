/*
 * Asks one financial report call for the income statement in three shapes: figures, ready HTML,
 * and the entries behind one account. All three go through `ask`, which builds the same filter
 * from the same arguments. Entries therefore match the figures only if the caller passes the
 * arguments the figures were made with.
 */
import { FinancialService as calls } from "#schema/financial/financial_calls.js";
import type {
  DreEmpresaJson,
  DreEntryJson,
  DreJson,
  ReportRequestJson,
  ReportResponseJson,
} from "#schema/financial/financial_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { BaseService } from "@/core/services/BaseService";

export interface DreArguments {
  /** Days, "2026-12-31". */
  inicio: string;
  /**
   * The last day belongs to the period, as the condition is LTE.
   */
  fim: string;
  regime?: string;
  tipoMoeda?: string;
  centroCustoId?: string;
  metaLucro?: number;
  orgIds?: string[];
}

/**
 * The order matters: the first entry is what a statement without a regime uses.
 */
export const regimes = [
  { value: "COMPETENCIA", text: "Competência" },
  { value: "CAIXA", text: "Caixa" },
];

function statementConditions({ inicio, fim, regime, tipoMoeda, centroCustoId }: DreArguments): FilterConditionJson[] {
  // `||` lets an empty choice fall back like a missing one, to COMPETENCIA and BRL. The cost
  // centre has no default, so its condition is left out when none is chosen.
  return [
    { fieldName: "periodo", operator: "GTE", value: inicio },
    { fieldName: "periodo", operator: "LTE", value: fim },
    { fieldName: "regime", operator: "EQUALS", value: regime || regimes[0].value },
    { fieldName: "tipoMoeda", operator: "EQUALS", value: tipoMoeda || "BRL" },
    ...(centroCustoId ? [{ fieldName: "centroCustoId", operator: "EQUALS" as const, value: centroCustoId }] : []),
  ];
}

export class DreService extends BaseService {
  moduleBasePath = "financial";
  permissao = "financeiro.dre";

  /**
   * `more` is spread last, so a key in it replaces the one set here.
   */
  private ask(given: DreArguments, more: ReportRequestJson = {}): Promise<ReportResponseJson> {
    return this.call(
      calls.report,
      {
        filter: { conditions: statementConditions(given) },
        reportType: "REPORT_TYPE_DRE",
        orgIds: given.orgIds ?? [],
        ...more,
      },
      { timeout: 60_000 },
    );
  }

  async gerar(given: DreArguments): Promise<DreJson & { empresas: DreEmpresaJson[] }> {
    const { dre, empresas = [] } = await this.ask(given, { metaLucro: given.metaLucro ?? 0 });
    // Without a statement in the answer, callers still get empty `items` and `warnings` to loop
    // over.
    return { ...(dre ?? { items: [], warnings: [] }), empresas };
  }

  async relatorioHtml(given: DreArguments): Promise<string> {
    return (await this.ask(given)).response?.htmlContent ?? "";
  }

  async lancamentos(chartOfAccountId: string, given: DreArguments): Promise<DreEntryJson[]> {
    return (await this.ask(given, { chartOfAccountId })).entries ?? [];
  }

  getReportConfig = () => [{ grpcReportCategory: "financial_relatorio" }];
}
