import { defineStore } from "pinia";
import { computed, shallowRef } from "vue";
import type { ReportJson } from "#schema/report/report_pb.js";

/** Arguments of a print call. */
export interface PrintCall {
  /** Report key whose layouts are offered; empty for a finished page, or for data with a layout of its own. */
  key: string;
  /** JSON text, an object or a finished page; null if `provider` loads the data. */
  data: unknown;
  /** `nome` of the layout to open first; none: the module's default. */
  name?: string | null;
  title?: string | null;
  /** Loads the data for the chosen layout; it reports failures itself, and then answers an empty text. */
  provider?: ((report: ReportJson) => unknown) | null;
  /** Suggested name for saved files. */
  fileName?: string | null;
}

/** Queue of prints: a receipt and its coupon open one after the other. */
export const usePrintStore = defineStore("prints", () => {
  const queue = shallowRef<(PrintCall & { id: number })[]>([]);
  let last = 0;

  function show(call: PrintCall): void {
    queue.value = [...queue.value, { ...call, id: ++last }];
  }

  function close(): void {
    queue.value = queue.value.slice(1);
  }

  /** Clears the screen; answers with those that nobody has seen yet. */
  function leave(): PrintCall[] {
    const [, ...unseen] = queue.value;
    queue.value = [];
    return unseen;
  }

  return { leave, current: computed(() => queue.value[0]), show, close };
});
