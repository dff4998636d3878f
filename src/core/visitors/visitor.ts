/** For public pages behind a link, whose visitors need no account. */
import { useWork, type Work } from "@/core/dialogs/useWork";
import { hasErrorCode } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Public pages send no session, even if a member of the staff opens them. */
export const visitor = new ServiceTransport({ getHeaders: () => ({}) });

export interface Visit<Answer = unknown> extends Work {
  answer?: Answer;
  /** The link is valid, and a retry may help. */
  mayRetry: boolean;
  /** Runs an action of the page; a failure is shown by `failure`. */
  attempt(step: () => Promise<void>): Promise<boolean>;
  load(): Promise<boolean>;
}

/** Loads what the link leads to. `<PublicPage :visit>` shows the loading state, failures and the answer. */
export function useVisit<Answer>(ask: () => Promise<Answer>): Visit<Answer> {
  const visit: Visit<Answer> = Object.assign(useWork("", "inPlace"), {
    answer: undefined as Answer | undefined,
    mayRetry: true,
    attempt: (step: () => Promise<void>) =>
      visit.run(step, { lost: (failure) => (visit.mayRetry = !hasErrorCode(failure, "NOT_FOUND")) }),
    load: () => visit.attempt(async () => void (visit.answer = await ask())),
  });
  void visit.load();
  return visit;
}
