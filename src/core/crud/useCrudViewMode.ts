import { computed, type MaybeRefOrGetter, toValue } from "vue";
import { type CrudViewMode, useAppStore } from "@/core/stores/app";
import { saveDefaultPreference, saveScreenPreference } from "./screenPreference";

interface ViewModeOptions {
  /** Key under which the user's choice for the screen is stored. */
  screenKey?: MaybeRefOrGetter<string | undefined>;
  /** View mode that the screen prescribes; "auto" leaves it to the user. */
  propViewMode?: MaybeRefOrGetter<CrudViewMode | "auto" | undefined>;
  persistPreference?: boolean;
}

/** Where a register shows its records: over the list, in a window, in tabs, or beside the list. */
export function useCrudViewMode({ screenKey = "", propViewMode, persistPreference = true }: ViewModeOptions = {}) {
  const store = useAppStore();
  const key = () => toValue(screenKey) ?? "";
  const preference = () => (key() ? store.getScreenPreference(key()) : undefined);

  const effectiveViewMode = computed<CrudViewMode>(() => {
    const own = toValue(propViewMode);
    if (own && own !== "auto") return own;
    return preference()?.viewMode || store.userPreferences.defaultCrudViewMode || "overlay";
  });
  const is = (mode: CrudViewMode) => computed(() => effectiveViewMode.value === mode);

  /** Stores the mode for this screen, or as the default for all screens. */
  async function saveViewModePreference(mode: CrudViewMode, asDefault = false): Promise<void> {
    if (!persistPreference) return;
    try {
      if (asDefault) {
        await saveDefaultPreference({ defaultCrudViewMode: mode });
        store.setDefaultCrudViewMode(mode);
      } else if (key()) {
        await saveScreenPreference(key(), { viewMode: mode });
      }
    } catch (error) {
      console.error("Erro ao salvar preferência de viewMode:", error);
    }
  }

  return {
    effectiveViewMode,
    isOverlayMode: is("overlay"),
    isModalMode: is("modal"),
    isTabsMode: is("tabs"),
    isSideMode: is("side"),
    modalConfig: computed(() => ({
      width: preference()?.modalWidth || "80%",
      height: preference()?.modalHeight || "85%",
    })),
    saveViewModePreference,
  };
}
