/*
 * Fetches how many records match a module's presets and the values of single fields, and keeps the
 * results for display. `refreshSummary` fills the shared refs with totals and preset counts, while
 * `fieldFacets` returns the counts of one field and remembers them for a minute. Both give up once
 * `available` is false, which a failure of either brings about.
 */
import { ref, shallowRef } from "vue";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { filterService } from "./FilterService";

export interface FacetPreset {
  id: string;
  filter: FilterJson;
}

export interface FacetCount {
  value: string;
  label?: string;
  count: number;
}

const CACHE_MS = 60_000;

/** Record counts for a module's presets and field values. After the first failure none are requested or shown. */
export function useFacetCounters(module: string, ownConditions?: FilterConditionJson[]) {
  const available = ref(true);
  const total = ref<number>();
  const filteredTotal = ref<number>();
  // A shallow ref reacts only to a new object, so the counts are replaced as a whole.
  const presetCounts = shallowRef<Record<string, number>>({});
  const cache = new Map<string, { time: number; values: FacetCount[] }>();
  const summary = useLoad();

  // The flag is tested before it is cleared, so requests that fail together log one error.
  function disable(error: unknown) {
    if (available.value) console.error(`Contadores de filtro indisponíveis para o módulo ${module}:`, error);
    available.value = false;
  }

  async function refreshSummary(filter: FilterJson, presets: readonly FacetPreset[]): Promise<void> {
    if (!available.value || !module) return;
    const read = () =>
      filterService.fetchFacets({
        module,
        ownConditions,
        filter,
        presets: presets.map((preset) => ({ id: preset.id, filter: preset.filter })),
      });
    const take = (answer: Awaited<ReturnType<typeof read>>) => {
      total.value = Number(answer.total ?? 0);
      filteredTotal.value = Number(answer.filteredTotal ?? 0);
      presetCounts.value = Object.fromEntries((answer.presets ?? []).map(({ id, count }) => [id, Number(count ?? 0)]));
    };
    await summary.run(read, take, { lost: disable });
  }

  async function fieldFacets(field: string, filter?: FilterJson): Promise<FacetCount[] | undefined> {
    if (!available.value || !module) return undefined;
    // The filter is part of the key because counts change with it; module and own conditions are
    // fixed for this cache.
    const key = `${field}|${JSON.stringify(filter ?? {})}`;
    const known = cache.get(key);
    if (known && Date.now() - known.time < CACHE_MS) return known.values;
    try {
      const answer = await filterService.fetchFacets({ module, ownConditions, filter, facetFields: [field] });
      const facet = answer.fields?.find(({ fieldName }) => fieldName === field);
      // A field missing from the answer gives an empty list, whereas undefined means that counts
      // are not available.
      const values = (facet?.values ?? []).map(({ value = "", label, count }) => ({
        value,
        label: label || undefined,
        count: Number(count ?? 0),
      }));
      cache.set(key, { time: Date.now(), values });
      return values;
    } catch (error) {
      disable(error);
      return undefined;
    }
  }

  // A plain snapshot of the current values; the preset counts are copied, so changing the result
  // leaves the ref alone.
  const state = () => ({
    available: available.value,
    total: total.value,
    filteredTotal: filteredTotal.value,
    presetCounts: { ...presetCounts.value },
  });

  return { available, total, filteredTotal, presetCounts, refreshSummary, fieldFacets, state };
}
