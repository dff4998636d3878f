import { reactive, ref, shallowRef } from "vue";
import type { MessageRow, MessageService } from "@/modules/messages/shared/MessageService";
import { type CustomRange, type PeriodId, rangeOf } from "./dashboard";

/** More messages than these take no part in the figures. */
export const MOST_MESSAGES = 1000;

/** The messages of the chosen period and their figures. */
export function useMessageDashboard(service: Pick<MessageService, "listForDashboard" | "computeDashboardMetrics">) {
  const period = ref<PeriodId>("30d");
  const custom = reactive<CustomRange>({ from: null, to: null });
  const isLoading = ref(false);
  const hasFailed = ref(false);
  const rows = shallowRef<MessageRow[]>([]);
  const metrics = shallowRef(service.computeDashboardMetrics([]));
  let lastLoad = 0;

  function take(list: MessageRow[]) {
    rows.value = list;
    metrics.value = service.computeDashboardMetrics(list);
  }

  async function load(): Promise<void> {
    const current = ++lastLoad;
    isLoading.value = true;
    hasFailed.value = false;
    let answer: MessageRow[] = [];
    try {
      answer = (await service.listForDashboard({ ...rangeOf(period.value, custom), limit: MOST_MESSAGES })) ?? [];
    } catch (error) {
      console.error("Erro ao carregar dashboard de mensagens:", error);
      if (current === lastLoad) hasFailed.value = true;
    }
    // The figures of a period that is no longer chosen must not stand under another one's name.
    if (current !== lastLoad) return;
    take(answer);
    isLoading.value = false;
  }

  /** A period of the user's own waits for its dates. */
  function choose(next: PeriodId) {
    period.value = next;
    if (next !== "custom") void load();
  }

  return { period, custom, isLoading, hasFailed, rows, metrics, load, choose };
}
