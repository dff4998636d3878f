import { computed, nextTick, ref, shallowRef } from "vue";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { ListReportRequestJson, ReportJson } from "#schema/report/report_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { dashboardKeyOf } from "@/core/crud/reports";
import { loadFilterFields } from "@/core/filters/catalog";
import { ReportService } from "./shared/ReportService";
import type { ReportEmail } from "./shared/SendReportEmailDialog.vue";

/** Resolves to the data of the chosen layout. It shows its own failures and then resolves to the empty text. */
export type ReportDataProvider = (report: ReportJson) => unknown;

export interface ReportBrowserOptions {
  /** A report view: the list holds its reports. */
  viewId?: string;
  type?: string;
  /** Report key of a module. */
  module?: string;
  category?: string;
  /** `nome` of the report to open first. */
  name?: string;
  /** Opened by a print call. */
  reportMode?: boolean;
  /** Opens the module's default at once, as a print call does. */
  openDefault?: boolean;
  /** Fetches a report's data as soon as it opens. */
  autoFilter?: boolean;
  reportData?: unknown;
  reportDataProvider?: ReportDataProvider | null;
  /** Writes the open report into the address. */
  onOpen?: (nome: string) => unknown;
}

const textOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;
const asText = (data: unknown) => (typeof data === "string" ? data : data == null ? "" : JSON.stringify(data));

/** Names of the fields by which a source can be filtered. */
const fieldsOf = async (datasource: string): Promise<string[]> =>
  ((await loadFilterFields(datasource).catch(() => undefined))?.conditions ?? []).map(({ fieldName }) => fieldName);

