import { ref } from "vue";
import type CrudScreen from "./CrudScreen.vue";
import { $alert, $showMessage } from "@/core/dialogs";
import type { AnyService } from "@/core/services/BaseService";
import { getErrorMessage } from "@/core/services/errors";

type Screen = InstanceType<typeof CrudScreen> | null;

/** What is done with the open document, around what the user is typing into it. */
export function useDocument(service: AnyService, screen: () => Screen) {
  const isBusy = ref(false);
  /** People type faster than a slow line answers: one change waits for the other. */
  let last: Promise<unknown> = Promise.resolve();

  async function run(title: string, work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (failure) {
      void $alert({ title, text: getErrorMessage(failure), icon: "error" });
      return false;
    }
  }

  function inTurn(work: () => Promise<boolean>): Promise<boolean> {
    const own = last.then(work);
    last = own.catch(() => undefined);
    return own;
  }

  /** Stores what was typed. False when it was not stored; the user knows why by then. */
  async function settle(inBackground = false): Promise<boolean> {
    const detail = screen()!.formDetail;
    if (service.record.id && !detail.hasUnsavedChanges()) return true;
    return detail.guardedSave({ inBackground });
  }

  return {
    isBusy,
    /** A change of a part that the server keeps by itself; the header stays as it is being typed. */
    part: (title: string, step: () => Promise<unknown>): Promise<boolean> =>
      inTurn(
        async () =>
          (Boolean(service.record.id) || (await settle())) && run(title, () => screen()!.formDetail.absorb(step)),
      ),
    /** A step of the whole document: what was typed is stored first. */
    async step(title: string, step: () => Promise<unknown>, done = ""): Promise<boolean> {
      if (isBusy.value) return false;
      isBusy.value = true;
      const isDone = await inTurn(
        async () => (await settle()) && run(title, () => screen()!.formDetail.absorb(step)),
      ).finally(() => (isBusy.value = false));
      if (isDone && done) $showMessage({ title, type: "success", message: done });
      return isDone;
    },
    /** Never from within a `part` or a `step`, which wait for each other. */
    settle: (): Promise<boolean> => inTurn(() => settle()),
    /** The same for a choice that is stored at once, while the user types on. */
    keep: (): Promise<boolean> => inTurn(() => settle(true)),
  };
}

export type DocumentSteps = ReturnType<typeof useDocument>;
