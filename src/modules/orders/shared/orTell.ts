import { type Failed, tell } from "@/core/dialogs/useWork";

/** For callers that must know of a failure: the user is told, and it goes on to them. */
export async function orTell<Answer>(title: string, step: () => Promise<Answer>, failed?: Failed): Promise<Answer> {
  try {
    return await step();
  } catch (failure) {
    tell("notice", title, failure, failed);
    throw failure;
  }
}
