import { computed, reactive, ref, shallowRef, watch } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { useToday } from "@/core/filters/useToday";
import { onReturn } from "@/core/pages/onReturn";
import { type CustomRange, type PeriodId, type Range, rangeOf } from "./periods";

/**
 * The data of a dashboard for the chosen period; `<DashboardFrame :dashboard>` shows its state. Only the latest call
 * counts, however late the earlier ones are answered. After a failure the data are `empty`: figures of another period
 * must not stand under this one's name. A dashboard that keeps them catches the failure in `read`. While a failed load is
 * tried again, it still counts as failed.
 */
export function useDashboard<Data>(read: (range: Range) => Promise<Data>, empty: Data, first: PeriodId = "30d") {
  const period = ref<PeriodId>(first);
  const custom = reactive<CustomRange>({ from: null, to: null });
  const reading = useLoad();
  const hasFailed = ref(false);
  const data = shallowRef(empty);
  let isOpen = false;
  /** The period of the shown figures; a custom one counts once both of its days are set. */
  let applied: [PeriodId, CustomRange?] = [first];

  async function load(): Promise<void> {
    const { from, to } = custom;
    if (period.value !== "custom") applied = [period.value];
    else if (from && to) applied = ["custom", { from, to }];
    isOpen = true;
    const take = (answer: Data, failed = false) => {
      data.value = answer;
      hasFailed.value = failed;
    };
    const lost = (error: unknown) => {
      console.error("Erro ao buscar dados do dashboard:", error);
      take(empty, true);
    };
    await reading.run(
      () => read(rangeOf(...applied)),
      (answer) => take(answer),
      { lost },
    );
  }

  // A dashboard that stays open must not show old figures as today's.
  const renew = () => void (isOpen && load());
  watch(useToday(), renew);
  onReturn(renew);

  /** For a custom period, wait until its dates are chosen. */
  function choose(next: PeriodId) {
    period.value = next;
    if (next !== "custom") void load();
  }

  const isLoading = computed(() => reading.isBusy);
  return { period, custom, isLoading, hasFailed, data, load, choose };
}

export type Dashboard = Omit<ReturnType<typeof useDashboard>, "data">;
