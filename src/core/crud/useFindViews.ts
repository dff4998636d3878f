import { computed, ref, type Slots, watch } from "vue";
import type { CrudService, FindView } from "./service";

const LIST: FindView = { id: "list", icon: "ri-list-check", hint: "Lista", keepToolbar: true };

const described = (view: string | FindView): FindView => {
  const own = typeof view === "string" ? { id: view } : view;
  return own.id === LIST.id ? { ...LIST, ...own } : own;
};

/** The available ways to show a list, without reports, which have a tab of their own, and without views that have no component. */
export function useFindViews(schema: () => CrudService, slots: Slots) {
  const views = computed(() => {
    const { findViewModes = ["list"], extraFindViewModes = [] } = schema();
    const isDrawn = (view: FindView) => view.id === LIST.id || Boolean(view.component ?? slots[view.id]);
    // Other views replace the commands and the search too, unless they set `keepToolbar`.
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
