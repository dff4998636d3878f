import { onScopeDispose, type Ref, ref } from "vue";
import { calendarDay } from "./datePresets";

/** Today, as YYYY-MM-DD: pages stay open overnight. */
export function useToday(): Readonly<Ref<string>> {
  const today = ref(calendarDay());
  const clock = setInterval(() => (today.value = calendarDay()), 60_000);
  onScopeDispose(() => clearInterval(clock), true);
  return today;
}
