import { getCurrentInstance, onBeforeUnmount, onMounted, watch } from "vue";

export interface LifecycleEmits {
  optionChanged: [event: { name: string; value: unknown }];
  contentReady: [];
  initialized: [];
  disposing: [];
}

/** Tells the owner when the control is there, when its value has changed, and when it goes, as far as it emits that. */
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
