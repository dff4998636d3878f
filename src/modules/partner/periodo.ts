import { defineStore } from "pinia";
import { computed, ref } from "vue";
import { useDaily } from "@/core/filters/useToday";
import { addMonths } from "@/core/money/dueDates";

/** The period that all screens of a partner share: one month, or a range of days. */
export const useParceiroPeriodoStore = defineStore("parceiroPeriodo", () => {
  const mode = ref<"competencia" | "intervalo">("competencia");
  /** Accountants look back: the month that has just ended is the one they work on. */
  const competencia = useDaily((today) => addMonths(today, -1).slice(0, 7));
  const de = ref("");
  const ate = ref("");
  const spedCompetencia = computed(() => (mode.value === "competencia" ? competencia.value : ate.value.slice(0, 7)));
  return { mode, competencia, de, ate, spedCompetencia };
});
