import { shallowRef } from "vue";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { ReportJson } from "#schema/report/report_pb.js";

/** Reports of one category share what was chosen, as far as their own sources know it. */
export function useChosenFilter(loadFields: (datasource: string) => Promise<string[]>) {
  const chosen = shallowRef<{ category: string; datasource: string; values: FilterJson }>();
  /** By source, the fields that it can be filtered by. */
  const sourceFields = new Map<string, Set<string>>();

  function choose({ categoria: category = "", datasource = "" }: ReportJson, values: FilterJson): void {
    chosen.value = { category, datasource, values };
  }

  function filterOf({ categoria = "", datasource = "" }: ReportJson): FilterJson | undefined {
    if (!chosen.value || chosen.value.category !== categoria) return undefined;
    const { values } = chosen.value;
    if (chosen.value.datasource === datasource) return values;
    const fits = ({ fieldName = "" }: FilterConditionJson) => Boolean(sourceFields.get(datasource)?.has(fieldName));
    const [conditions, orConditions] = [values.conditions, values.orConditions].map((list) => list?.filter(fits) ?? []);
    return conditions!.length || orConditions!.length
      ? { ...(conditions!.length && { conditions }), ...(orConditions!.length && { orConditions }) }
      : undefined;
  }

  /** Whether the fields of the report's source are needed, and not here yet. */
  const isUnknown = ({ categoria = "", datasource = "" }: ReportJson): boolean =>
    chosen.value?.category === categoria && chosen.value.datasource !== datasource && !sourceFields.has(datasource);

  async function learn({ datasource = "" }: ReportJson): Promise<void> {
    sourceFields.set(datasource, new Set(datasource ? await loadFields(datasource) : []));
  }

  return { choose, filterOf, isUnknown, learn };
}
