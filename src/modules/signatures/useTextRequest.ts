import { toRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { withAi } from "@/modules/ai/shared/aiErrors";

/** Asks for a text, once at a time. What comes after its dialog was closed is dropped. */
export function useTextRequest(title: string) {
  const load = useLoad(title);
  async function ask<T extends object | string>(request: () => Promise<T>, take: (answer: T) => void): Promise<void> {
    if (load.isBusy) return;
    await load.run(
      () => withAi(request),
      (answer) => answer !== false && take(answer),
    );
  }
  return { isBusy: toRef(load, "isBusy"), ask };
}
