/** What pages behind a link are made of: whoever has the link needs no account, and sends none along. */
import { shallowReactive } from "vue";
import { getErrorMessage, type ErrorRecord } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Their calls carry no session, also where one of the staff looks at the page. */
export const visitor = new ServiceTransport({ getHeaders: () => ({}) });

export interface Visit<Answer = unknown> {
  answer?: Answer;
  /** For the visitor to read; empty while all is well. */
  failure: string;
  /** Trying again may help: the link itself is good. */
  mayRetry: boolean;
  isBusy: boolean;
  /** Does one thing at a time: a second click is none. True once it is done; a failure stands in `failure`. */
  attempt(work: () => Promise<void>): Promise<boolean>;
  load(): Promise<boolean>;
}

/** Asks for what stands behind the link, at once. `<PublicPage :visit>` shows waiting, failure and answer. */
export function useVisit<Answer>(ask: () => Promise<Answer>): Visit<Answer> {
  const visit: Visit<Answer> = shallowReactive({
    answer: undefined as Answer | undefined,
    failure: "",
    mayRetry: true,
    isBusy: false,
    async attempt(work: () => Promise<void>) {
      if (visit.isBusy) return false;
      visit.isBusy = true;
      visit.failure = "";
      try {
        await work();
        return true;
      } catch (error) {
        visit.failure = getErrorMessage(error, "Não foi possível concluir. Tente de novo.");
        visit.mayRetry = (error as Partial<ErrorRecord>).code !== "NOT_FOUND";
        return false;
      } finally {
        visit.isBusy = false;
      }
    },
    load: () => visit.attempt(async () => void (visit.answer = await ask())),
  });
  void visit.load();
  return visit;
}
