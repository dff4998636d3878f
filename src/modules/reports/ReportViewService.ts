/*
 * Stores named selections of reports and lists them with readable titles. Listing fetches the
 * views and the report catalogue side by side, and the titles it keeps from the catalogue are what
 * the grid column later shows. Creating and updating send the current record and then take over
 * what the server returns. These four operations log their failures and pass them on, while a
 * failed catalogue request is logged and replaced by an empty list.
 */
import { ReportService as reportCalls } from "#schema/report/report_calls.js";
import type { ReportJson } from "#schema/report/report_pb.js";
import { ReportViewService as calls } from "#schema/reportview/reportview_calls.js";
import type { ReportViewJson } from "#schema/reportview/reportview_pb.js";
import { BaseService, type DeleteResult, type ListParams } from "@/core/services/BaseService";
import { logged } from "@/core/services/errors";

/** Logs a failed call and throws it on; the screen shows it. */
const noted = <T>(what: string, work: () => Promise<T>): Promise<T> => logged(`Erro ao ${what}:`, work());

/** Named selections of reports, each opened by its link. */
export class ReportViewService extends BaseService<ReportViewJson> {
  /** Titles of reports by the names that a view stores. */
  private titles = new Map<string, string>();

  constructor() {
    super();
    this.filterModule = "reportview";
    this.findGridColumns = [
      { name: "name", caption: "Nome", width: 260 },
      { name: "description", caption: "Descrição", width: "*" },
      {
        name: "reports_names",
        caption: "Relatórios",
        width: "*",
        // Titles are looked up when the cell is computed, so the column can be set up before any
        // list has arrived. A name without a title is shown as it is stored.
        calculateCellValue: (view) =>
          view.reports_names?.map((name: string) => this.titles.get(name) ?? name).join(" · "),
      },
    ];
    this.findFilters = [
      { name: "main", label: "Consulta principal", type: "textbox", width: "300px", default: "" },
      { name: "category", label: "Categoria", type: "textbox", width: "200px", default: "" },
    ];
    this.setRecord();
  }

  override getModel(): ReportViewJson {
    return { id: null as unknown as string, name: "", description: "", reports_names: [] };
  }

  override async crudList({
    main,
    category,
    ids,
    conditions,
    orConditions,
    orderBy,
    limit,
    page,
  }: ListParams = {}): Promise<ReportViewJson[]> {
    // An empty main search is left out of the filter instead of being sent as an empty text. The
    // category travels beside the filter, not in it.
    const filter = { ...(main && { main }), conditions, orConditions, orderBy, limit, page };
    return noted("listar visões de relatórios", async () => {
      const request = { filter, ...(category ? { category } : {}), ...(ids && { ids }) } as Parameters<
        typeof this.call
      >[1];
      // The catalogue catches its own errors, so only a failed list of views can reject here.
      const [{ reportViewList }, reports] = await Promise.all([this.call(calls.list, request), this.getReportsList()]);
      // Replaced before the views are returned, so that the grid finds the titles of the same
      // load. A report without a description goes by its name.
      this.titles = new Map(reports.map(({ nome = "", descricao }) => [nome, descricao || nome]));
      return reportViewList ?? [];
    });
  }

  override async crudCreate(): Promise<{ record: ReportViewJson }> {
    return noted("criar visão de relatório", async () =>
      this.taken(await this.call(calls.create, { reportView: this.record })),
    );
  }

  override async crudUpdate(): Promise<{ record: ReportViewJson }> {
    const { id } = this.record;
    return noted("atualizar visão de relatório", async () =>
      this.taken(await this.call(calls.update, { id, reportView: this.record })),
    );
  }

  override async crudDelete(id = this.record.id): Promise<DeleteResult> {
    return noted("excluir visão de relatório", async () => {
      await this.call(calls.delete, { id });
      return true;
    });
  }

  /**
   * A reply without a view leaves the current record as it was, and the caller still gets a
   * record.
   */
  private taken({ reportView }: { reportView?: ReportViewJson }): { record: ReportViewJson } {
    if (reportView) this.setRecord(reportView);
    return { record: this.record };
  }

  async read(id: string): Promise<ReportViewJson | undefined> {
    return (await this.call(calls.get, { id })).reportView;
  }

  generateLink(id: string): string {
    // The id is encoded, so that characters such as "&" or "#" in it cannot end the parameter
    // early.
    return `${location.origin}/ui/reports?viewId=${encodeURIComponent(id)}`;
  }

  /** Every report that a view can hold; the form stays usable without them. */
  async getReportsList(): Promise<ReportJson[]> {
    try {
      return (await this.call(reportCalls.listReport, {})).reportList ?? [];
    } catch (error) {
      console.error("Erro ao buscar lista de relatórios:", error);
      return [];
    }
  }
}
