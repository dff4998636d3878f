import { computed, watch } from "vue";
import { useRoute } from "vue-router";
import type { AnyRecord } from "./service";

interface Screen {
  schema: { record: AnyRecord };
  openRecord: (records: { id: string }[]) => unknown;
}

/**
 * Other screens lead to one record of this one: "/pedidos-compra?id=…". Call what this answers when the list has loaded;
 * a later link opens its record by itself, since the page stays where it is. A screen that only searches has no path.
 */
export function useRecordLink(screen: () => Screen | null, path: string | undefined): () => void {
  // Inside a dialog there may be no route.
  const route = useRoute() as ReturnType<typeof useRoute> | undefined;
  const wanted = computed(() => (path && route?.path === path ? String(route.query.id ?? "") : ""));
  let isFirst = true;
  const open = () => {
    if (wanted.value && screen()?.schema.record.id !== wanted.value) void screen()?.openRecord([{ id: wanted.value }]);
  };
  watch(wanted, () => isFirst || open());
  return () => {
    if (isFirst) open();
    isFirst = false;
  };
}
