import { type ComputedRef, computed, ref, shallowRef } from "vue";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import { useWorks } from "@/core/dialogs/useWork";
import { loadModuleFilters } from "./catalog";
import type { FilterCatalogField } from "./conditions";
import { filterService } from "./FilterService";

/** Removes the gateway's technical prefix ("desc = ") from a message. */
const orSay = (otherwise: string) => (reason: string) => reason.replace(/^.*desc = /s, "") || otherwise;

/** The presets of a list's module, and the filters that users have saved. */
export function useSavedFilters(
  module: () => string | undefined,
  catalog: ComputedRef<readonly FilterCatalogField[]>,
  onLoaded: () => void,
) {
  const systemPresets = shallowRef<FilterDataJson[]>([]);
  const userFilters = shallowRef<FilterDataJson[]>([]);
  /** Id of the active preset or saved filter. */
  const activeId = ref<string | null>(null);
  const workOn = useWorks("Filtros", "notice");

  /** Conditions of a preset or saved filter on fields that are not available. */
  const lostConditions = ({ conditions = [] }: FilterDataJson) =>
    conditions.filter(({ fieldName }) => !catalog.value.some((field) => field.fieldName === fieldName));
  // Hide presets that would lose a condition: they would show more than their name says.
  const presets = computed(() => systemPresets.value.filter((preset) => lostConditions(preset).length === 0));

  async function load(): Promise<void> {
    const key = module();
    if (!key) return;
    const records = await loadModuleFilters(key, { withTags: false });
    if (!records) return;
    systemPresets.value = records.presets;
    userFilters.value = records.userFilters;
    onLoaded();
  }

  /** True when the filter was saved. */
  async function save(filter: Omit<Parameters<typeof filterService.saveUserFilter>[0], "module">): Promise<boolean> {
    const send = async () => {
      activeId.value = (await filterService.saveUserFilter({ module: module(), ...filter }))?.id ?? null;
    };
    const texts = { done: `Filtro "${filter.name}" salvo`, failed: orSay("Erro ao salvar o filtro") };
    if (!(await workOn("").run(send, texts))) return false;
    await load();
    return true;
  }

  async function remove({ id = "" }: FilterDataJson): Promise<void> {
    const send = () => filterService.deleteUserFilter(module() ?? "", id);
    if (!(await workOn(id).run(send, { failed: orSay("Erro ao excluir o filtro") }))) return;
    if (activeId.value === id) activeId.value = null;
    await load();
  }

  /** Whether the active filter has a condition on the field. Changes of other fields leave it marked as active. */
  const isPartOfActive = (field: string): boolean =>
    [...presets.value, ...userFilters.value]
      .find(({ id }) => id === activeId.value)
      ?.conditions?.some(({ fieldName }) => fieldName === field) ?? false;

  return { activeId, presets, userFilters, lostConditions, load, save, remove, isPartOfActive };
}
