/** The filter that a list had last, kept for the browser session. */
import type { FilterCatalogField, ListConditions } from "./conditions";
import { usableEntries, type FilterEntry } from "./entries";

export interface FilterBarState {
  filters: FilterEntry[];
  main: string;
  /** The active preset or saved filter. */
  presetId: string | null;
  /** What the list was asked for with it, so that it can be asked again before the fields are here. */
  asked?: ListConditions;
}

/** What stands under a key of the session, or nothing; text that cannot be read counts as nothing. */
export function readSession<T extends object>(key: string | undefined): T | undefined {
  try {
    const item = key && sessionStorage.getItem(key);
    return item ? (JSON.parse(item) as T) : undefined;
  } catch (error) {
    console.error("Erro ao carregar filtros da sessão:", error);
    return undefined;
  }
}

export function writeSession(key: string | undefined, value: object): void {
  if (!key) return;
  try {
    sessionStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    // Full or refused storage: the filter works, it is just not remembered.
    console.warn("Filtro não guardado para a sessão:", error);
  }
}

/**
 * The bar's last state, without the entries of fields that left the catalog. Nothing when there was none, or when
 * nothing of what it held is left; a filter that the user emptied comes back empty.
 */
export function restoreFilters(key: string, catalog: readonly FilterCatalogField[]): FilterBarState | undefined {
  const stored = readSession<Partial<FilterBarState>>(key);
  if (!stored) return undefined;
  const all = Array.isArray(stored.filters) ? stored.filters.filter(Boolean) : [];
  const filters = usableEntries(all, catalog);
  const main = stored.main || "";
  if (all.length > 0 && filters.length === 0 && !main) return undefined;
  return { filters, main, presetId: stored.presetId || null };
}
