import { ReportService } from "#schema/report/report_calls.js";
import { type Component, computed, defineAsyncComponent, ref, watch } from "vue";
import { guestsOf } from "@/core/guests";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import type { CrudService } from "./service";

/** The place where a module adds the view that opens a register's reports. It gets `type` and `module`. */
const REPORT_PLACE = "crud:reports";

function findReportView(): Component | undefined {
  const guest = guestsOf(REPORT_PLACE)[0];
  return guest && defineAsyncComponent(guest.component);
}

/** The report key of a register; empty when it has no reports. */
const reportKeyOf = (service: CrudService): string => service.getReportConfig?.()[0]?.grpcReportCategory ?? "";

export const dashboardKeyOf = (reportKey: string): string =>
  reportKey.replace(/_(relatorios?|reports?)$/, "_dashboard");

const answers = new Map<string, Promise<boolean>>();

async function ask(modulo: string): Promise<boolean> {
  try {
    const { reportList = [] } = await new ServiceTransport().call(ReportService.listReport, {
      tipo: "DASHBOARD",
      modulo,
      filter: { limit: 1 },
    });
    return reportList.length > 0;
  } catch {
    // The check failed: offer the tab, which may turn out empty, rather than hide it.
    return true;
  }
}

/** Whether a register offers a dashboard. Each report key is asked for once. */
function hasDashboard(reportKey: string): Promise<boolean> {
  if (!reportKey) return Promise.resolve(false);
  const key = dashboardKeyOf(reportKey);
  if (!answers.has(key)) answers.set(key, ask(key));
  return answers.get(key)!;
}

/** The reports and the dashboard of a register, as far as a module shows them. */
export function useReports(schema: () => CrudService) {
  const view = findReportView();
  const reportKey = computed(() => (view ? reportKeyOf(schema()) : ""));
  const isDashboardOffered = ref(false);
  watch(reportKey, async (key) => (isDashboardOffered.value = await hasDashboard(key)), { immediate: true });
  return { reportView: view, reportKey, isDashboardOffered };
}
