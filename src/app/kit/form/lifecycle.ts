import { onBeforeUnmount, onMounted, watch } from "vue";

export interface LifecycleEmits {
  optionChanged: [event: { name: string; value: unknown }];
  contentReady: [];
  initialized: [];
  disposing: [];
}

/** Tells the owner when the control is there, when its value has changed, and when it goes. */
export function useLifecycleEvents(emit: (event: never, ...args: never[]) => void, value: () => unknown) {
  const send = emit as (event: keyof LifecycleEmits, payload?: unknown) => void;
  watch(value, (now) => send("optionChanged", { name: "value", value: now }));
  onMounted(() => {
    send("initialized");
    send("contentReady");
  });
  onBeforeUnmount(() => send("disposing"));
}
