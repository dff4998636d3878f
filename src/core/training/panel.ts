import { defineStore } from "pinia";
import { ref } from "vue";
import { saveUserPreference } from "@/app/preferences/service";
import { useAppStore } from "@/app/stores/app";
import { TrainingService } from "./TrainingService";

/** The training panel beside the page, which other modules may open. */
export const useTrainingPanel = defineStore("trainingPanel", () => {
  const isOpen = ref(false);
  let cameByItself = false;

  function open() {
    isOpen.value = true;
    cameByItself = false;
  }

  /** Whoever closes a panel that he did not open does not want it to come again. */
  function close() {
    isOpen.value = false;
    if (!cameByItself) return;
    cameByItself = false;
    const dismissed = { trainingAutoOpenDismissed: true };
    useAppStore().setUserPreferences(dismissed);
    saveUserPreference(dismissed).catch((error) => console.warn("Preferência do treinamento não salva:", error.message));
  }

  /** Opens the panel by itself while there are lessons left, unless the user has turned that off. */
  async function openIfIncomplete({ ignoreDismissed = false } = {}): Promise<void> {
    const store = useAppStore();
    if (store.userPreferences.trainingAutoOpenDismissed && !ignoreDismissed) return;
    try {
      const { total, percentage } = await new TrainingService().getPercentage(store);
      if (isOpen.value || !total || percentage >= 100) return;
      open();
      cameByItself = true;
    } catch {
      // Nobody asked for it, so nobody misses it.
    }
  }

  return { isOpen, open, close, openIfIncomplete };
});
