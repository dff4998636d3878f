import { toRef } from "vue";
import { makeMutex } from "@/core/mutex";
import type CrudScreen from "./CrudScreen.vue";
import { useWork } from "@/core/dialogs/useWork";
import type { AnyService } from "@/core/services/BaseService";

type Screen = InstanceType<typeof CrudScreen> | null;

/** Actions on the open document, together with saving what the user is typing into it. */
export function useDocument(service: AnyService, screen: () => Screen) {
  const work = useWork("");
  /** A mutex: on a slow connection people type faster than changes are saved. */
  const oneByOne = makeMutex();

  /** Saves the typed changes. False if that failed; the user has been told why. */
  async function settle(inBackground = false): Promise<boolean> {
    const detail = screen()!.formDetail;
    if (service.record.id && !detail.hasUnsavedChanges()) return true;
    return detail.guardedSave({ inBackground });
  }

  const absorb = async (step: () => Promise<unknown>) => {
    await screen()!.formDetail.absorb(step);
    return true;
  };

  return {
    isBusy: toRef(work, "isBusy"),
    /** Runs a change of a part that the server saves by itself, such as a line; unsaved changes of the header stay. */
    part: (title: string, step: () => Promise<unknown>): Promise<boolean> =>
      // A new `useWork` for each part: a second one waits for the first, and is not ignored as a double click.
      useWork(title).run(() => oneByOne(async () => (Boolean(service.record.id) || (await settle())) && absorb(step))),
    /** Runs an action on the whole document, after saving the typed changes. */
    step: (title: string, step: () => Promise<unknown>, done = ""): Promise<boolean> =>
      work.run(() => oneByOne(async () => (await settle()) && absorb(step)), { title, done }),
    /** Saves the typed changes. Do not call it within a `part` or a `step`: it would wait for itself. */
    settle: (): Promise<boolean> => oneByOne(() => settle()),
    /** As `settle`, for a choice that is saved at once while the user goes on typing. */
    keep: (): Promise<boolean> => oneByOne(() => settle(true)),
  };
}

export type DocumentSteps = ReturnType<typeof useDocument>;
