import { defineStore } from "pinia";
import { computed, ref } from "vue";

/** Accountants look back: the month that has just ended is the one they work on. */
function competenciaPadrao(now = new Date()): string {
  const month = new Date(now.getFullYear(), now.getMonth() - 1, 1);
  return `${month.getFullYear()}-${String(month.getMonth() + 1).padStart(2, "0")}`;
}

/** The period that all screens of a partner share: one month, or a range of days. */
export const useParceiroPeriodoStore = defineStore("parceiroPeriodo", () => {
  const mode = ref<"competencia" | "intervalo">("competencia");
  const competencia = ref(competenciaPadrao());
  const de = ref("");
  const ate = ref("");
  const spedCompetencia = computed(() => (mode.value === "competencia" ? competencia.value : ate.value.slice(0, 7)));
  return { mode, competencia, de, ate, spedCompetencia };
});
