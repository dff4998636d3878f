import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { type ErrorRecord, errorRecord, getErrorMessage } from "@/core/services/errors";

/** Saves a company; asks before a CNPJ or CPF is stored that closes it to everybody until it was reviewed. */
export async function askingForReview<Answer>(save: (acceptsReview: boolean) => Promise<Answer>): Promise<Answer> {
  try {
    return await save(false);
  } catch (failure) {
    if ((failure as Partial<ErrorRecord>).code !== "DOCUMENTO_DE_OUTRA") throw failure;
    const options = {
      title: "Este CNPJ ou CPF é de outra empresa",
      type: "warning",
      confirmButtonText: "Gravar e esperar a análise",
      cancelButtonText: "Corrigir",
    } as const;
    if (await agrees($confirm(getErrorMessage(failure), options))) return save(true);
    throw errorRecord("Nada foi gravado. Corrija o CNPJ ou CPF e salve de novo.");
  }
}
