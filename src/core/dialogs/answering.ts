import type { RefusalCode } from "@/core/services/refusals";
import { errorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { agrees } from "./agrees";
import { $confirm } from "./index";

/** What was said for work whose result is not known. Asked for again, it says the same, so that the server knows it again. */
const unheard = new Map<string, boolean>();

/** Does what the server refuses with this code until somebody insists on it. */
export async function insisting<Result>(
  code: RefusalCode,
  { title, yes }: { title: string; yes: string },
  work: (insists?: true) => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (failure) {
    if (!hasErrorCode(failure, code)) throw failure;
    const options = { confirmButtonText: yes, cancelButtonText: "Voltar", type: "warning" } as const;
    if (!(await agrees($confirm(getErrorMessage(failure), title, options))))
      throw errorRecord("Nada foi registrado.", { code: "CANCELED" });
    return work(true);
  }
}

/** Does what the server may ask about before, by a refusal with this code: the user says yes or no, or goes back. */
export async function answering<Result>(
  code: RefusalCode,
  { title, yes, no }: { title: string; yes: string; no: string },
  work: (answer?: boolean) => Promise<Result>,
  once?: OnceKey,
): Promise<Result> {
  const key = once ? `${code} ${once.id}` : "";
  const attempt = (answer?: boolean) =>
    work(answer).catch((failure: unknown) => {
      if (key && answer !== undefined && hasErrorCode(failure, "NO_RESPONSE")) unheard.set(key, answer);
      throw failure;
    });
  const said = unheard.get(key);
  unheard.delete(key);
  try {
    return await attempt(said);
  } catch (failure) {
    if (!hasErrorCode(failure, code)) throw failure;
    const answer = await $confirm(getErrorMessage(failure), title, {
      confirmButtonText: yes,
      extraButtonText: no,
      cancelButtonText: "Voltar",
      type: "warning",
    }).catch(() => "cancel");
    if (answer === "cancel") throw errorRecord("Nada foi registrado.", { code: "CANCELED" });
    return attempt(answer === "confirm");
  }
}
