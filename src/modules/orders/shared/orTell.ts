import { type Failed, tell } from "@/core/dialogs/useWork";

/** Shows a failure to the user and throws it on, for callers that must know of it. */
export async function orTell<Answer>(title: string, step: () => Promise<Answer>, failed?: Failed): Promise<Answer> {
  try {
    return await step();
  } catch (failure) {
    tell("notice", title, failure, failed);
    throw failure;
  }
}
