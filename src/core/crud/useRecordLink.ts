import { computed, inject, watch } from "vue";
import { routeLocationKey } from "vue-router";

/**
 * Opens the record that a link names: "/pedidos-compra?id=…". Call the returned function once the list has loaded; later links open their record
 * by themselves.
 */
export function useRecordLink(openRecord: (id: string) => unknown, currentId: () => string | undefined): () => void {
  const route = inject(routeLocationKey, undefined);
  const wanted = computed(() => String(route?.query.id ?? ""));
  let isFirst = true;
  const open = () => {
    if (wanted.value && currentId() !== wanted.value) void openRecord(wanted.value);
  };
  watch(wanted, () => isFirst || open());
  return () => {
    if (isFirst) open();
    isFirst = false;
  };
}
