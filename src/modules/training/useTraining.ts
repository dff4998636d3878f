import { computed, ref, shallowRef, watch } from "vue";
import type { GetByOrgResponseJson, StepStatusJson } from "#schema/training/training_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useAppStore } from "@/core/stores/app";
import { getErrorMessage } from "@/core/services/errors";
import { TrainingService } from "@/modules/training/TrainingService";
import { chooseLesson, type ShownLesson } from "./lessons";

/** The lessons and the user's way through them. */
export function useTraining(onProgress: () => void) {
  const store = useAppStore();
  const service = new TrainingService();
  const catalog = shallowRef<GetByOrgResponseJson>();
  const shown = shallowRef<ShownLesson>();
  const isAsking = ref(false);
  const feedback = ref("");
  const isSaving = ref(false);
  const failure = ref("");

  const lesson = computed(() => shown.value?.entry?.step);
  const percentage = computed(() => Number(catalog.value?.percentage ?? 0));

  function show(next?: ShownLesson) {
    shown.value = next;
    isAsking.value = false;
  }

  async function load(answered = "") {
    failure.value = "";
    try {
      const loaded = await service.getByOrg(store);
      catalog.value = loaded;
      show(chooseLesson(loaded, { shown: answered ? "" : lesson.value?.id, answered }));
    } catch (error) {
      console.error("Erro ao carregar treinamento:", error);
      failure.value = getErrorMessage(error, "As aulas não foram carregadas.");
    }
  }

  /** True when the answer is kept. */
  async function answer(status: StepStatusJson): Promise<boolean> {
    const stepId = lesson.value?.id;
    if (!stepId || isSaving.value) return false;
    isSaving.value = true;
    try {
      await service.saveProgress({
        stepId,
        status,
        feedback: status === "NOT_UNDERSTOOD" ? feedback.value.trim() : "",
      });
      shown.value!.entry!.userStatus = status;
      feedback.value = "";
      await load(stepId);
      onProgress();
      return true;
    } catch (error) {
      console.error("Erro ao salvar progresso:", error);
      $showMessage({ message: getErrorMessage(error), type: "error" });
      return false;
    } finally {
      isSaving.value = false;
    }
  }

  // Another company may use other modules.
  watch(
    () => store.currentOrg.id,
    () => load(),
    { immediate: true },
  );
  return { catalog, shown, lesson, percentage, isAsking, feedback, isSaving, failure, load, show, answer };
}
