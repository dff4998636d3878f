import type { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { hasErrorCode } from "@/core/services/errors";

interface Guarded<Answer> {
  confirm: typeof $confirm;
  /** Runs the request; true tells it to bring inactive products back. */
  call: (reativa: boolean) => Promise<Answer>;
}

/** For requests that an inactive product stops: asks whether it comes back, and tries again. Null: the user declined. */
export async function executaComReativacao<Answer>({ confirm, call }: Guarded<Answer>): Promise<Answer | null> {
  try {
    return await call(false);
  } catch (failure) {
    if (!hasErrorCode(failure, "PRODUTO_INATIVO")) throw failure;
    const { messageList = [] } = failure as { messageList?: string[] };
    const question = [...messageList, "Reativar o cadastro e dar entrada nele por esta nota?"].join(" ");
    const options = { confirmButtonText: "Reativar e aceitar", cancelButtonText: "Cancelar", type: "warning" } as const;
    if (!(await agrees(confirm(question, "Produto inativo no estoque", options)))) return null;
  }
  return call(true);
}
