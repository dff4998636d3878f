import { onScopeDispose, ref } from "vue";
import { $alert } from "@/core/dialogs";
import { getAiErrorMessage, handleAiFailure } from "@/modules/ai/shared/aiErrors";

/** Asks for a text, once at a time. What comes after its dialog was closed is dropped. */
export function useTextRequest(title: string) {
  const isBusy = ref(false);
  let isGone = false;
  onScopeDispose(() => (isGone = true));
  async function ask<T>(request: () => Promise<T>, take: (answer: T) => void): Promise<void> {
    if (isBusy.value) return;
    isBusy.value = true;
    try {
      const answer = await request();
      if (!isGone) take(answer);
    } catch (failure) {
      if (!isGone && !handleAiFailure(failure)) void $alert({ title, text: getAiErrorMessage(failure), icon: "error" });
    } finally {
      isBusy.value = false;
    }
  }
  return { isBusy, ask };
}
