import { ReportPlanService as calls } from "#schema/reportplan/reportplan_calls.js";
import type {
  EnviaReportPlanResponseJson,
  RelatorioDisponivelJson,
  ReportPlanJson,
  SimulaReportPlanResponseJson,
} from "#schema/reportplan/reportplan_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { today } from "@/core/money/days";
import type { ListParams } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";
import { scheduleText } from "../shared/schedule";
import { channelsLabel, lastSendLabel, reportLabel } from "./planCells";

/** A send to hundreds of customers goes on for a while. */
const PATIENCE = 5 * 60_000;

/** Plans that send customers a report about themselves. */
export class ReportPlanService extends BaseCrudService<ReportPlanJson> {
  private readonly once = new OnceKeys();
  /** What plans may send; the list and the form name reports by it. */
  reports: RelatorioDisponivelJson[] = [];

  constructor() {
    super({
      calls: {
        list: calls.listReportPlan,
        get: calls.getReportPlan,
        create: calls.createReportPlan,
        update: calls.updateReportPlan,
        delete: calls.deleteReportPlan,
      },
      entityKey: "reportPlan",
      filterModule: "reportplan",
      findGridColumns: [
        { name: "name", caption: "Plano", width: 240 },
        { name: "situacao", caption: "Situação", width: 100, cellTemplate: "custom-column-situacao" },
        {
          name: "relatorio",
          caption: "Relatório",
          width: 200,
          calculateCellValue: (plan) => reportLabel(plan, this.reports),
        },
        { name: "agenda", caption: "Agenda", width: "*", allowSorting: false, calculateCellValue: scheduleText },
        { name: "canais", caption: "Canais", width: 140, allowSorting: false, calculateCellValue: channelsLabel },
        { name: "ultimoEnvio", caption: "Último envio", width: 160, calculateCellValue: lastSendLabel },
      ],
      findFilters: [{ name: "main", label: "Buscar plano", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): ReportPlanJson {
    return {
      name: "",
      situacao: "SITUACAO_ATIVO",
      relatorio: "",
      periodicidade: "PERIODICIDADE_MENSAL",
      hora: 8,
      diaDaSemana: 1,
      diaDoMes: 1,
      canais: ["CANAL_EMAIL"],
      filtro: {},
    };
  }

  /** The reports come first, so that the rows show their names at once; without them they show the keys. */
  override async crudList(params?: ListParams): Promise<ReportPlanJson[]> {
    if (!this.reports.length) this.reports = await this.relatorios().catch(() => []);
    return super.crudList(params);
  }

  /** The reports that plans may send. */
  async relatorios(): Promise<RelatorioDisponivelJson[]> {
    return (await this.call(calls.relatorios, {})).relatorios ?? [];
  }

  simula(reportPlan: ReportPlanJson): Promise<SimulaReportPlanResponseJson> {
    return this.call(calls.simulaReportPlan, { reportPlan }, { timeout: PATIENCE });
  }

  /** Sends the last closed period; one that went out already only with `forcar`. */
  envia(id: string, forcar: boolean): Promise<EnviaReportPlanResponseJson> {
    // Idempotency key: who gets no answer and tries again sees what was sent, and isn't asked whether to send it twice.
    const once = this.once.of(forcar ? "again" : "now", id, today());
    return this.call(calls.enviaReportPlan, { id, forcar }, { timeout: PATIENCE, skipDedup: true, once });
  }
}
