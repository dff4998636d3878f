import { computed, ref, watch, type Ref } from "vue";
import { newUuid } from "@/core/services/records";

const hasText = (entry: object) =>
  Object.values(entry).some((value) => typeof value === "string" && value.trim() !== "");

/**
 * The first row of a list as fields of the form around it: the row comes into the list when somebody writes into it,
 * so that a record without one stays without one.
 */
export function useFirstEntry<Row extends { id?: string }>(list: () => Row[], record: () => unknown, blank: () => Row) {
  const draft = ref(blank()) as Ref<Row>;
  const entry = computed(() => list()[0] ?? draft.value);
  watch(record, () => (draft.value = blank()));
  watch(
    () => !list().length && hasText(draft.value),
    (isWritten) => {
      if (!isWritten) return;
      list().push({ ...draft.value, id: newUuid() });
      draft.value = blank();
    },
    // Synchronous, so that the next typed letter goes into the new row.
    { flush: "sync" },
  );
  return entry;
}
