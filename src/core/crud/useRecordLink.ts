import { computed, inject, watch } from "vue";
import { routeLocationKey } from "vue-router";

/**
 * Other screens lead to one record of this one: "/pedidos-compra?id=…". Call what this answers when the list has loaded;
 * a later link opens its record by itself, since the page stays where it is.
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
