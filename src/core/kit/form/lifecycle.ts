import { getCurrentInstance, onBeforeUnmount, onMounted, watch } from "vue";

export interface LifecycleEmits {
  optionChanged: [event: { name: string; value: unknown }];
  contentReady: [];
  initialized: [];
  disposing: [];
}

/** Emits that the control was mounted, that its value has changed, and that it is unmounted, if it declares these events. */
export function useLifecycleEvents(emit: (event: never, ...args: never[]) => void, value: () => unknown) {
  const { emits } = getCurrentInstance()!.type as { emits?: string[] };
  const send = (event: keyof LifecycleEmits, payload?: unknown) => {
    if (emits?.includes(event)) (emit as (event: string, payload?: unknown) => void)(event, payload);
  };
  watch(value, (now) => send("optionChanged", { name: "value", value: now }));
  onMounted(() => {
    send("initialized");
    send("contentReady");
  });
  onBeforeUnmount(() => send("disposing"));
}
