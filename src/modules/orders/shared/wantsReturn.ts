import { $confirm } from "@/core/dialogs";

/** Asks whether goods come back with the money, where their note can no longer be cancelled. */
export const wantsReturn = async (message: string): Promise<boolean> =>
  (await $confirm(message, {
    title: "Cancelar pagamento",
    type: "warning",
    confirmButtonText: "Gerar devolução",
    extraButtonText: "Só o pagamento",
    cancelButtonText: "Voltar",
  })) === "confirm";
