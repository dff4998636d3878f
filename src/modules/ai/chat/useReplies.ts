import { computed, reactive } from "vue";

interface ReplyState {
  error: string;
  streaming: boolean;
  text: string;
  tools: string[];
  timeout?: ReturnType<typeof setTimeout>;
  autoTitle: boolean;
  /** A message went out, and nobody knows whether it arrived. */
  isUnsure?: boolean;
}

/** The replies that are being written, by conversation. */
export function useReplies() {
  const states = reactive(new Map<string, ReplyState>());
  const stateOf = (id: string): ReplyState => {
    if (!states.has(id)) states.set(id, { error: "", streaming: false, text: "", tools: [], autoTitle: false });
    return states.get(id)!;
  };
  const endReply = (id: string) => {
    const own = stateOf(id);
    clearTimeout(own.timeout);
    Object.assign(own, { streaming: false, text: "", tools: [], timeout: undefined });
  };
  const processingIds = computed(() => [...states].filter(([, { streaming }]) => streaming).map(([id]) => id));
  return { states, stateOf, endReply, processingIds };
}
