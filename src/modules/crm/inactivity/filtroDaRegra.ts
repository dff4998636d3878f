import { computed, ref } from "vue";
import type { InactivityRuleJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";

const isFilled = ({ conditions = [], orConditions = [] }: FilterJson = {}) =>
  conditions.length > 0 || orConditions.length > 0;

/** A filter of the rule with its switch: one that has conditions is open from the start. */
export function filtroDaRegra(record: () => InactivityRuleJson, field: "filtroCliente" | "filtroVenda") {
  const ligado = ref(false);
  const filtrar = computed({
    get: () => ligado.value || isFilled(record()[field]),
    set(isOn) {
      ligado.value = isOn;
      if (!isOn) record()[field] = undefined;
    },
  });
  function aplica(filter: FilterJson) {
    record()[field] = filter;
    ligado.value = true;
  }
  return { ligado, filtrar, aplica };
}
