/** The last filter of a list, kept for the browser session. */
import type { FilterCatalogField, ListConditions } from "./conditions";
import { usableEntries, type FilterEntry } from "./entries";

export interface FilterBarState {
  filters: FilterEntry[];
  main: string;
  /** The active preset or saved filter. */
  presetId: string | null;
  /** The request that this filter made, so that it can be repeated before the fields have loaded. */
  asked?: ListConditions;
}

/** Reads a value from the session; nothing if it is missing or malformed. */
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
    // Storage is full or blocked: the filter still works, but is not remembered.
    console.warn("Filtro não guardado para a sessão:", error);
  }
}

/**
 * The bar's last filter, without fields that left the catalog. Nothing if there was none, or if nothing remains; a filter that the user cleared
 * is restored as empty.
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
