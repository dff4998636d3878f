import { computed, nextTick, ref, shallowRef, toRef } from "vue";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { ListReportRequestJson, ReportJson } from "#schema/report/report_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { tell } from "@/core/dialogs/useWork";
import { dashboardKeyOf } from "@/core/crud/reports";
import { loadFilterFields } from "@/core/filters/catalog";
import { useChosenFilter } from "./chosenFilter";
import { useLayoutChanges } from "./layoutChanges";
import { ReportService } from "./shared/ReportService";

/** Resolves to the data of the chosen layout. It shows its own failures and then resolves to the empty text. */
export type ReportDataProvider = (report: ReportJson) => unknown;

interface ReportBrowserOptions {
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

const asText = (data: unknown) => (typeof data === "string" ? data : data == null ? "" : JSON.stringify(data));

/** Names of the fields by which a source can be filtered. */
const fieldsOf = async (datasource: string): Promise<string[]> =>
  ((await loadFilterFields(datasource).catch(() => undefined))?.conditions ?? []).map(({ fieldName }) => fieldName);

/** So long figures count as today's: whoever comes back later sees them anew. */
const FRESH = 60_000;

const isDashboards = ({ type }: ReportBrowserOptions) => type === "dashboard";

function listRequest(options: ReportBrowserOptions): ListReportRequestJson {
  const { type, module = "", category } = options;
  return {
    filter: { limit: 100 },
    ...(type === "report" && { tipo: "REPORT" }),
    ...(isDashboards(options) && { tipo: "DASHBOARD" }),
    ...(module ? { modulo: isDashboards(options) ? dashboardKeyOf(module) : module } : { analytic: true }),
    ...(category && { categoria: category }),
  };
}

/** The list of reports, the open one, its data, and what is done to them. */
export function useReportBrowser(options: ReportBrowserOptions, service = new ReportService(), loadFields = fieldsOf) {
  const reports = ref<ReportJson[]>([]);
  const report = shallowRef<ReportJson>();
  const mode = ref<"reports" | "dashboards">("reports");
  /** Data of the open report: loaded here, or passed by the caller. */
  const data = ref("");
  const running = ref(0);
  const listing = useLoad();
  const { choose, filterOf, isUnknown, learn } = useChosenFilter(loadFields);
  const given = asText(options.reportData);

  /** Under name and filter: January's figures never stand under February. */
  const memory = new Map<string, { text: string; at: number }>();
  const keyOf = (entry: ReportJson) => JSON.stringify([entry.nome, filterOf(entry) ?? null]);

  function known(entry: ReportJson): string {
    const { text = "", at = 0 } = memory.get(keyOf(entry)) ?? {};
    return Date.now() - at < FRESH ? text : "";
  }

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
    const { name, reportMode, openDefault } = options;
    reports.value = (await service.listReports(listRequest(options))).reportList ?? [];
    mode.value = isDashboards(options) ? "dashboards" : "reports";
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
    // After a failure, an empty list would say that there are no reports.
    await listing.run(
      () => whileBusy(() => (options.viewId ? listView(options.viewId) : list())),
      () => undefined,
      { failed: "Os relatórios não foram carregados." },
    );
    if (!report.value || given) return;
    if (options.reportDataProvider) await provide(report.value);
    else if (options.autoFilter) await fetchData(report.value);
  }

  /** Data that arrive after another report was opened go to the memory of their own. */
  async function take(entry: ReportJson, load: () => Promise<unknown>): Promise<void> {
    const key = keyOf(entry);
    data.value = "";
    const text = asText(await whileBusy(load));
    if (text) memory.set(key, { text, at: Date.now() });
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
      const failed = "Não foi possível gerar o relatório. Tente novamente ou reduza o período selecionado.";
      tell("alert", "Erro ao gerar relatório", error, failed);
    }
  }

  /** The filter panel's button: the figures are fetched anew, even under the same filter. */
  async function applyFilter(values: FilterJson): Promise<void> {
    if (!report.value) return;
    choose(report.value, values);
    await fetchData(report.value);
  }

  let opened = 0;
  async function open(entry: ReportJson): Promise<void> {
    if (entry.id === report.value?.id) return;
    const own = ++opened;
    if (isUnknown(entry)) {
      await learn(entry);
      // Meanwhile another one was clicked.
      if (own !== opened) return;
    }
    show(entry);
    if (options.reportMode && options.reportDataProvider) return provide(entry);
    // The caller's own data are shown anew under the other layout.
    if (options.reportMode && given) return;
    data.value = "";
    const fresh = known(entry);
    if (fresh) {
      await nextTick();
      if (report.value === entry) data.value = fresh;
    }
    if (!options.reportMode) {
      try {
        await options.onOpen?.(entry.nome ?? "");
      } catch (error) {
        console.warn("Erro ao atualizar URL:", error);
      }
    }
    if (!fresh && (filterOf(entry) || options.autoFilter)) await fetchData(entry);
  }

  /** The data hold only what the layout named when they were fetched: another layout needs its own. */
  async function refresh(): Promise<void> {
    memory.clear();
    if (!options.reportMode && report.value?.datasource) await fetchData(report.value);
  }

  /** For the page that somebody returns to: meanwhile others have sold and paid. The old figures stand until the new ones are here. */
  async function renew(): Promise<void> {
    const entry = report.value;
    if (options.reportMode || !entry?.datasource || !data.value || known(entry)) return;
    const key = keyOf(entry);
    const load = () => service.getReportData(entry.datasource!, filterOf(entry), entry);
    // The page names the hour of its figures, so older ones deceive nobody.
    const text = await whileBusy(load).catch(() => "");
    if (!text) return;
    memory.set(key, { text, at: Date.now() });
    if (report.value?.id === entry.id && keyOf(entry) === key) data.value = text;
  }

  const changes = useLayoutChanges(service, { reports, report, data, open, refresh, whileBusy });

  return {
    reports,
    report,
    mode,
    /** What was chosen for reports of the open one's kind: pending bills say nothing about sales. */
    filter: computed(() => report.value && filterOf(report.value)),
    listFault: toRef(listing, "failure"),
    /** What the viewer draws. */
    shownData: computed(() => data.value || given),
    isBusy: computed(() => running.value > 0),
    start,
    open,
    applyFilter,
    fetchData,
    refresh,
    renew,
    ...changes,
  };
}
