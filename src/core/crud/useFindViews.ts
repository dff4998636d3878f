import { computed, ref, type Slots, watch } from "vue";
import type { CrudService, FindView } from "./service";

const LIST: FindView = { id: "list", icon: "ri-list-check", hint: "Lista", keepToolbar: true };

const described = (view: string | FindView): FindView => {
  const own = typeof view === "string" ? { id: view } : view;
  return own.id === LIST.id ? { ...LIST, ...own } : own;
};

/** The ways to show a list. Reports have a tab of their own, and a view that nothing can draw yet is not offered. */
export function useFindViews(schema: () => CrudService, slots: Slots) {
  const views = computed(() => {
    const { findViewModes = ["list"], extraFindViewModes = [] } = schema();
    const isDrawn = (view: FindView) => view.id === LIST.id || Boolean(view.component ?? slots[view.id]);
    // Further views take the whole place unless they ask for the commands and the search.
    const usual = findViewModes.map((mode) => ({ keepToolbar: true, ...described(mode) }));
    return [...usual, ...extraFindViewModes.map(described)].filter(isDrawn);
  });

  const chosen = ref(schema().defaultFindViewMode);
  watch(
    () => schema().defaultFindViewMode,
    (id) => (chosen.value = id),
  );
  const view = computed(() => views.value.find(({ id }) => id === chosen.value) ?? views.value[0] ?? LIST);

  return { views, view, choose: (id: string) => (chosen.value = id) };
}
