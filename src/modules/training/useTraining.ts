/*
 * Holds the state of the training page: the loaded catalog, the lesson on show and the question
 * about a doubt. Lessons load at once and again when the company changes. An answer is saved
 * first, then the catalog is loaded anew and the next lesson chosen from it, and last `onProgress`
 * is told.
 */
import { computed, ref, shallowRef, toRef, watch } from "vue";
import type { GetByOrgResponseJson, StepStatusJson } from "#schema/training/training_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { useAppStore } from "@/core/stores/app";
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
  const reading = useLoad();
  const saving = useWork("", "notice");

  const lesson = computed(() => shown.value?.entry?.step);
  const percentage = computed(() => Number(catalog.value?.percentage ?? 0));

  function show(next?: ShownLesson) {
    shown.value = next;
    // A question left open belongs to the lesson before, so it closes with every change.
    isAsking.value = false;
  }

  const load = (answered = "") =>
    reading.run(
      () => service.getByOrg(store),
      (loaded) => {
        catalog.value = loaded;
        // After an answer the shown lesson is not passed on, since it would be chosen again. On a
        // plain reload it is, so the user stays where he was.
        show(chooseLesson(loaded, { shown: answered ? "" : lesson.value?.id, answered }));
      },
      { failed: "As aulas não foram carregadas." },
    );

  /** True when the answer is kept. */
  async function answer(status: StepStatusJson): Promise<boolean> {
    // Kept before the work begins, as `load` puts another lesson in its place.
    const stepId = lesson.value?.id;
    if (!stepId) return false;
    return saving.run(async () => {
      await service.saveProgress({
        stepId,
        status,
        feedback: status === "NOT_UNDERSTOOD" ? feedback.value.trim() : "",
      });
      // A change this deep in a shallowRef updates no view by itself; the load after it does.
      shown.value!.entry!.userStatus = status;
      feedback.value = "";
      await load(stepId);
      onProgress();
    });
  }

  // Another company may use other modules.
  watch(
    () => store.currentOrg.id,
    () => load(),
    { immediate: true },
  );
  return {
    catalog,
    shown,
    lesson,
    percentage,
    isAsking,
    feedback,
    isSaving: toRef(saving, "isBusy"),
    failure: toRef(reading, "failure"),
    load,
    show,
    answer,
  };
}
