import { type Failed, useWork } from "@/core/dialogs/useWork";

/** Steps of a whole document: its screen is covered meanwhile, with a word on what is being done. */
export function useCovered(service: { loadingMessage?: string }, heading = "") {
  const work = useWork(heading);
  return async (
    message: string,
    step: () => unknown,
    options?: { title?: string; failed?: Failed },
  ): Promise<boolean> => {
    if (work.isBusy) return false;
    service.loadingMessage = message;
    const isDone = await work.run(step, options);
    service.loadingMessage = "";
    return isDone;
  };
}
