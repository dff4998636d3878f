import { computed, onScopeDispose, type Ref, ref, shallowRef, type WritableComputedRef } from "vue";
import { calendarDay } from "./datePresets";

/** Today's date as YYYY-MM-DD, updated at midnight for pages that stay open. */
export function useToday(): Readonly<Ref<string>> {
  const today = ref(calendarDay());
  const clock = setInterval(() => (today.value = calendarDay()), 60_000);
  onScopeDispose(() => clearInterval(clock), true);
  return today;
}

/** A default value that is renewed each day, until the user chooses another one. */
export function useDaily<Value>(propose: (today: string) => Value, today = useToday()): WritableComputedRef<Value> {
  const chosen = shallowRef<{ value: Value }>();
  return computed({
    get: () => (chosen.value ? chosen.value.value : propose(today.value)),
    set: (value) => (chosen.value = { value }),
  });
}
