/** What pages behind a link are made of: whoever has the link needs no account, and sends none along. */
import { useWork, type Work } from "@/core/dialogs/useWork";
import { hasErrorCode } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Visitors' calls carry no session, also where one of the staff looks at the page. */
export const visitor = new ServiceTransport({ getHeaders: () => ({}) });

export interface Visit<Answer = unknown> extends Work {
  answer?: Answer;
  /** Trying again may help: the link itself is good. */
  mayRetry: boolean;
  /** What a button of the page asks for; a failure stands in `failure`. */
  attempt(step: () => Promise<void>): Promise<boolean>;
  load(): Promise<boolean>;
}

/** Asks for what stands behind the link, at once. `<PublicPage :visit>` shows waiting, failure and answer. */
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
