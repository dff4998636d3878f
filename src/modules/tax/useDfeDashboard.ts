/*
 * Loads the DF-e dashboard for a month or a free period and holds its figures as reactive state.
 * `load` checks the filter, turns it into a first and a last day, and asks the service. The answer
 * is spread over one ref for each block of figures, together with the name of the period it
 * belongs to. Changing the filter loads nothing by itself: `load` has to be called.
 */
import { reactive, ref, shallowRef, toRef } from "vue";
import { DashboardDfeService as calls } from "#schema/dfe/dashboard_calls.js";
import type {
  DashboardCfopJson,
  DashboardFinalidadeJson,
  DashboardImpostoJson,
  DashboardKpisJson,
  DashboardMesJson,
  DashboardResponseJson,
  DashboardResumoJson,
} from "#schema/dfe/dashboard_pb.js";
import { useLastMonths } from "@/core/dashboard/months";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useDaily } from "@/core/filters/useToday";
import { dayText } from "@/core/money/days";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { BaseService } from "@/core/services/BaseService";
import { monthRange } from "./dashboard";

/**
 * A class of its own, so that `useDfeDashboard` can be given another object with the same method.
 */
export class DashboardDfeService extends BaseService {
  getDashboardSummary(inicio: string, fim: string): Promise<DashboardResponseJson | undefined> {
    return this.call(calls.getDashboardSummary, { inicio, fim });
  }
}

/**
 * The summary by purpose is also read under its snake_case name; `show` takes whichever of the two
 * is there.
 */
interface Answer extends DashboardResponseJson {
  resumo_por_finalidade?: unknown;
}

const TITLE = "Filtro do dashboard";
const warn = (message: string) => $showMessage({ title: TITLE, type: "warning", message, time: 3000 });

/** A slow answer is no failure: whoever still wants the figures asks again. */
function tellFailure(failure: unknown): void {
  console.error("Erro ao carregar dados do dashboard DFe:", failure);
  const text = getErrorMessage(failure);
  // Silent for the user: a missing answer is known by its code or, failing that, by the words of
  // the message. The console has it in either case.
  if (hasErrorCode(failure, "NO_RESPONSE") || /timeout|demorou mais/i.test(text)) return;
  // The server's own words go first, then the general text of the error, then a fixed sentence, so
  // the dialog is not left empty.
  const message =
    (failure as { body?: { error?: string } }).body?.error || text || "Erro ao carregar dados do dashboard.";
  $showMessage({ title: "Dashboard DF-e", type: "error", message, time: 5000 });
}

/** The figures of the chosen month or period. Those of another one stay only under its own name. */
export function useDfeDashboard(service: Pick<DashboardDfeService, "getDashboardSummary"> = new DashboardDfeService()) {
  const months = useLastMonths();
  // Both ways of choosing keep their values side by side, so switching `mode` back finds the
  // former choice. The month is the first seven characters of a day: 2025-03-14 gives 2025-03.
  const filter = reactive({
    mode: "month" as "month" | "period",
    month: useDaily((day) => day.slice(0, 7)),
    start: "",
    end: "",
  });
  const loading = useLoad();
  /** The period of the figures that are shown. */
  const shown = ref("");
  // The figures are replaced whole and not changed in place: a shallow ref does not notice a
  // change inside its value.
  const kpis = shallowRef<DashboardKpisJson>({});
  const resumos = shallowRef<DashboardResumoJson[]>([]);
  const statusMensal = shallowRef<DashboardMesJson[]>([]);
  const impostos = shallowRef<DashboardImpostoJson[]>([]);
  const cfops = shallowRef<DashboardCfopJson[]>([]);
  const finalidades = shallowRef<DashboardFinalidadeJson[]>([]);
  function show(answer: Answer, period: string) {
    if (answer.kpis) kpis.value = answer.kpis;
    if (answer.resumos) resumos.value = answer.resumos;
    statusMensal.value = answer.statusMensal ?? [];
    impostos.value = answer.impostos ?? [];
    cfops.value = answer.cfops ?? [];
    const purposes = answer.resumoPorFinalidade ?? answer.resumo_por_finalidade;
    // The second spelling has no known type, so anything but an array counts as no figures.
    finalidades.value = Array.isArray(purposes) ? (purposes as DashboardFinalidadeJson[]) : [];
    shown.value = period;
  }

  async function load(): Promise<void> {
    const isMonth = filter.mode === "month";
    if (isMonth && !filter.month) return void warn("Selecione um mês/ano para carregar o dashboard.");
    // A half-filled period stops at the next check, before the server is asked.
    const { inicio, fim } = isMonth ? monthRange(filter.month) : { inicio: filter.start, fim: filter.end };
    if (!inicio || !fim) return void warn("Selecione as datas de início e fim do período.");
    // The name is made before the call. The user may change the filter while the answer is on its
    // way, and the figures must carry the period that was asked for. A month that is not in the
    // list goes by its raw value.
    const period = isMonth
      ? (months.value.find(({ value }) => value === filter.month)?.text ?? filter.month)
      : `${dayText(inicio)} a ${dayText(fim)}`;
    await loading.run(
      () => service.getDashboardSummary(inicio, fim),
      (answer) => answer && show(answer, period),
      { lost: tellFailure },
    );
  }

  // A ref tied to the loader's property; a plain copy would keep the value of this moment.
  const isLoading = toRef(loading, "isBusy");
  return { months, filter, isLoading, shown, kpis, resumos, statusMensal, impostos, cfops, finalidades, load };
}
