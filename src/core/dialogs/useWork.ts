import { shallowReactive } from "vue";
import { getErrorMessage, messageListOf } from "@/core/services/errors";
import { $alert, $showMessage } from "./index";
import { helpFor } from "./refusalHelp";

/**
 * "alert" waits until the user has read it, as "warning" does for what he can mend himself; "notice" goes by itself, and
 * "inPlace" leaves it to the form: `work.failure`.
 */
export type Telling = "alert" | "warning" | "notice" | "inPlace";

export interface Work {
  isBusy: boolean;
  /** Which of several buttons is at work, as `run(step, { as: "emitir" })` named it. */
  doing: string;
  /** What went wrong last, where it is told in place. */
  failure: string;
  /**
   * Does one thing at a time: a second click is none. True once it is done, false when it failed and the user knows why, or
   * when the step itself answers false.
   */
  run<Answer>(step: () => Answer, options?: WorkOptions<Awaited<Answer>>): Promise<boolean>;
}

interface WorkOptions<Answer> {
  /** What the user reads once it is done; from the step's answer where that has the figures. */
  done?: string | ((answer: Answer) => string);
  failed?: Failed;
  title?: string;
  as?: string;
  /** What else a failure asks for, such as a new captcha. */
  lost?: (failure: unknown) => unknown;
}

/** What to say where a failure has no words of its own, or the sentence around them: (reason) => `Nota não enviada: ${reason}`. */
export type Failed = string | ((reason: string) => string);

export const wordsFor = (failure: unknown, failed: Failed = "Não foi possível concluir. Tente de novo."): string =>
  typeof failed === "function" ? failed(getErrorMessage(failure)) : getErrorMessage(failure, failed);

/** Tells the user of a failure. */
export function tell(telling: Exclude<Telling, "inPlace">, title: string, failure: unknown, failed?: Failed): void {
  const text = wordsFor(failure, failed);
  const messageList = messageListOf(failure);
  const help = helpFor(failure);
  if (telling === "notice") $showMessage({ title, type: "error", message: text, messageList, action: help });
  else
    void $alert({
      title,
      text,
      icon: telling === "warning" ? "warning" : "error",
      messageList,
      action: help && { text: help.text, onClick: help.run },
    });
}

/**
 * What buttons ask for: `const work = useWork("Estoque")`, then
 * `work.run(() => service.ajustaEstoque(request), { done: "Estoque ajustado." })` and `:loading="work.isBusy"`.
 */
export function useWork(heading: string, telling: Telling = "alert"): Work {
  const work: Work = shallowReactive({
    isBusy: false,
    doing: "",
    failure: "",
    async run(step, { done = "", failed, title = heading, as = "", lost } = {}) {
      if (work.isBusy) return false;
      work.isBusy = true;
      work.doing = as;
      work.failure = "";
      let message = "";
      try {
        const answer = await step();
        if (answer === false) return false;
        message = typeof done === "function" ? done(answer) : done;
      } catch (failure) {
        lost?.(failure);
        if (telling === "inPlace") work.failure = wordsFor(failure, failed);
        else tell(telling, title, failure, failed);
        return false;
      } finally {
        work.isBusy = false;
        work.doing = "";
      }
      if (message) $showMessage({ title, type: "success", message });
      return true;
    },
  });
  return work;
}

/** Commands of rows: one at a time for each, while other rows take theirs. `const workOn = useWorks("Dispositivos")`, `workOn(row.id).run(…)`. */
export function useWorks(heading: string, telling: Telling = "alert"): (key: string) => Work {
  const works = new Map<string, Work>();
  return (key) => {
    const work = works.get(key) ?? useWork(heading, telling);
    works.set(key, work);
    return work;
  };
}
