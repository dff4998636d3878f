/** The filter that a list had last, kept for the browser session. */
import type { FilterCatalogField } from "./conditions";
import { usableEntries, type FilterEntry } from "./entries";

export interface FilterBarState {
  filters: FilterEntry[];
  main: string;
  /** The active preset or saved filter. */
  presetId: string | null;
}

/**
 * The stored state, without the entries of fields that left the catalog. Nothing when there is no item, or when
 * nothing of what it held is left; a filter that the user emptied comes back empty.
 */
export function restoreFilters(key: string, catalog: readonly FilterCatalogField[]): FilterBarState | undefined {
  try {
    const item = key && sessionStorage.getItem(key);
    if (!item) return undefined;
    const stored = JSON.parse(item) as Partial<FilterBarState>;
    const all = stored.filters ?? [];
    const filters = usableEntries(all, catalog);
    const main = stored.main || "";
    if (all.length > 0 && filters.length === 0 && !main) return undefined;
    return { filters, main, presetId: stored.presetId || null };
  } catch (error) {
    console.error("Erro ao carregar filtros da sessão:", error);
    return undefined;
  }
}

export function storeFilters(key: string, state: FilterBarState): void {
  if (!key) return;
  try {
    sessionStorage.setItem(key, JSON.stringify(state));
  } catch (error) {
    // Full or refused storage: the filter works, it is just not remembered.
    console.warn("Filtro não guardado para a sessão:", error);
  }
}
