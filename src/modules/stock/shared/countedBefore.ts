import { $confirm } from "@/core/dialogs";
import { errorRecord, getErrorMessage, hasErrorCode } from "@/core/services/errors";

/** Reports what was made, delivered or lost. Where a stock count seems to have found that already, whoever reports it says so. */
export async function askingForCount<Answer>(
  report: (counted?: { countedBefore: boolean }) => Promise<Answer>,
): Promise<Answer> {
  try {
    return await report();
  } catch (failure) {
    if (!hasErrorCode(failure, "JA_CONTADO")) throw failure;
    const answer = await $confirm(getErrorMessage(failure), "Já contado?", {
      confirmButtonText: "Sim, está na contagem",
      extraButtonText: "Não, foi depois",
      cancelButtonText: "Voltar",
      type: "warning",
    }).catch(() => "cancel");
    if (answer === "cancel") throw errorRecord("Nada foi registrado.");
    return report({ countedBefore: answer === "confirm" });
  }
}
