import { onScopeDispose, ref } from "vue";
import { useRouter } from "vue-router";

/** Show the sign only after this delay: most screens load sooner, and it would flicker. */
const DELAY_MS = 250;

/** True while a screen that was asked for is still on its way. */
export function useWaitingForPage() {
  const isWaiting = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stop = () => {
    clearTimeout(timer);
    isWaiting.value = false;
  };
  const router = useRouter();
  const release = [
    router.beforeEach(() => {
      clearTimeout(timer);
      timer = setTimeout(() => (isWaiting.value = true), DELAY_MS);
    }),
    router.afterEach(stop),
    router.onError(stop),
  ];
  onScopeDispose(() => {
    stop();
    for (const end of release) end();
  });
  return isWaiting;
}
