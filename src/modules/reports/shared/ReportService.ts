import { ReportService as calls } from "#schema/report/report_calls.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type {
  EditLayoutWithAiRequestJson,
  EditLayoutWithAiResponseJson,
  GenerateReportRequestJson,
  GenerateReportResponseJson,
  ListReportRequestJson,
  ListReportResponseJson,
  ReportJson,
  ReportOrgJson,
  SendByEmailRequestJson,
} from "#schema/report/report_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { hasErrorCode, isRefusal } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { digest } from "@/core/services/unanswered";

/** Long lists take their time to be gathered, and to become a file. */
const PATIENCE = 120_000;

/** The layouts of everything that is printed. */
export class ReportService extends BaseService<ReportJson> {
  private readonly once = new OnceKeys();
  /** When colleagues have changed a layout, as far as the user was told. */
  private readonly told = new Map<string, ReportJson["fields"]>();

  /** The layouts of a module and kind. A name is in use once in a company. */
  listReports(request: ListReportRequestJson): Promise<ListReportResponseJson> {
    return this.call(calls.listReport, request);
  }

  async getReport(idOrName: string): Promise<ReportJson | undefined> {
    return (await this.call(calls.getReport, { id: idOrName })).report;
  }

  async createReport({ id: _id, fields: _fields, ...report }: ReportJson): Promise<ReportJson | undefined> {
    const once = this.once.of("create", report.nome, report.descricao);
    return (await this.call(calls.createReport, { report }, { once })).report;
  }

  /** One that is gone already, by a colleague or a call whose answer was lost, is deleted all the same. */
  async deleteReport(id: string): Promise<void> {
    try {
      await this.call(calls.deleteReport, { id });
    } catch (failure) {
      if (!hasErrorCode(failure, "NOT_FOUND")) throw failure;
    }
  }

  /**
   * Stores a layout. One of the system's own stays as it is: the answer is the company's copy. Who was told that a colleague has
   * changed the same, and saves again, keeps his own.
   */
  async saveLayout(id: string, layout: ReportJson): Promise<ReportJson> {
    const told = this.told.get(id);
    const hasRead = (told?.updatedAt ?? "") <= (layout.fields?.updatedAt ?? "");
    const report = { ...layout, fields: hasRead ? layout.fields : told };
    const once = this.once.of("layout", id, report.template);
    try {
      return (await this.call(calls.updateReport, { id, report }, { once })).report!;
    } catch (failure) {
      if (isRefusal(failure, "CHANGED_MEANWHILE")) this.told.set(id, (await this.getReport(id))?.fields);
      throw failure;
    }
  }

  async setDefaultReport(id: string, modulo: string): Promise<void> {
    await this.call(calls.setDefaultReport, { id, module: modulo });
  }

  async sendByEmail(request: SendByEmailRequestJson): Promise<void> {
    const { email, subject, message, fileName, format, reportName, data = "" } = request;
    const once = this.once.ofMessage(email, subject, message, fileName, format, reportName, digest(data));
    await this.call(calls.sendByEmail, request, { timeout: PATIENCE, once });
  }

  editLayoutWithAi(request: EditLayoutWithAiRequestJson): Promise<EditLayoutWithAiResponseJson> {
    return this.call(calls.editLayoutWithAi, request, { timeout: PATIENCE });
  }

  /** Makes a file of a layout and its data on the server. */
  generate(request: GenerateReportRequestJson): Promise<GenerateReportResponseJson> {
    return this.call(calls.generateReport, request, { timeout: PATIENCE });
  }

  /** The data of a report under a filter, as JSON text for the viewer. */
  async getReportData(
    datasource: string,
    filter: FilterJson | undefined,
    report: ReportJson,
    sample = false,
  ): Promise<string> {
    const request = { datasource, reportName: report.nome, ...(filter && { filter }), ...(sample && { sample }) };
    const { reportData } = await this.call(calls.getReportData, request, { timeout: PATIENCE });
    if (!reportData?.data) return "";
    const { data, ...about } = reportData;
    // The page names the hour of its figures, not that at which it is looked at.
    const head = { ...about, emitidoEm: new Date().toISOString() };
    return `${JSON.stringify(head).slice(0, -1)},"data":${data}}`;
  }

  /** The company as it stands at the head of a print whose data do not bring it. */
  async getHead(): Promise<ReportOrgJson> {
    return (await this.call(calls.getReportData, {})).reportData?.org ?? {};
  }
}
