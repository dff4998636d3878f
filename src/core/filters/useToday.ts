import { computed, onScopeDispose, type Ref, ref, shallowRef, type WritableComputedRef } from "vue";
import { calendarDay } from "./datePresets";

/** Today, as YYYY-MM-DD: pages stay open overnight. */
export function useToday(): Readonly<Ref<string>> {
  const today = ref(calendarDay());
  const clock = setInterval(() => (today.value = calendarDay()), 60_000);
  onScopeDispose(() => clearInterval(clock), true);
  return today;
}

/** What a field proposes on each day, until somebody chooses another value. */
export function useDaily<Value>(propose: (today: string) => Value, today = useToday()): WritableComputedRef<Value> {
  const chosen = shallowRef<{ value: Value }>();
  return computed({
    get: () => (chosen.value ? chosen.value.value : propose(today.value)),
    set: (value) => (chosen.value = { value }),
  });
}
