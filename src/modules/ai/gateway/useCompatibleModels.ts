import { ref } from "vue";

type Ask = (integrationId: string, functionType: string) => Promise<string[]>;

/** The models of a connection that serve a kind of function, each asked for once while the screen lives. */
export function makeModelCache(ask?: Ask) {
  const known = new Map<string, string[]>();
  return async (integrationId = "", functionType = "", force = false): Promise<string[]> => {
    if (!integrationId || !functionType || !ask) return [];
    const key = `${integrationId}::${functionType}`;
    const found = (!force && known.get(key)) || (await ask(integrationId, functionType));
    known.set(key, found);
    return found;
  };
}

export function useModelList(cache: ReturnType<typeof makeModelCache>) {
  const models = ref<string[]>([]);
  const isLoading = ref(false);
  let turn = 0;
  async function load(integrationId = "", functionType = "", force = false) {
    const own = ++turn;
    if (!integrationId || !functionType) return void (models.value = []);
    isLoading.value = true;
    try {
      const found = await cache(integrationId, functionType, force);
      if (own === turn) models.value = found;
    } catch (error) {
      console.error("Erro ao carregar modelos compatíveis:", error);
      if (own === turn) models.value = [];
    } finally {
      if (own === turn) isLoading.value = false;
    }
  }
  return { models, isLoading, load };
}