/** The list of reports, the open one, its data, and what is done to them. */
export function useReportBrowser(options: ReportBrowserOptions, service = new ReportService(), loadFields = fieldsOf) {
  const reports = ref<ReportJson[]>([]);
  const report = shallowRef<ReportJson>();
  const mode = ref<"reports" | "dashboards">("reports");
  /** Of the open report: fetched, or resolved by the caller. */
  const data = ref("");
  const running = ref(0);
  const listFault = ref("");
  const filter = shallowRef<{ category: string; datasource: string; values: FilterJson }>();
  const given = asText(options.reportData);
  const isDashboard = options.type === "dashboard";

  /** Under name and filter: January's figures never stand under February. */
  const memory = new Map<string, string>();
  /** By source, the fields that it can be filtered by. */
  const sourceFields = new Map<string, Set<string>>();
  /** Reports of one category share what was chosen, as far as their own sources know it. */
  function filterOf({ categoria = "", datasource = "" }: ReportJson): FilterJson | undefined {
    if (!filter.value || filter.value.category !== categoria) return undefined;
    const { values } = filter.value;
    if (filter.value.datasource === datasource) return values;
    const fits = ({ fieldName = "" }: FilterConditionJson) => Boolean(sourceFields.get(datasource)?.has(fieldName));
    const [conditions, orConditions] = [values.conditions, values.orConditions].map((list) => list?.filter(fits) ?? []);
    return conditions!.length || orConditions!.length
      ? { ...(conditions!.length && { conditions }), ...(orConditions!.length && { orConditions }) }
      : undefined;
  }
  const isUnknown = ({ categoria = "", datasource = "" }: ReportJson): boolean =>
    filter.value?.category === categoria && filter.value.datasource !== datasource && !sourceFields.has(datasource);
  const keyOf = (entry: ReportJson) => JSON.stringify([entry.nome, filterOf(entry) ?? null]);

  /** Clicks that share one call get the same copy, which stands in the list once. */
  const addToList = (stored: ReportJson) =>
    void (reports.value = [...reports.value.filter(({ id }) => id !== stored.id), stored]);

  async function whileBusy<T>(work: () => Promise<T>): Promise<T> {
    running.value++;
    try {
      return await work();
    } finally {
      running.value--;
    }
  }

  async function listView(viewId: string): Promise<void> {
    const { ReportViewService } = await import("./ReportViewService");
    const view = await new ReportViewService().read(viewId);
    if (!view) return console.log("Visão de relatório não encontrada");
    const { reportList = [] } = await service.listReports({ filter: { limit: 1000 } });
    reports.value = reportList.filter(({ nome = "" }) => view.reports_names?.includes(nome));
    mode.value = "reports";
    // A link that was copied with a report open shows it again.
    const named = options.name && reports.value.find(({ nome }) => nome === options.name);
    if (named) show(named);
  }

  function show(entry: ReportJson): void {
    report.value = entry;
    mode.value = entry.tipo === "DASHBOARD" ? "dashboards" : "reports";
  }

  async function list(): Promise<void> {
    const { type, module = "", category, name, reportMode, openDefault } = options;
    const request: ListReportRequestJson = {
      filter: { limit: 100 },
      ...(type === "report" && { tipo: "REPORT" }),
      ...(isDashboard && { tipo: "DASHBOARD" }),
      ...(module ? { modulo: isDashboard ? dashboardKeyOf(module) : module } : { analytic: true }),
      ...(category && { categoria: category }),
    };
    reports.value = (await service.listReports(request)).reportList ?? [];
    mode.value = isDashboard ? "dashboards" : "reports";
    const [first] = reports.value;
    if (!first) return;
    const named = name && (reports.value.find(({ nome }) => nome === name) ?? first);
    if (named) mode.value = named.tipo === "DASHBOARD" ? "dashboards" : "reports";
    // A print call opens a layout at once; whoever browses chooses.
    report.value =
      named || (reportMode || openDefault ? (reports.value.find(({ padrao }) => padrao) ?? first) : undefined);
  }

  /** Lists the reports and opens the first, if there is one to open. */
  async function start(): Promise<void> {
    listFault.value = "";
    await whileBusy(async () => {
      try {
        await (options.viewId ? listView(options.viewId) : list());
      } catch (error) {
        if (options.viewId) console.error("Erro ao carregar visão de relatórios:", error);
        // An empty list would say that there are no reports.
        listFault.value = textOf(error, "Os relatórios não foram carregados.");
      }
    });
    if (!report.value || given) return;
    if (options.reportDataProvider) await provide(report.value);
    else if (options.autoFilter) await fetchData(report.value);
  }

  /** Data that arrive after another report was opened go to the memory of their own. */
  async function take(entry: ReportJson, load: () => Promise<unknown>): Promise<void> {
    const key = keyOf(entry);
    data.value = "";
    const text = asText(await whileBusy(load));
    if (text) memory.set(key, text);
    if (report.value?.id === entry.id && keyOf(entry) === key) data.value = text;
  }

  const provide = (entry: ReportJson) => take(entry, async () => options.reportDataProvider!(entry));

  async function fetchData(entry: ReportJson): Promise<void> {
    try {
      await take(entry, async () =>
        entry.datasource ? service.getReportData(entry.datasource, filterOf(entry), entry) : "",
      );
    } catch (error) {
      if (report.value?.id !== entry.id) return;
      const text = textOf(
        error,
        "Não foi possível gerar o relatório. Tente novamente ou reduza o período selecionado.",
      );
      void $alert({ title: "Erro ao gerar relatório", text, icon: "error" });
    }
  }

  /** The filter panel's button: the figures are fetched anew, even under the same filter. */
  async function applyFilter(values: FilterJson): Promise<void> {
    if (!report.value) return;
    const { categoria: category = "", datasource = "" } = report.value;
    filter.value = { category, datasource, values };
    await fetchData(report.value);
  }

  let opened = 0;
  async function open(entry: ReportJson): Promise<void> {
    if (entry.id === report.value?.id) return;
    const own = ++opened;
    if (isUnknown(entry)) {
      const { datasource = "" } = entry;
      sourceFields.set(datasource, new Set(datasource ? await loadFields(datasource) : []));
      // Meanwhile another one was clicked.
      if (own !== opened) return;
    }
    show(entry);
    if (options.reportMode && options.reportDataProvider) return provide(entry);
    // The caller's own data are shown anew under the other layout.
    if (options.reportMode && given) return;
    data.value = "";
    const known = memory.get(keyOf(entry));
    if (known) {
      await nextTick();
      if (report.value === entry) data.value = known;
    }
    if (!options.reportMode) {
      try {
        await options.onOpen?.(entry.nome ?? "");
      } catch (error) {
        console.warn("Erro ao atualizar URL:", error);
      }
    }
    if (!known && (filterOf(entry) || options.autoFilter)) await fetchData(entry);
  }

  /** The data hold only what the layout named when they were fetched: another layout needs its own. */
  async function refresh(): Promise<void> {
    memory.clear();
    if (!options.reportMode && report.value?.datasource) await fetchData(report.value);
  }

  /** What the designer hands back. A model of the system stays as it is, and its copy is the one that goes on. */
  async function saveLayout(designed: ReportJson): Promise<boolean> {
    const current = report.value;
    if (!current?.id) return false;
    const isModel = designed.padraoSistema === true;
    const descricao =
      isModel && designed.descricao === current.descricao ? `${designed.descricao} (cópia)` : designed.descricao;
    try {
      const stored = await whileBusy(() =>
        service.saveLayout(current.id!, { ...designed, descricao, ...(isModel && { padrao: false }) }),
      );
      if (isModel) {
        addToList(stored);
        // The next save must start from the copy, or it would make one more without the earlier changes.
        if (report.value?.id === current.id) report.value = stored;
        $showMessage({
          title: "Salvando relatório",
          type: "success",
          message: `O modelo do sistema não muda: salvo como "${stored.descricao}" (nome ${stored.nome}).`,
        });
      } else replace(stored);
      void refresh();
      return true;
    } catch (error) {
      void $alert({ title: "Salvando relatório", text: textOf(error, "Erro desconhecido"), icon: "error" });
      return false;
    }
  }

  function replace(stored: ReportJson) {
    reports.value = reports.value.map((entry) => (entry.id === stored.id ? { ...entry, ...stored } : entry));
    if (report.value?.id === stored.id) report.value = { ...report.value, ...stored };
  }

  async function remove(entry: ReportJson, text = entry.descricao || entry.nome || ""): Promise<void> {
    try {
      await whileBusy(() => service.deleteReport(entry.id!));
      reports.value = reports.value.filter(({ id }) => id !== entry.id);
      if (report.value?.id === entry.id) [report.value, data.value] = [reports.value[0], ""];
      $showMessage({
        title: "Relatório excluído",
        type: "success",
        message: `O relatório "${text}" foi excluído com sucesso.`,
      });
    } catch (error) {
      const message = textOf(error, "Erro desconhecido ao excluir o relatório.");
      $showMessage({ title: "Erro ao excluir relatório", type: "error", message });
    }
  }

  async function duplicate(entry: ReportJson, nome: string, descricao: string): Promise<boolean> {
    if (!nome.trim() || !descricao.trim()) {
      void $alert({ title: "Duplicar", text: "Informe o nome e a descrição da cópia.", icon: "warning" });
      return false;
    }
    try {
      const copy = { ...entry, nome: nome.trim(), descricao: descricao.trim(), padraoSistema: false, padrao: false };
      const stored = await whileBusy(() => service.createReport(copy));
      if (!stored) return false;
      addToList(stored);
      $showMessage({
        title: "Relatório duplicado",
        type: "success",
        message: `A cópia "${stored.descricao}" foi criada e já está aberta.`,
      });
      void open(stored);
      return true;
    } catch (error) {
      const text = textOf(error, "Erro desconhecido ao duplicar o relatório.");
      void $alert({ title: "Não foi possível duplicar", text, icon: "error" });
      return false;
    }
  }

  async function setDefault(chosen: ReportJson): Promise<void> {
    try {
      await whileBusy(() => service.setDefaultReport(chosen.id!, chosen.modulo ?? ""));
      const marked = (entry: ReportJson) =>
        entry.modulo === chosen.modulo
          ? { ...entry, padrao: entry.id === chosen.id || entry.nome === chosen.nome }
          : entry;
      reports.value = reports.value.map(marked);
      if (report.value) report.value = marked(report.value);
      $showMessage({
        title: "Relatório padrão",
        type: "success",
        message: `O relatório "${chosen.descricao}" foi definido como padrão.`,
        time: 5000,
      });
    } catch (error) {
      const message = textOf(error, "Erro desconhecido ao definir o relatório padrão.");
      $showMessage({ title: "Erro ao definir padrão", type: "error", message });
    }
  }

  async function sendByEmail(mail: ReportEmail & { data: string }): Promise<boolean> {
    try {
      await whileBusy(() => service.sendByEmail({ ...mail, reportName: report.value?.nome ?? "" }));
      $showMessage({
        title: "Email enviado",
        type: "success",
        message: `O relatório foi enviado para ${mail.email} com sucesso.`,
      });
      return true;
    } catch (error) {
      const message = textOf(error, "Erro desconhecido ao enviar o email.");
      $showMessage({ title: "Erro ao enviar email", type: "error", message });
      return false;
    }
  }

  return {
    reports,
    report,
    mode,
    /** What was chosen for reports of the open one's kind: pending bills say nothing about sales. */
    filter: computed(() => report.value && filterOf(report.value)),
    listFault,
    /** What the viewer draws. */
    shownData: computed(() => data.value || given),
    isBusy: computed(() => running.value > 0),
    start,
    open,
    applyFilter,
    fetchData,
    saveLayout,
    replace,
    refresh,
    remove,
    duplicate,
    setDefault,
    sendByEmail,
  };
}
