import { defineStore } from "pinia";
import { computed, ref } from "vue";
import { useDaily } from "@/core/filters/useToday";
import {
  competenciaPadrao,
  dataFinalPadrao,
  dataInicialPadrao,
  dataParaEnvio,
  formataCompetencia,
  formataData,
} from "./ParceiroService";

/** The period that all screens of a partner share: one month, or a range of days. */
export const useParceiroPeriodoStore = defineStore("parceiroPeriodo", () => {
  const mode = ref<string>("competencia");
  const competencia = useDaily(competenciaPadrao);
  const de = useDaily(dataInicialPadrao);
  const ate = useDaily(dataFinalPadrao);

  const isMonth = computed(() => mode.value === "competencia");
  const valid = computed(() =>
    isMonth.value ? Boolean(competencia.value) : Boolean(de.value && ate.value) && de.value <= ate.value,
  );
  const payload = computed(() =>
    isMonth.value ? { competencia: competencia.value } : { de: dataParaEnvio(de.value), ate: dataParaEnvio(ate.value) },
  );
  const key = computed(() => JSON.stringify(payload.value));
  const spedCompetencia = computed(() => (isMonth.value ? competencia.value : ate.value.slice(0, 7)));
  const label = computed(() =>
    isMonth.value
      ? `competência ${formataCompetencia(competencia.value)}`
      : `${formataData(de.value)} a ${formataData(ate.value)}`,
  );
  return { mode, competencia, de, ate, valid, payload, key, spedCompetencia, label };
});
