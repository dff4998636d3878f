import { shallowReactive } from "vue";
import { getErrorMessage, hasErrorCode, hasGoneBack, messageListOf } from "@/core/services/errors";
import { useNoticeStore } from "@/core/stores/notice";
import { $alert, $showMessage } from "./index";
import { helpFor } from "./refusalHelp";

/**
 * How failures are shown: "alert" waits until the user closes it, as does "warning", for what he can mend himself; "notice" disappears by itself;
 * with "inPlace" the form shows `work.failure`.
 */
export type Telling = "alert" | "warning" | "notice" | "inPlace";

export interface Work {
  isBusy: boolean;
  /** Name of the running step, for several buttons, as given to `run(step, { as: "emitir" })`. */
  doing: string;
  /** Message of the last failure, if it is shown in place. */
  failure: string;
  /**
   * Runs one step at a time; calls during a step, such as a second click, are ignored. True once it is done; false if it failed and the user was
   * told, or if the step answers false.
   */
  run<Answer>(step: () => Answer, options?: WorkOptions<Awaited<Answer>>): Promise<boolean>;
}

/** The success message; a function can use the step's answer. Where that has a `count`, it must: with 0, nothing was done. */
type Done<Answer> =
  ((answer: Answer) => string) | ([Answer] extends [never] ? string : "count" extends keyof Answer ? never : string);
const didNothing = (answer: unknown) =>
  typeof answer === "object" && answer !== null && "count" in answer && !Number(answer.count);

export interface WorkOptions<Answer> {
  done?: Done<Answer>;
  failed?: Failed;
  title?: string;
  as?: string;
  /** Called after a failure, for instance to load a new captcha. */
  lost?: (failure: unknown) => unknown;
}

/** Message for failures without one, or a sentence around their reason: (reason) => `Nota não enviada: ${reason}`. */
export type Failed = string | ((reason: string) => string);

export function wordsFor(failure: unknown, failed: Failed = "Não foi possível concluir. Tente de novo."): string {
  if (isNotReleased(failure)) return "A liberação não veio, e nada foi feito.";
  return typeof failed === "function" ? failed(getErrorMessage(failure)) : getErrorMessage(failure, failed);
}

/** The user was asked for a release, and has given up, or was refused it: nothing has failed. */
const isNotReleased = (failure: unknown): boolean => hasErrorCode(failure, "APPROVAL_REQUIRED");

/** Shows a failure to the user. */
export function tell(
  telling: Exclude<Telling, "inPlace">,
  title: string,
  failure: unknown,
  failed?: Failed,
  about?: symbol,
): void {
  const text = wordsFor(failure, failed);
  if (isNotReleased(failure)) return void $showMessage({ title: "Liberação", type: "info", message: text });
  if (hasGoneBack(failure)) return void $showMessage({ title, type: "info", message: text });
  const messageList = messageListOf(failure);
  const help = helpFor(failure);
  if (telling === "notice") $showMessage({ title, type: "error", message: text, messageList, action: help, about });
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
 * Runs the actions of buttons: `const work = useWork("Estoque")`, then `work.run(() => service.ajustaEstoque(request), { done: "Estoque
 * ajustado." })` and `:loading="work.isBusy"`.
 */
export function useWork(heading: string, telling: Telling = "alert"): Work {
  const about = Symbol(heading);
  let isTold = false;
  const work: Work = shallowReactive({
    isBusy: false,
    doing: "",
    failure: "",
    async run(step, { done, failed, title = heading, as = "", lost } = {}) {
      if (work.isBusy) return false;
      work.isBusy = true;
      work.doing = as;
      work.failure = "";
      let message = "";
      let type: "success" | "warning" = "success";
      try {
        const answer = await step();
        if (answer === false) return false;
        message = typeof done === "function" ? done(answer) : ((done as string | undefined) ?? "");
        if (didNothing(answer)) type = "warning";
      } catch (failure) {
        lost?.(failure);
        isTold = telling === "notice";
        if (telling === "inPlace") work.failure = wordsFor(failure, failed);
        else tell(telling, title, failure, failed, about);
        return false;
      } finally {
        work.isBusy = false;
        work.doing = "";
      }
      // "Try again" beside the success of the second try would leave the user in doubt.
      if (isTold) useNoticeStore().takeBack(about);
      isTold = false;
      if (message) $showMessage({ title, type, message });
      return true;
    },
  });
  return work;
}

/** A `useWork` for each row, so that several rows can be busy at once: `const workOn = useWorks("Dispositivos")`, `workOn(row.id).run(…)`. */
export function useWorks(heading: string, telling: Telling = "alert"): (key: string) => Work {
  const works = new Map<string, Work>();
  return (key) => {
    const work = works.get(key) ?? useWork(heading, telling);
    works.set(key, work);
    return work;
  };
}
