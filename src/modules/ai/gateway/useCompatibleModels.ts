/*
 * Reads the models that fit a connection and a function type, and exposes them as reactive state.
 * The cache is made first and handed to useModelList, so several lists can share one.
 */
import { ref, toRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";

type Ask = (integrationId: string, functionType: string) => Promise<string[]>;

/** The models of a connection that serve a kind of function, each asked for once while the screen lives. */
export function makeModelCache(ask?: Ask) {
  const known = new Map<string, string[]>();
  return async (integrationId = "", functionType = "", force = false): Promise<string[]> => {
    if (!integrationId || !functionType || !ask) return [];
    const key = `${integrationId}::${functionType}`;
    // An empty list is truthy and counts as known. A failed request throws before the set, so
    // nothing is stored and the next call asks again.
    const found = (!force && known.get(key)) || (await ask(integrationId, functionType));
    known.set(key, found);
    return found;
  };
}

export function useModelList(cache: ReturnType<typeof makeModelCache>) {
  const models = ref<string[]>([]);
  const reading = useLoad();
  const load = (integrationId = "", functionType = "", force = false) =>
    reading.run(
      () => cache(integrationId, functionType, force),
      (found) => (models.value = found),
      { lost: () => (models.value = []) },
    );
  return { models, isLoading: toRef(reading, "isBusy"), load };
}
