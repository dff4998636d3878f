import { defineStore } from "pinia";
import { computed, shallowRef } from "vue";
import type { ReportJson } from "#schema/report/report_pb.js";

/** What a print call hands over. */
export interface PrintCall {
  /** Report key whose layouts are offered; empty with a finished page, or with data that bring their layout. */
  key: string;
  /** JSON text, an object or a finished page; null when the provider has them. */
  data: unknown;
  /** `nome` of the layout to open first; none: the module's default. */
  name?: string | null;
  title?: string | null;
  /** Resolves to the data for the chosen layout; it shows its own failures and then resolves to the empty text. */
  provider?: ((report: ReportJson) => unknown) | null;
  /** Offered for saved files. */
  fileName?: string | null;
}

/** Prints that wait for their turn: a receipt and its coupons open one after the other. */
export const usePrintStore = defineStore("prints", () => {
  const queue = shallowRef<(PrintCall & { id: number })[]>([]);
  let last = 0;

  function show(call: PrintCall): void {
    queue.value = [...queue.value, { ...call, id: ++last }];
  }

  function close(): void {
    queue.value = queue.value.slice(1);
  }

  return { current: computed(() => queue.value[0]), show, close };
});
