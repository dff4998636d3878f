import { computed } from "vue";
import { useDashboard } from "@/core/dashboard/useDashboard";
import type { MessageRow, MessageService } from "@/modules/messages/shared/MessageService";

/** More messages than these take no part in the figures. */
export const MOST_MESSAGES = 1000;

/** The messages of the chosen period and their figures. */
export function useMessageDashboard(service: Pick<MessageService, "listForDashboard" | "computeDashboardMetrics">) {
  const read = async (range: { from: string; to: string }) =>
    (await service.listForDashboard({ ...range, limit: MOST_MESSAGES })) ?? [];
  const { data: rows, ...dashboard } = useDashboard<MessageRow[]>(read, []);
  const metrics = computed(() => service.computeDashboardMetrics(rows.value));
  return { ...dashboard, rows, metrics };
}
