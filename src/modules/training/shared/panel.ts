import { defineStore } from "pinia";
import { ref } from "vue";
import { saveUserPreference } from "@/core/preferences/service";
import { useAppStore } from "@/core/stores/app";
import { TrainingService } from "../TrainingService";

/** Whether a page keeps its room beside the lessons. The start page needs less than a list. */
const fitsBeside = (path: string) => matchMedia(`(min-width: ${path === "/" ? 1100 : 1600}px)`).matches;

/** The training panel beside the page, which other modules may open. */
export const useTrainingPanel = defineStore("trainingPanel", () => {
  const isOpen = ref(false);
  /** The panel opened by itself, so it must not take the focus. */
  const cameByItself = ref(false);

  function open() {
    isOpen.value = true;
    cameByItself.value = false;
  }

  const close = () => (isOpen.value = false);
  /** What came by itself makes room for the work that somebody begins. */
  const makeRoom = (path: string) => cameByItself.value && !fitsBeside(path) && close();

  /** Shows the lessons by itself while there are some left, once for each user, and only where they fit beside the page. */
  async function openIfIncomplete({ ignoreDismissed = false } = {}): Promise<void> {
    const store = useAppStore();
    if (!fitsBeside(location.pathname)) return;
    if (store.userPreferences.trainingAutoOpenDismissed && !ignoreDismissed) return;
    try {
      const { total, percentage } = await new TrainingService().getPercentage(store);
      if (isOpen.value || !total || percentage >= 100) return;
      isOpen.value = true;
      cameByItself.value = true;
      const dismissed = { trainingAutoOpenDismissed: true };
      store.setUserPreferences(dismissed);
      await saveUserPreference(dismissed);
    } catch {
      // Not saved: the panel may open by itself once more.
    }
  }

  return { isOpen, cameByItself, open, close, makeRoom, openIfIncomplete };
});
