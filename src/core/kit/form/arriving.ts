import { getCurrentInstance, inject, type InjectionKey, provide } from "vue";

const HOLD: InjectionKey<(step: Promise<boolean>) => void> = Symbol("arriving");

/** What is still on its way into a record, such as a picture that is being sent. Saving or leaving the record waits for it. */
export function useArriving() {
  const steps = new Set<Promise<boolean>>();
  const hold = (step: Promise<boolean>) => {
    steps.add(step);
    void step.finally(() => steps.delete(step));
  };
  // A record without a screen has no fields.
  if (getCurrentInstance()) provide(HOLD, hold);
  /** Waits for all of it. False if something did not arrive; its field has told the user why. */
  return async () => (await Promise.all(steps)).every(Boolean);
}

/** Lets the record around wait for a step, which answers whether it succeeded and never rejects. */
export const useHoldingUp = () => inject(HOLD, () => undefined);
