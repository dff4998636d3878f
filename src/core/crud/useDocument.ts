import { toRef } from "vue";
import { makeMutex } from "@/core/mutex";
import type CrudScreen from "./CrudScreen.vue";
import { useWork } from "@/core/dialogs/useWork";
import type { AnyService } from "@/core/services/BaseService";

type Screen = InstanceType<typeof CrudScreen> | null;

/** What is done with the open document, around what the user is typing into it. */
export function useDocument(service: AnyService, screen: () => Screen) {
  const work = useWork("");
  /** People type faster than a slow line answers: one change waits for the other. */
  const oneByOne = makeMutex();

  /** Stores what was typed. False when it was not stored; the user knows why by then. */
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
    /** A change of a part that the server keeps by itself; the header stays as it is being typed. */
    part: (title: string, step: () => Promise<unknown>): Promise<boolean> =>
      // Each part waits for the one before, so that none of them is a second click.
      useWork(title).run(() => oneByOne(async () => (Boolean(service.record.id) || (await settle())) && absorb(step))),
    /** A step of the whole document: what was typed is stored first. */
    step: (title: string, step: () => Promise<unknown>, done = ""): Promise<boolean> =>
      work.run(() => oneByOne(async () => (await settle()) && absorb(step)), { title, done }),
    /** Never from within a `part` or a `step`, which wait for each other. */
    settle: (): Promise<boolean> => oneByOne(() => settle()),
    /** As `settle`, for a choice that is stored at once while the user types on. */
    keep: (): Promise<boolean> => oneByOne(() => settle(true)),
  };
}

export type DocumentSteps = ReturnType<typeof useDocument>;
