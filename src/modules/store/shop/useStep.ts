import { shallowReactive } from "vue";
import { failureText } from "./api";

interface StepOptions {
  /** What the visitor has to mend before it can be done. */
  wrong?: string;
  /** Where the failure has no words of its own. */
  failed?: string;
  /** What else a failure asks for, such as a captcha. */
  lost?: (failure: unknown) => unknown;
}

/**
 * What a visitor's button asks for: one thing at a time, a second tap is none, and why it failed stands in place. The
 * staff's screens have `useWork` for it, whose message boxes no visitor shall load.
 */
export function useStep() {
  const step = shallowReactive({
    isBusy: false,
    isDone: false,
    failure: "",
    async run(work: () => Promise<unknown>, { wrong = "", failed, lost }: StepOptions = {}): Promise<boolean> {
      if (step.isBusy) return false;
      step.failure = wrong;
      if (wrong) return false;
      step.isBusy = true;
      step.isDone = false;
      try {
        await work();
        step.isDone = true;
      } catch (failure) {
        lost?.(failure);
        step.failure = failureText(failure, failed);
      } finally {
        step.isBusy = false;
      }
      return step.isDone;
    },
  });
  return step;
}
