import { onScopeDispose, readonly, ref, type Ref } from "vue";

const now = ref(Date.now());
let users = 0;
let timer: ReturnType<typeof setInterval> | undefined;

/** The present moment, the same for all who show it: one timer runs as long as somebody looks. */
export function useSharedNow(interval = 1000): Readonly<Ref<number>> {
  if (++users === 1) {
    now.value = Date.now();
    timer = setInterval(() => (now.value = Date.now()), interval);
  }
  onScopeDispose(() => {
    if (--users === 0) clearInterval(timer);
  });
  return readonly(now);
}
