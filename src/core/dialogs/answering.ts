import type { RefusalCode } from "@/core/services/refusals";
import { errorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { $confirm } from "./index";

/** Does what the server may ask about before, by a refusal with this code: the user says yes or no, or goes back. */
export async function answering<Result>(
  code: RefusalCode,
  { title, yes, no }: { title: string; yes: string; no: string },
  work: (answer?: boolean) => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (failure) {
    if (!hasErrorCode(failure, code)) throw failure;
    const answer = await $confirm(getErrorMessage(failure), title, {
      confirmButtonText: yes,
      extraButtonText: no,
      cancelButtonText: "Voltar",
      type: "warning",
    }).catch(() => "cancel");
    if (answer === "cancel") throw errorRecord("Nada foi registrado.");
    return work(answer === "confirm");
  }
}
